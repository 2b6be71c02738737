import { afterAll, beforeAll, expect, test } from 'vitest';
import { request, type StandIn, type StandInUser, startStandIn } from '../../doubles/startStandIn.ts';

const token = 'a token for these tests';
let standIn: StandIn;
let user: StandInUser;
beforeAll(async () => {
  standIn = await startStandIn({ control: token });
  user = await standIn.signUp('seller');
});
afterAll(() => standIn.stop());

/**
 * A truthy body makes the command a POST and a missing one a GET. That is why `reset` below passes
 * `{}`: without it the command would go out as a GET.
 */
const command = (path: string, body?: unknown, given = token) =>
  request(standIn.url, body ? 'POST' : 'GET', `/control/${path}`, body, { 'x-control-token': given });
const rename = (username: string) => user.send('PATCH', '/api/me', { username }).catch(() => null);
const readName = async (): Promise<string> => (await user.send('GET', '/api/me')).body.session.username;

test.each([
  ['the answer is lost', { drop: 'after' }, undefined, 'renamed'],
  ['the answer breaks off', { drop: 'middle' }, undefined, 'renamed'],
  ['the request is lost', { drop: 'before' }, undefined, 'seller'],
  ['another answer', { status: 503, body: { message: '繁忙' } }, { message: '繁忙' }, 'seller'],
  ['another member', { patch: { session: 1 } }, { session: 1 }, 'renamed'],
])('%s, once', async (_fault, action, answer, username) => {
  // Runs before the rule is planted, so it can't use up the fault, and gives each case the same
  // starting name.
  await rename('seller');
  await command('rules', { match: { method: 'PATCH', path: '/api/*', user: 'seller' }, action });
  expect((await rename('renamed'))?.body).toEqual(answer);
  expect(await readName()).toBe(username);
  // Matches the rule's method, path and user again, so a 200 shows that the fault was spent on the
  // first match.
  expect((await rename('seller'))?.status).toBe(200);
});

test('commands work over HTTP, for the holder of the token only', async () => {
  expect(await command('log', undefined, 'a guess')).toMatchObject({ status: 404 });
  await command('do', { credits: { user: user.id, permanent: 7 }, switch: { cosEnabled: false } });
  expect((await user.send('GET', '/api/wallet')).body.wallet.balancePoints).toBe(7);
  expect((await user.send('GET', '/api/storage/status')).body).toEqual({ cosEnabled: false });
  const { items } = (await command('log')).body;
  // The storage request is still the last entry, so fetching the log adds nothing after it.
  expect(items.at(-1)).toMatchObject({ method: 'GET', path: '/api/storage/status', userId: user.id, status: 200 });
  await command('reset', {});
  expect((await user.send('GET', '/api/storage/status')).body).toEqual({ cosEnabled: true });
});
