/*
 * Checks sign-in, tokens and registration of the server through plain HTTP requests. A sign-up
 * yields an access token, which reads the account, and a refresh token, which is exchanged for a
 * new pair. Each test starts a server of its own, because they move its clock, use up its limits
 * or damage its files.
 */
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { request, type StandIn, type StandInUser, startStandIn } from '../../doubles/startStandIn.ts';

let standIn: StandIn;
let user: StandInUser;
beforeEach(async () => {
  // Reports are swallowed, since one test breaks the server on purpose.
  standIn = await startStandIn({ report: () => undefined });
  user = await standIn.signUp('seller');
});
afterEach(() => standIn.stop());

const minute = 60_000;
const refresh = (refreshToken: string) => request(standIn.url, 'POST', '/api/auth/refresh', { refreshToken });
const read = (token: string) => request(standIn.url, 'GET', '/api/me', undefined, { authorization: `Bearer ${token}` });

test('a refresh token works until its successor is in use, since the answer may be lost', async () => {
  // This answer counts as lost: its tokens are not used before the second refresh, so the old
  // refresh token still works there.
  const lost = await refresh(user.refreshToken);
  const { body } = await refresh(user.refreshToken);
  expect(body.session.userId).toBe(user.id);
  // Reading with the new access token proves that the second answer arrived. That ends both the
  // old refresh token and the one from the lost answer, while the pair in use goes on.
  expect(await read(body.token)).toMatchObject({ status: 200 });
  expect(await refresh(user.refreshToken)).toMatchObject({ status: 401 });
  expect(await refresh(lost.body.refreshToken)).toMatchObject({ status: 401 });
  expect(await refresh(body.refreshToken)).toMatchObject({ status: 200 });
});

test('an access token outlives refreshes and, by a little, its own end', async () => {
  await refresh(user.refreshToken);
  // The two shifts add up. Twelve hours and 2 minutes after the start the token still works, at 12
  // hours and 4 minutes it does not, so the grace ends somewhere between.
  standIn.control.clock({ addMs: 12 * 60 * minute + 2 * minute });
  expect(await read(user.token)).toMatchObject({ status: 200 });
  standIn.control.clock({ addMs: 2 * minute });
  expect(await read(user.token)).toMatchObject({ status: 401 });
});

test('a fault of the server never looks like the end of the session', async () => {
  const paths = ['standin.sqlite', 'standin.sqlite-changes'].map((name) => join(standIn.dataDir, name));
  // Folders at the paths of the database files make them unusable. The refresh must then fail like
  // a broken connection, because a client would read a 401 as signed out. Once the folders are
  // gone the same token works, so the failed attempt has not used it up.
  for (const path of paths) {
    await rm(path, { force: true });
    await mkdir(path); // no file can take its place
  }
  await expect(refresh(user.refreshToken)).rejects.toThrow('fetch failed');
  for (const path of paths) await rm(path, { recursive: true });
  expect(await refresh(user.refreshToken)).toMatchObject({ status: 200 });
});

test('people sign in by name or ID, and a name never passes for an ID', async () => {
  const login = (username: string, password = 'secret-1') =>
    request(standIn.url, 'POST', '/api/auth/login', { username, password });
  const { accountId } = (await user.send('GET', '/api/me')).body.session;
  // Outer spaces and capitals do not matter at sign-in.
  expect(await login(' SELLER ')).toMatchObject({ status: 200 });
  expect(await login(accountId)).toMatchObject({ status: 200 });
  // A wrong password and an unknown name get the same answer, so nobody can learn from it which
  // names exist.
  const refusals = await Promise.all([login('seller', 'wrong-1'), login('nobody')]);
  expect(refusals.map(({ status, body }) => [status, body.message])).toEqual([
    [401, '账号或密码不正确。'],
    [401, '账号或密码不正确。'],
  ]);
  const other = await standIn.signUp('other');
  // Since sign-in accepts both, a name equal to someone's account ID could be mistaken for that
  // account, and the server refuses it with 409.
  expect(await other.send('PATCH', '/api/me', { username: accountId })).toMatchObject({ status: 409 });
  // Names are stored in small letters and with single spaces, and the account ID outlives the
  // renaming.
  expect((await user.send('PATCH', '/api/me', { username: 'Neu  Name' })).body.session).toMatchObject({
    accountId,
    username: 'neu name',
  });
  expect(await login('seller')).toMatchObject({ status: 401 });
});

test('wrong passwords are few a minute, also when they come at once, and right ones as many as wanted', async () => {
  const login = (password: string) =>
    request(standIn.url, 'POST', '/api/auth/login', { username: 'seller', password }).then(({ status }) => status);
  // More successful sign-ins than the limit of ten, to show that they do not count towards it.
  for (let computer = 0; computer < 15; computer += 1) expect(await login('secret-1')).toBe(200);
  // All forty are under way together, so a limit that counted only after checking a password would
  // let more than ten through.
  const guesses = await Promise.all(Array.from({ length: 40 }, (_, guess) => login(`guess-${guess}`)));
  expect(guesses.filter((status) => status === 401)).toHaveLength(10);
  // Once the limit is reached even the right password is refused, until the minute has passed.
  expect(await login('secret-1')).toBe(429);
  standIn.control.clock({ addMs: minute + 1 });
  expect(await login('secret-1')).toBe(200);
});

test('nobody collects welcome credits without end', async () => {
  const statuses = new Set<number>();
  // Six rounds of 20 make 120 registrations within the hour, enough to reach the limit.
  for (let round = 0; round < 6; round += 1) {
    const names = Array.from({ length: 20 }, (_, index) => `new ${round} ${index}`);
    const register = (username: string) =>
      request(standIn.url, 'POST', '/api/auth/register', { username, password: 'secret-1' });
    for (const { status } of await Promise.all(names.map(register))) statuses.add(status);
  }
  // A set keeps the order of first appearance, so this says that registrations succeeded at first,
  // were refused later, and met no other status.
  expect([...statuses]).toEqual([200, 429]);
  standIn.control.clock({ addMs: 61 * minute });
  expect((await standIn.signUp('later')).id).toBeTruthy();
});
