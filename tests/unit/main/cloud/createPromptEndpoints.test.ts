import { randomUUID } from 'node:crypto';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { MemoryBackendSessionStore } from '../../../../main/cloud/session/MemoryBackendSessionStore.ts';
import { BackendClient } from '../../../../main/cloud/BackendClient.ts';
import type { FaultAction } from '../../../doubles/Faults.ts';
import type { PromptGenerationRequest } from '../../../../shared/records/prompt.ts';
import { createLine } from '../../../doubles/createLine.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';

let standIn: StandIn;
let folder: string;
let client: BackendClient;
let store: MemoryBackendSessionStore;
let userId: string;
beforeAll(async () => void (standIn = await startStandIn()));
afterAll(() => standIn.stop());
beforeEach(async () => {
  // The folder and the store have to exist before connect(), which reads both variables at the
  // moment it is called.
  folder = await mkdtemp(join(tmpdir(), 'tovira-prompts-'));
  store = new MemoryBackendSessionStore();
  client = connect();
  ({ userId } = await client.signUp({ username: randomUUID(), password: 'long enough' }));
});
afterEach(async () => {
  // Besides the fault rules this empties the request log, but accounts live on: a test below
  // resets midway and goes on with the same users.
  standIn.control.reset();
  await rm(folder, { recursive: true, force: true });
});

const path = '/api/prompt/generate';
const registryFile = () => join(folder, 'prompt-idempotency.json');
/**
 * The delays are cut to milliseconds so that repeated tries within one call cost the test hardly
 * any time.
 */
const quick = { retryWindowMs: 30_000, networkRetryDelayMs: 5, maxRetryDelayMs: 20 };
const line = createLine();
/**
 * A second call gives a new client on the same folder and store, which is how a test plays a
 * restart of the app.
 */
const connect = () => new BackendClient(folder, standIn.url, line.fetch, quick, {}, store);

/**
 * Each call makes a new idempotency key, so two requests for the same product differ in that
 * alone. The tests rely on the client recognising them by their content.
 */
function ask(productName = '保温杯'): PromptGenerationRequest {
  const model = { providerId: 'volcano', modelId: 'doubao-seed-2-1-pro' };
  return { ...model, idempotencyKey: `prompt-single:${randomUUID()}`, mediaType: 'text', productName };
}
const readCharge = async () => (await client.getWallet()).usedCents;
/**
 * A file that does not exist reads as empty text, so a test can compare without checking for it
 * first.
 */
const readRegistry = () => readFile(registryFile(), 'utf8').catch(() => '');
const listOrders = () => standIn.control.log().filter((entry) => entry.path === path && entry.userId === userId);
/**
 * Each rule is good for one request, so several calls in a row line up faults for successive
 * tries.
 */
const fail = (action: FaultAction, skip = 0): void => standIn.control.rule({ match: { path }, action, skip, times: 1 });

test.each<[trouble: string, faults: FaultAction[]]>([
  ['an answer lost after the work', [{ drop: 'after' }]],
  ['a refusal to talk twice', [{ status: 503 }, { status: 503 }]],
  ['a connection cut in the middle', [{ drop: 'middle' }]],
  ['an answer that is not what it should be', [{ patch: { extra: 1 } }]],
  ['a sign-in that ran out behind a lost answer', [{ drop: 'after' }, { status: 401 }]],
  ['a proxy that turns the request away behind a lost answer', [{ drop: 'after' }, { status: 403 }]],
])('%s: paid once, and the same prompt again on the next try', async (_trouble, faults) => {
  for (const action of faults) fail(action);
  const attempt = () => client.generatePrompt(ask()).catch(() => null);
  // The second attempt is made only if the first one failed. A fault that the client gets over by
  // itself is settled within the first.
  const result = (await attempt()) ?? (await attempt());
  expect(result?.prompt).toBeTruthy();
  // If a prompt costs 2, the wallet must show 2 here; work done twice would show 4.
  expect(await readCharge()).toBe(result?.costPoints);
  expect(await readRegistry()).toBe('');
});

