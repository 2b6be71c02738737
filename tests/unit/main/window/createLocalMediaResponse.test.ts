/*
 * Requests files from createLocalMediaResponse as the page would and checks status, headers and
 * bytes. The tests share one temporary folder, in which root is the part that may be served and
 * secret.png lies just outside it. They only read, so their order does not matter.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createLocalMediaResponse } from '../../../../main/window/createLocalMediaResponse.ts';

let folder: string;
let root: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tovira-'));
  root = join(folder, 'data');
  await mkdir(join(root, '..cache'), { recursive: true });
  // Each byte equals its position, so the first byte of an answer shows where the range began.
  const hundred = Uint8Array.from({ length: 100 }, (_, index) => index);
  await writeFile(join(root, '图 1.PNG'), hundred);
  await writeFile(join(root, 'clip.MP4'), hundred);
  await writeFile(join(root, 'empty.webp'), '');
  await writeFile(join(root, '..cache', 'a.png'), hundred);
  await writeFile(join(folder, 'secret.png'), hundred);
  // The link lies inside root but leads out of it, so checking the path by its text alone would
  // let it through.
  await symlink(join(folder, 'secret.png'), join(root, 'link.png'));
});
afterAll(() => rm(folder, { recursive: true, force: true }));

/**
 * The whole absolute path travels as one encoded segment, separators included. The query is always
 * there and must not become part of the file name.
 */
const ask = (name: string, init: RequestInit = {}) =>
  createLocalMediaResponse(
    new Request(`vantelo-media://file/${encodeURIComponent(join(root, name))}?media-retry=1`, init),
    root,
  );

test('a whole file, and only its headers for HEAD', async () => {
  const whole = await ask('图 1.PNG');
  expect([whole.status, whole.headers.get('content-type')]).toEqual([200, 'image/png']);
  expect(new Uint8Array(await whole.arrayBuffer())).toHaveLength(100);
  const head = await ask('clip.MP4', { method: 'HEAD' });
  expect([head.headers.get('content-length'), head.headers.get('content-type'), head.body]).toEqual([
    '100',
    'video/mp4',
    null,
  ]);
});

// A suffix longer than the file gives all of it, and an end past the last byte is cut to 99:
// 90-500 becomes 90-99, which is 10 bytes.
test.each([
  ['bytes=0-', 'bytes 0-99/100', 100],
  ['bytes=-500', 'bytes 0-99/100', 100],
  ['bytes=90-500', 'bytes 90-99/100', 10],
  ['bytes=5-5', 'bytes 5-5/100', 1],
])('%s gives %s', async (range, contentRange, length) => {
  const answer = await ask('图 1.PNG', { headers: { range } });
  expect([answer.status, answer.headers.get('content-range')]).toEqual([206, contentRange]);
  const bytes = new Uint8Array(await answer.arrayBuffer());
  // For 'bytes 90-99/100' the slice leaves '90-99/100' and the split '90', which must be the value
  // of the first byte.
  expect([bytes.length, String(bytes[0])]).toEqual([length, contentRange.slice(6).split('-')[0]]);
});

// A start at the end of the file, a reversed range, several ranges, an empty suffix, no numbers
// and a foreign unit all get 416 with the size.
test.each(['bytes=100-', 'bytes=5-2', 'bytes=0-1,5-6', 'bytes=-0', 'bytes=-', 'items=0-1'])(
  '%s cannot be served',
  async (range) => {
    const answer = await ask('图 1.PNG', { headers: { range } });
    expect([answer.status, answer.headers.get('content-range')]).toEqual([416, 'bytes */100']);
  },
);

// '..cache' lies inside root and is refused all the same. '.' is root itself, a folder and no
// file, hence 404.
test.each([
  ['link.png', 403],
  ['..cache/a.png', 403],
  ['../secret.png', 403],
  ['.', 404],
  ['missing.png', 404],
])('%s is refused with %i', async (name, status) => {
  expect((await ask(name)).status).toBe(status);
});

test('an empty file, a wrong method, a wrong host and a broken address', async () => {
  expect((await ask('empty.webp')).headers.get('content-length')).toBe('0');
  // An empty file has no byte 0, so even an open range cannot be met.
  expect((await ask('empty.webp', { headers: { range: 'bytes=0-' } })).status).toBe(416);
  const posted = await ask('图 1.PNG', { method: 'POST' });
  expect([posted.status, posted.headers.get('allow')]).toEqual([405, 'GET, HEAD']);
  expect((await createLocalMediaResponse(new Request('vantelo-media://other/x'), root)).status).toBe(404);
  // %E4%B8 is the beginning of a three-byte UTF-8 character, so it cannot be decoded.
  expect((await createLocalMediaResponse(new Request('vantelo-media://file/%E4%B8'), root)).status).toBe(400);
});
