/*
 * Sends a file to the cloud library and fetches it back through BackendClient, with faults placed
 * at two points. Rules on standIn.control change what the backend or its storage answers, while
 * line sits between client and backend and can alter or hold back single exchanges. Each test gets
 * a new line, session store and user; the file and the backend are shared. An upload first asks
 * the backend for a place, then puts the bytes there, and a download likewise reads a description
 * before the file, so faults can strike either step.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { MemoryBackendSessionStore } from '../../../../main/cloud/session/MemoryBackendSessionStore.ts';
import { BackendClient } from '../../../../main/cloud/BackendClient.ts';
import type { FaultAction } from '../../../doubles/Faults.ts';
import { createLine } from '../../../doubles/createLine.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';

/**
 * Random bytes are no real picture although they are declared as PNG: the library has to carry
 * content unchanged without reading it as an image.
 */
const content = randomBytes(200_000);
const sha256 = createHash('sha256').update(content).digest('hex');
const picture = { itemId: null, role: `content-${sha256}`, mimeType: 'image/png' };

let standIn: StandIn;
let filePath: string;
let client: BackendClient;
let line: ReturnType<typeof createLine>;
let store: MemoryBackendSessionStore;
/**
 * Reads line and store when called, so both must be set before. Every client made within one test
 * shares the store, and thereby the signed-in user.
 */
const connect = () => new BackendClient(standIn.dataDir, standIn.url, line.fetch, {}, {}, store);
beforeAll(async () => {
  standIn = await startStandIn();
  // The space and the characters beyond ASCII have to survive the way into originalName and back.
  filePath = join(standIn.dataDir, '杯子 1.png');
  await writeFile(filePath, content);
});
afterAll(() => standIn.stop());
beforeEach(async () => {
  line = createLine();
  store = new MemoryBackendSessionStore();
  client = connect();
  await client.signUp({ username: randomUUID(), password: 'long enough' });
});
afterEach(() => standIn.control.reset());

test('a file comes back as it was, also for a client that has only remembered its user', async () => {
  // This second client never signs up itself; it finds the user in the shared store.
  const asset = await connect().uploadCloudLibraryAsset(filePath, picture);
  expect(asset).toMatchObject({ role: picture.role, sha256, status: 'ready' });
  const { bytes, ...description } = await client.downloadCloudLibraryAsset(asset.id);
  expect(Buffer.compare(bytes, content)).toBe(0);
  expect(description).toEqual({ sha256, mimeType: 'image/png', originalName: '杯子 1.png' });
});

// A size that is zero or no whole number is refused as such, while a plausible but wrong one, 5
// for a file of 200,000 bytes, shows only against the content.
test.each<[fault: string, path: string, action: FaultAction, message: string]>([
  ['with other bytes', '/files/*', { bytes: 'corrupt' }, '云端文件完整性校验失败。'],
  ['that is too short', '/files/*', { bytes: 'short' }, '云端文件完整性校验失败。'],
  ['longer than announced', '/api/library/assets/*/download', { patch: { sizeBytes: 5 } }, '云端文件完整性校验失败。'],
  ['of no size', '/api/library/assets/*/download', { patch: { sizeBytes: 0 } }, '云端文件大小无效。'],
  ['of a broken size', '/api/library/assets/*/download', { patch: { sizeBytes: 1.5 } }, '云端文件大小无效。'],
  ['that the storage refuses', '/files/*', { status: 403 }, '云端文件下载失败，请稍后重试。'],
])('a file %s is refused, and whole the next time', async (_fault, path, action, message) => {
  const { id } = await client.uploadCloudLibraryAsset(filePath, picture);
  standIn.control.rule({ match: { method: 'GET', path }, action });
  await expect(client.downloadCloudLibraryAsset(id)).rejects.toThrow(message);
  // The same call succeeds right after the fault, so a refused download leaves nothing behind that
  // would spoil the next.
  expect((await client.downloadCloudLibraryAsset(id)).bytes).toHaveLength(content.length);
});

test('a file that breaks off on its way goes on where it stopped', async () => {
  const { id } = await client.uploadCloudLibraryAsset(filePath, picture);
  standIn.control.rule({ match: { method: 'GET', path: '/files/*' }, action: { drop: 'middle' } });
  const statuses: number[] = [];
  line.meddle(async (path, send) => {
    const answer = await send();
    // Noting the status of each storage answer tells a resumed transfer from a restarted one: 206
    // means that the second answer carried only a part, where a restart would give 200 twice.
    if (path.startsWith('/files/')) statuses.push(answer.status);
    return answer;
  });
  const { bytes } = await client.downloadCloudLibraryAsset(id);
  expect(Buffer.compare(bytes, content)).toBe(0);
  expect(statuses).toEqual([200, 206]);
});

