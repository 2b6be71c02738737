/*
 * Plants fault rules through `standIn.control` directly, with no token or HTTP command in between,
 * and checks that each strikes a single request. Every case separates what the client saw from
 * what the server did.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { FaultAction } from '../../doubles/Faults.ts';
import { type StandIn, type StandInUser, startStandIn } from '../../doubles/startStandIn.ts';

let standIn: StandIn;
let user: StandInUser;
beforeAll(async () => {
  standIn = await startStandIn();
  user = await standIn.signUp('seller');
});
afterAll(() => standIn.stop());

const rename = (username: string) => user.send('PATCH', '/api/me', { username }).catch(() => null);
const readName = async (): Promise<string> => (await user.send('GET', '/api/me')).body.session.username;

// Columns are the fault, the action, the body the client gets and the name stored afterwards. With
// `drop: 'after'` the client gets nothing, yet the name is already 'renamed'; with `drop:
// 'before'` it stays 'seller'.
test.each<[string, FaultAction, unknown, string]>([
  ['the answer is lost', { drop: 'after' }, undefined, 'renamed'],
  ['the answer breaks off', { drop: 'middle' }, undefined, 'renamed'],
  ['the request is lost', { drop: 'before' }, undefined, 'seller'],
  ['another answer', { status: 503, body: { message: '繁忙' } }, { message: '繁忙' }, 'seller'],
  ['another member', { patch: { session: 1 } }, { session: 1 }, 'renamed'],
])('%s, once', async (_fault, action, answer, username) => {
  await rename('seller');
  standIn.control.rule({ match: { method: 'PATCH', path: '/api/*', user: 'seller' }, action });
  expect((await rename('renamed'))?.body).toEqual(answer);
  expect(await readName()).toBe(username);
  expect((await rename('seller'))?.status).toBe(200);
});
