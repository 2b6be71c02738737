/*
 * Walks through the admin pages as a browser would: sign in with the password, keep the cookie,
 * read the views. A seller's name and feedback containing markup are stored first, so the views
 * have something to escape.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { request, type StandIn, startStandIn } from '../../doubles/startStandIn.ts';

let standIn: StandIn;
beforeAll(async () => void (standIn = await startStandIn({ adminPassword: 'only for tests' })));
afterAll(() => standIn.stop());

/**
 * Redirects are not followed, because the 303 and its cookie would otherwise be lost behind the
 * next page.
 */
const enter = (password: string): Promise<Response> =>
  fetch(`${standIn.url}/admin`, { method: 'POST', body: new URLSearchParams({ password }), redirect: 'manual' });

test('the pages open with the password only, show markup as text, and stop guessers', async () => {
  const { send } = await standIn.signUp('<b>seller</b>');
  await send('POST', '/api/feedback', { message: '<script>alert(1)</script>', appVersion: '1', userAgent: 'x' });
  const entered = await enter('only for tests');
  expect(entered.status).toBe(303);
  // Only the name and value before the first semicolon are sent back, as a browser does.
  const cookie = entered.headers.get('set-cookie')?.split(';')[0] ?? '';
  const read = async (view: string, headers = {}) =>
    (await request(standIn.url, 'GET', `/admin?view=${view}`, undefined, headers)).bytes.toString();
  expect(await read('users', { cookie })).toContain('&#60;b&#62;seller');
  expect(await read('feedback', { cookie })).toContain('&#60;script&#62;');
  expect(await read('jobs', { cookie })).toContain('暂无记录');
  expect(await read('orders', { cookie })).toContain('暂无记录');
  // The same view without the cookie must not reveal the seller.
  expect(await read('users')).not.toContain('seller');

  const tries = [];
  // The guesses run one after another, so the statuses come in order: nine times 401, then 429.
  for (let count = 0; count < 10; count += 1) tries.push((await enter('guess')).status);
  expect(tries).toEqual([...Array.from({ length: 9 }, () => 401), 429]);
});