test.each([
  ['no content, whatever its type', '', true],
  ['the sign-in page of a hotel', '<html>Welcome</html>', false],
])('an upload that is answered by %s: stored is %s', async (_answer, page, isStored) => {
  line.meddle(async (path, send) => {
    const answer = await send();
    // The storage has received the file by now; only its answer is exchanged. Both replacements
    // have status 200 and the type text/html, so the body alone makes the difference: a page means
    // that something other than the storage may have answered.
    return path.startsWith('/files/') ? new Response(page, { headers: { 'content-type': 'text/html' } }) : answer;
  });
  const upload = client.uploadCloudLibraryAsset(filePath, picture);
  expect(
    await upload.then(
      () => true,
      () => false,
    ),
  ).toBe(isStored);
});

const signed = { 'content-type': 'image/png', authorization: 'q-sign-algorithm=sha1', 'if-none-match': '*' };

// A backend reached over https may not name a place without it, and then nothing is sent. A
// backend on plain http may name a plain address, even on another host.
test.each([
  ['https://backend.example', 'http://192.168.1.1/apply', undefined, '上传地址不安全'],
  ['https://backend.example', 'https://storage.example/file', signed, '云端文件上传失败'],
  ['http://192.168.1.2', 'http://192.168.1.3:9000/file', signed, '云端文件上传失败'],
])('a backend at %s names %s as the place of a file: sent are %j', async (backend, uploadUrl, expected, failure) => {
  const patch = { uploadUrl, headers: signed };
  standIn.control.rule({ match: { path: '/api/library/assets/uploads' }, action: { patch } });
  let sent: unknown;
  // Requests to the made-up backend are redirected to the local one. The upload address is never
  // contacted: its headers are recorded and a 403 is returned, so rows that get this far end with
  // the failed upload.
  const careful = new BackendClient(standIn.dataDir, backend, async (url, init) => {
    if (url !== uploadUrl) return line.fetch(url.replace(backend, standIn.url), init);
    sent = init?.headers;
    return new Response(null, { status: 403 });
  });
  // This client has not signed up and has no shared store, so it borrows the session.
  careful.currentSession = client.currentSession;
  await expect(careful.uploadCloudLibraryAsset(filePath, picture)).rejects.toThrow(failure);
  // The storage gets exactly the headers that the backend named, with nothing added from the
  // session.
  expect(sent).toEqual(expected);
});

test('a file that the storage refuses, or that is gone, is not taken for uploaded', async () => {
  standIn.control.rule({ match: { method: 'PUT', path: '/files/*' }, action: { status: 500 } });
  await expect(client.uploadCloudLibraryAsset(filePath, picture)).rejects.toThrow(
    '云端文件上传失败，请检查网络后重试。',
  );
  await expect(client.uploadCloudLibraryAsset(`${filePath}.gone`, picture)).rejects.toThrow('ENOENT');
});

test('a file of one user never lands with the next', async () => {
  const uploads = '/api/library/assets/uploads';
  // Holds back the answer, not the request: the poll below sees the request arrive while the
  // upload is still waiting.
  const release = line.hold(uploads);
  const uploading = client.uploadCloudLibraryAsset(filePath, picture);
  await expect.poll(() => standIn.control.log().some(({ path }) => path === uploads)).toBe(true);
  await client.signUp({ username: randomUUID(), password: 'long enough' });
  // Clears the log after the new sign-up and before the release, so that the empty list at the end
  // covers all that the old upload might still send.
  standIn.control.reset();
  release();
  await expect(uploading).rejects.toThrow('账号已切换，请重新操作。');
  expect(standIn.control.log()).toEqual([]);
});

test('changes are asked for page by page', async () => {
  const put = (id: string) =>
    client.putCloudLibraryItem(id, {
      kind: 'gallery_item',
      title: id,
      mediaType: 'image',
      sourceEntityId: id,
      expectedRevision: 0,
      payload: {},
      assetIds: [],
    });
  const ids = [randomUUID(), randomUUID()];
  // One after the other, because the order in which the items come back is compared below.
  for (const id of ids) await put(id);
  const first = await client.listCloudLibraryChanges('', 1);
  expect([first.items.map(({ id }) => id), first.hasMore]).toEqual([[ids[0]], true]);
  // Without a limit, starting from the cursor of the first page: the second item comes alone, so
  // the first is not repeated.
  const second = await client.listCloudLibraryChanges(first.nextCursor);
  expect([second.items.map(({ id }) => id), second.hasMore]).toEqual([[ids[1]], false]);
});
