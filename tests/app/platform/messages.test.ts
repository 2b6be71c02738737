/*
 * Checks the way between a page and the main process: which values survive it, in what order they
 * arrive, how failures look and who may use it. The page asks with `shell.invoke` and the handlers
 * registered below answer; `notes` collects what arrives in the main process and `ticks` what
 * arrives in the page. The last test leads the page to a document without `shell`, so a test
 * placed after it would have nothing to call.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openTestShell, type TestShell } from './openTestShell.ts';

let app: TestShell;
const notes: unknown[] = [];

beforeAll(async () => {
  app = await openTestShell((shell) => {
    shell.handle('echo', (_sender, ...args) => args);
    shell.handle('describe', (_sender, ...args) => args.map((arg) => typeof arg));
    // Keeps only the first letter, which is enough to tell the order of texts that are up to
    // 400,000 characters long.
    shell.handle('note', (_sender, text) => notes.push(String(text)[0]));
    shell.handle('fail', () => Promise.reject(new Error('磁盘已满', { cause: { code: 'ENOSPC' } })));
    shell.handle('wait', () => new Promise((resolve) => setTimeout(resolve, 200)));
  });
});
afterAll(() => app.close());

test('carries values, long texts and byte arrays both ways', async () => {
  const result = await app.page.evaluate(async () => {
    const bytes = new Uint8Array(300_000).fill(7, 5);
    // `bytes` is a view that starts 5 bytes into its buffer. The copy must have 300,000 − 5 =
    // 299,995 bytes, all 7; if the whole buffer were sent, it would be longer and start with 0.
    const value = { text: '长'.repeat(60_000), list: [1, null, { name: '"$shell"' }], bytes: bytes.subarray(5) };
    // `echo` returns its list of arguments, so the value is the first element of the answer.
    const [answer] = (await shell.invoke('echo', value)) as [typeof value];
    return {
      isSame: JSON.stringify({ ...answer, bytes: [] }) === JSON.stringify({ ...value, bytes: [] }),
      bytes: [answer.bytes.length, answer.bytes[0], answer.bytes.at(-1)],
      missing: await shell.invoke('describe', undefined, null, 'x'),
    };
  });
  // `undefined` has to arrive as itself, although JSON would turn it into null within a list. Null
  // shows as "object", as `typeof` has it.
  expect(result).toEqual({ isSame: true, bytes: [299_995, 7, 7], missing: ['undefined', 'object', 'string'] });
});

test('keeps the order of long and short messages', async () => {
  await app.page.evaluate(async () => {
    const texts = ['a'.repeat(400_000), 'b', 'c'.repeat(60_000), 'd'];
    // Sends all four without waiting in between, so a short text could overtake a long one if the
    // order were not kept.
    await Promise.all(texts.map((text) => shell.invoke('note', text)));
  });
  expect(notes).toEqual(['a', 'b', 'c', 'd']);

  const events = ['x'.repeat(400_000), 'y', 'z'];
  for (const text of events) app.window.send('tick', text);
  await app.page.waitForFunction(() => ticks.length === 3);
  expect(await app.page.evaluate(() => ticks)).toEqual(events);
});

test('tells the page why a request failed', async () => {
  const reasons = await app.page.evaluate(() =>
    Promise.all(
      ['fail', 'unknown'].map((channel) =>
        shell.invoke(channel).catch((error: Error & { obstacle?: string }) => [error.message, error.obstacle]),
      ),
    ),
  );
  // The code ENOSPC in the error's cause reaches the page as the obstacle "disk". A channel
  // without a handler is refused with a message instead of leaving the page waiting.
  expect(reasons).toEqual([
    ['磁盘已满', 'disk'],
    ['Nothing answers "unknown".', undefined],
  ]);
});

test('a page that is loaded anew during a request goes on', async () => {
  // `void` keeps `evaluate` from waiting for the answer, so the reload falls within the 200 ms of
  // the request.
  await app.page.evaluate(() => void shell.invoke('wait'));
  await app.page.reload();
  // The new request also takes 200 ms, so the answer to the old one falls due meanwhile. It must
  // neither settle the new request nor block the one after it.
  expect(await app.page.evaluate(() => shell.invoke('wait').then(() => shell.invoke('echo', 1)))).toEqual([1]);
});

test('no script of the page reaches the main process past the preload', async () => {
  expect(await app.page.evaluate(() => 'shellSend' in globalThis || 'shellConnection' in globalThis)).toBe(false);
});

test('a document that a script made has no way to the main process', async () => {
  await app.page.evaluate(() => {
    // A blob document inherits the origin of the page that made it, so the origin alone does not
    // tell the two apart.
    location.href = URL.createObjectURL(new Blob(['<title>made</title>'], { type: 'text/html' }));
  });
  await app.page.waitForURL('blob:**');
  expect(await app.page.evaluate(() => typeof globalThis.shell)).toBe('undefined');
});