test.each([
  [401, 'prompt'],
  [403, 'prompt'],
  [429, 'prompt'],
  [404, 'set of prompts'],
])('a %i says that the %s may be paid only behind a lost answer', async (status, wish) => {
  // The wildcard covers the endpoint for one prompt as well as the one for a set.
  const failNext = (action: FaultAction): void => standIn.control.rule({ match: { path: '/api/prompt/*' }, action });
  const send = (): Promise<unknown> =>
    wish === 'prompt'
      ? client.generatePrompt(ask())
      : client.generatePromptBatch({ ...ask(), targets: [{ nodeId: 'a' }] });
  failNext({ status });
  // A bare refusal proves that nothing was done, so the message must not promise that a paid
  // result is being kept.
  expect(await send().catch(String)).not.toContain('安全保留');
  // The first try loses its answer after the work, and the repeated try meets the status. Now the
  // outcome is open, and the message has to say so.
  failNext({ drop: 'after' });
  failNext({ status });
  expect(await send().catch(String)).toContain('安全保留');
});

test('identical requests at the same time share one order and its price, and each of them arrives', async () => {
  const results = await Promise.all([1, 2, 3, 4].map(() => client.generatePrompt(ask())));
  expect(new Set(results.map(({ createdAt }) => createdAt)).size).toBe(1);
  // The costs reported to the four callers add up to a single charge, so whoever sums them does
  // not count the order four times.
  expect(results.reduce((sum, { costPoints }) => sum + costPoints, 0)).toBe(await readCharge());
  // Sharing ends with the answer: the same text asked for later is a new order, and the charge
  // doubles.
  const next = await client.generatePrompt(ask());
  expect(await readCharge()).toBe(2 * next.costPoints);
});

test('an answer that never reached the page waits over a restart, for its user alone', async () => {
  const { payload, receipt } = await client.generatePromptForDelivery(ask());
  const next = connect();
  await next.resumeRememberedSession();
  // Empties the log, so that an order found in it afterwards could only come from the restarted
  // client.
  standIn.control.reset();
  const again = await next.generatePromptForDelivery(ask());
  expect(again).toEqual({ payload, receipt });
  expect(listOrders()).toEqual([]);
  await next.acknowledgePromptDelivery(receipt);
  // The first acknowledgement used up the entry, so the same receipt is not accepted again.
  await expect(next.acknowledgePromptDelivery(receipt)).rejects.toThrow('去重状态损坏');

  await client.generatePromptForDelivery(ask('香水'));
  const other = await client.signUp({ username: randomUUID(), password: 'long enough' });
  const theirs = await client.generatePromptForDelivery(ask('香水'));
  expect(theirs.receipt.userId).toBe(other.userId);
  // Both users asked for the same text and neither acknowledged it. Two entries show that the user
  // is part of what tells requests apart.
  expect(Object.keys(JSON.parse(await readRegistry()))).toHaveLength(2);
});

test('a request that cannot be paid is a new one after the top-up', async () => {
  standIn.control.credits({ user: userId, permanent: 0 });
  await expect(client.generatePrompt(ask())).rejects.toThrow();
  // A refusal for lack of credit is final, so no key may stay behind that would tie the next try
  // to the refused order.
  expect(await readRegistry()).toBe('');
  standIn.control.credits({ user: userId, permanent: 100 });
  expect((await client.generatePrompt(ask())).prompt).toBeTruthy();
});

test("a web filter's page in place of the answer: paid once all the same", async () => {
  line.meddle(async (_path, send) => {
    // The backend gets the request and does the paid work first; only then is its answer replaced.
    await send();
    return new Response('<html>', { status: 403, headers: { 'content-type': 'text/html' } });
  });
  await client.generatePrompt(ask()).catch(() => null);
  // The line is shared and keeps its meddling until told otherwise, so this serves the later tests
  // as well as the next call.
  line.meddle((_path, send) => send());
  const { costPoints } = await client.generatePrompt(ask());
  expect(await readCharge()).toBe(costPoints);
});

test('cancelling leaves the order to be found again', async () => {
  const release = line.hold(path);
  const controller = new AbortController();
  const generation = client.generatePromptForDelivery(ask(), controller.signal);
  // Waits until the backend has logged the order, so that the cancellation surely comes after it.
  // Aborting before the release keeps the answer from winning the race.
  await expect.poll(listOrders).toHaveLength(1);
  controller.abort();
  release();
  await expect(generation).rejects.toThrow('已取消提示词生成。');
  const { costPoints } = await client.generatePrompt(ask());
  expect(await readCharge()).toBe(costPoints);
});

test('a request cancelled before it was sent has its key kept', async () => {
  await expect(client.generatePromptForDelivery(ask(), AbortSignal.abort())).rejects.toThrow('已取消提示词生成。');
  // The key is written down before anything is sent, so even a signal that was aborted from the
  // start leaves a pending entry.
  expect(Object.values(JSON.parse(await readRegistry()))).toMatchObject([{ state: 'pending' }]);
  expect(listOrders()).toEqual([]);
});

test('whoever leaves a shared request does not end it for the others', async () => {
  const release = line.hold(path);
  const controller = new AbortController();
  const leaving = client.generatePromptForDelivery(ask(), controller.signal);
  const staying = client.generatePrompt(ask());
  // Waits until the request is under way, so that one caller leaves work that has already begun.
  await expect.poll(readRegistry).not.toBe('');
  controller.abort();
  await expect(leaving).rejects.toThrow('已取消提示词生成。');
  release();
  const { costPoints } = await staying;
  expect(await readCharge()).toBe(costPoints);
  expect(listOrders()).toHaveLength(1);
});

test.each([
  ['no JSON', '{'],
  ['a key that stands twice', '{"a":{"key":"12345678","\\u006bey":"87654321","createdAt":"2026-01-01"}}'],
  ['a foreign entry', JSON.stringify({ ['a'.repeat(64)]: { key: '12345678', createdAt: 'yesterday' } })],
])('a registry with %s stops every prompt and stays as it is', async (_damage, text) => {
  await writeFile(registryFile(), text);
  await expect(client.generatePrompt(ask())).rejects.toThrow('本地提示词请求去重状态无法读取');
  // The damaged file must not be overwritten, since it may still hold the keys of paid orders.
  expect(await readRegistry()).toBe(text);
});

test('texts that were cancelled before yesterday lock nobody out, and cost no answer that was paid for', async () => {
  // Fills the registry with 128 entries: number 0 is completed and dated 1970, the other 127 are
  // pending since the given time.
  const fill = async (pendingAt: number): Promise<void> => {
    const entries = Array.from({ length: 128 }, (_, index) => {
      const common = { key: `prompt-${index}-old`, createdAt: new Date(index === 0 ? 0 : pendingAt).toISOString() };
      const response = {
        success: true,
        prompt: '木桌上',
        costPoints: 2,
        remainingPoints: 5,
        createdAt: common.createdAt,
      };
      const answered = { ...common, state: 'completed', kind: 'single', deliveryId: randomUUID(), response };
      // The index in hexadecimal, padded to 64 digits, gives each entry a name of its own in the
      // form the registry accepts.
      return [index.toString(16).padStart(64, '0'), index === 0 ? answered : { ...common, state: 'pending' }];
    });
    await writeFile(registryFile(), JSON.stringify(Object.fromEntries(entries)));
  };
  const hour = 3_600_000;
  // At 23 hours the pending entries still count, so the registry is full. At 25 hours they make
  // room.
  await fill(Date.now() - 23 * hour);
  await expect(client.generatePrompt(ask())).rejects.toThrow('本地已有 128 个结果未确认的提示词请求');
  await fill(Date.now() - 25 * hour);
  await client.generatePrompt(ask());
  // The 127 old pending entries are gone and the new request has settled its own. The completed
  // one stays despite its age, because its answer was paid for and not yet delivered.
  expect(Object.values(JSON.parse(await readRegistry()))).toMatchObject([{ state: 'completed', key: 'prompt-0-old' }]);
});
