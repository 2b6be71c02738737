/*
 * Runs BackendClient against a local backend to see how orders for pictures and videos behave when
 * requests fail, and how the results are downloaded. The backend and one photo serve the whole
 * run, while each test gets a client with a newly registered user. Rules given to standIn.control
 * make chosen requests fail, and its log shows which requests really arrived. Tests usually set a
 * rule, place an order, then compare the outcome with the log or with the charge in the wallet.
 * Rules and log are reset around each test, so they must be set after the sign-up.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { ManagedArtifactContext, ManagedImageJobInput } from '../../../../main/cloud/managedJobRecords.ts';
import { ManagedSessionPausedError } from '../../../../main/cloud/managedRequestErrors.ts';
import { BackendClient } from '../../../../main/cloud/BackendClient.ts';
import type { HttpFetch } from '../../../../main/cloud/fetchPatiently.ts';
import { createFileCheck } from '../../../../main/files/ownFiles.ts';
import type { FaultAction, FaultRule } from '../../../doubles/Faults.ts';
import { findObstacle } from '../../../../shared/node/findObstacle.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';

let standIn: StandIn;
let photo: string;
let client: BackendClient;
let userId: string;
beforeAll(async () => {
  standIn = await startStandIn();
  photo = join(standIn.dataDir, 'cup.png');
  await sharp({ create: { width: 80, height: 100, channels: 3, background: 'teal' } }).toFile(photo);
});
afterAll(() => standIn.stop());
beforeEach(async () => {
  // Retries follow each other after a millisecond, which keeps the tests with repeated failures
  // short, while the window of five seconds leaves room for many attempts.
  const quick = { networkRetryDelayMs: 1, retryWindowMs: 5000 };
  client = new BackendClient(standIn.dataDir, standIn.url, undefined, {}, quick);
  // A new user starts with nothing charged, so the tests can compare the wallet with plain amounts
  // such as 8 or 0.
  ({ userId } = await client.signUp({ username: randomUUID(), password: 'long enough' }));
  // The sign-up itself is logged; without this reset the exact lists of requests below would not
  // match.
  standIn.control.reset();
});
afterEach(() => standIn.control.reset());

/**
 * Each call makes a new idempotency key, so two calls are two different orders; to repeat one,
 * keep the returned object. The user is read at call time, so userId must already belong to the
 * current client. A member given as undefined in the change still replaces the default, which is
 * how a test leaves out the source picture.
 */
function order(change: Partial<ManagedImageJobInput> = {}): ManagedImageJobInput {
  return {
    expectedUserId: userId,
    idempotencyKey: randomUUID(),
    sourceImagePath: photo,
    request: {
      modelId: 'gpt-image-2',
      capability: 'image_to_image_single',
      quality: 'standard',
      aspectRatio: '1:1',
      exportFormat: 'png',
      outputCount: 1,
      presetPrompts: [{ presetId: 'scene', prompt: '木桌上' }],
    },
    ...change,
  };
}
const readCharge = async (): Promise<number> => (await client.getWallet()).usedCents;
const listPaths = (): string[] => standIn.control.log().map(({ method, path }) => `${method} ${path}`);
const creation = { method: 'POST', path: '/api/generation/image-jobs' };
const upload = { method: 'PUT', path: '/files/*' };

/**
 * An order is answered before its work is done, so this waits for the status. The poll hands back
 * no value, hence the second read for the finished job with its charge and artifacts.
 */
async function finish(jobId: string) {
  await expect.poll(async () => (await client.getManagedImageJob(jobId)).status).toBe('completed');
  return client.getManagedImageJob(jobId);
}

// After a broken line the client cannot know whether its order was taken. In the third row the
// repeated request even meets a 404, which must not be taken for the fate of the first one. A
// failing storage status does not prevent an order either.
test.each<[fault: string, rules: FaultRule[]]>([
  ['refused twice', [{ match: creation, action: { status: 503 }, times: 2 }]],
  ['answered on a line that broke', [{ match: creation, action: { drop: 'after' } }]],
  [
    'turned away behind a line that broke',
    [
      { match: creation, action: { drop: 'after' } },
      { match: creation, action: { status: 404 } },
    ],
  ],
  ['answered by half', [{ match: creation, action: { drop: 'middle' } }]],
  ['sent while nobody can tell how uploads go', [{ match: { path: '/api/storage/status' }, action: { status: 500 } }]],
])('an order %s is made and paid once', async (_fault, rules) => {
  rules.forEach((rule) => standIn.control.rule(rule));
  const input = order();
  const { id } = await client.createManagedImageJob(input);
  expect(await finish(id)).toMatchObject({ chargedPoints: 8 });
  // Sending the same input again carries the same idempotency key: it yields the first job, and
  // the charge stays at 8 instead of rising to 16.
  expect((await client.createManagedImageJob(input)).id).toBe(id);
  expect(await readCharge()).toBe(8);
});

test.each<[fault: string, match: FaultRule['match'], action: FaultAction, message: string]>([
  ['is not understood', creation, { status: 422 }, '提交内容无法处理'],
  ['comes after the sign-in ended', creation, { status: 401 }, '登录状态已失效'],
  ['cannot leave its picture', upload, { status: 500 }, '生成输入上传到 COS 失败'],
])('an order that %s is not repeated', async (_fault, match, action, message) => {
  // The rule holds for nine requests, so a client that tried again would fail again and leave a
  // second line in the log. An upload answered with 500 counts as final here, unlike an order
  // answered with 503.
  standIn.control.rule({ match, action, times: 9 });
  await expect(client.createManagedImageJob(order())).rejects.toThrow(message);
  const { path } = match!;
  // Without its star the upload pattern becomes /files/, which is contained in the logged path of
  // any stored file.
  expect(listPaths().filter((line) => line.includes(path!.replace('*', '')))).toHaveLength(1);
  expect(await readCharge()).toBe(0);
});

test('no picture from elsewhere on the computer is sent, whoever has named it', async () => {
  const foreign = join(import.meta.dirname, '../../../fixtures/thermos-bottle.jpg');
  const { dataDir, url } = standIn;
  // Only this client gets a file check, bound to the data directory. It replaces the shared one
  // and needs its own user, and userId has to follow because order reads it.
  client = new BackendClient(dataDir, url, undefined, {}, {}, undefined, createFileCheck(dataDir));
  ({ userId } = await client.signUp({ username: randomUUID(), password: 'long enough' }));
  standIn.control.reset();
  const film = { expectedUserId: userId, idempotencyKey: randomUUID(), request: {} as never };
  const prompt = { providerId: 'volcano', modelId: 'doubao-seed-2-1-pro', idempotencyKey: randomUUID() };
  // Functions instead of promises: each attempt starts only after the one before it has been
  // refused.
  const attempts = [
    () => client.createManagedImageJob(order({ sourceImagePath: foreign })),
    () => client.createManagedImageJob(order({ referenceImagePaths: [foreign] })),
    () => client.createManagedVideoJob({ ...film, sourceImagePath: foreign }),
    () => client.generatePrompt({ ...prompt, productImagePath: foreign }),
  ];
  // A path outside the directory is reported as if there were no such file, and the empty log
  // shows that the refusal comes before any request.
  for (const attempt of attempts) await expect(attempt()).rejects.toThrow('No such file or directory');
  expect(listPaths()).toEqual([]);
});

test('a list of references replaces the single one; without pictures the storage is not asked', async () => {
  const references = { referenceImagePaths: [photo, photo], referenceImagePath: '/nowhere.png' };
  await client.createManagedImageJob(order(references));
  // Three uploads are the source and two references: the same path given twice is sent twice, and
  // the single reference, whose path leads nowhere, is not read.
  expect(listPaths().filter((line) => line.startsWith('PUT'))).toHaveLength(3);

  standIn.control.reset();
  const { request } = order();
  const textOnly = { ...request, capability: 'text_to_image_single' as const };
  await client.createManagedImageJob(
    order({ sourceImagePath: undefined, referenceImagePaths: [], referenceImagePath: photo, request: textOnly }),
  );
  expect(listPaths()).toEqual(['POST /api/generation/image-jobs']);
});

const artifact = { path: '/api/generation/image-jobs/*/artifacts/*' };

// The third column changes the limits given by the caller, the last one names what the error must
// carry. The flag transient tells whether another try may help: true for a timeout or a 502, even
// with an error page of 70,000 characters, false for a 404.
test.each<[fault: string, action: FaultAction, context: Partial<ManagedArtifactContext>, failure: object]>([
  ['has another type', { bytes: 'other-type' }, {}, { message: '云端产物响应类型与任务声明不一致，已停止保存。' }],
  ['is too short', { bytes: 'short' }, {}, { message: '云端产物响应大小与任务声明不一致，已停止保存。' }],
  // Fetching it again would never end.
  [
    'is larger than allowed',
    {},
    { maximumBytes: 50, expectedSize: 0 },
    { name: 'Error', message: '云端响应体超过客户端安全上限，已停止接收。' },
  ],
  ['is late', { hang: true }, { timeoutMs: 30 }, { transient: true, message: '云端请求超时，请稍后重试。' }],
  ['is hidden by a gateway', { status: 502 }, {}, { transient: true, status: 502 }],
  ['is hidden by a long error page', { status: 502, body: { page: 'x'.repeat(70_000) } }, {}, { transient: true }],
  ['is gone', { status: 404 }, {}, { transient: false, status: 404 }],
  ['may be as large as anything', {}, { maximumBytes: 2 ** 30 }, { message: '云端产物下载大小上限无效，已停止下载。' }],
])('a finished picture that %s is not taken', async (_fault, action, change, failure) => {
  const { id, artifacts } = await finish((await client.createManagedImageJob(order())).id);
  const { id: artifactId, sizeBytes, mimeType } = artifacts![0]!;
  const context = { expectedMimeType: mimeType, expectedSize: sizeBytes, maximumBytes: 10_000 };
  // Set only now, when the job is finished, so that the fault meets the download alone.
  standIn.control.rule({ match: artifact, action });
  await expect(client.downloadManagedArtifact(id, artifactId, { ...context, ...change })).rejects.toMatchObject(
    failure,
  );
  standIn.control.reset();
  // The failed download has used nothing up: the same picture can still be fetched whole.
  expect(await client.downloadManagedArtifact(id, artifactId, context)).toHaveLength(sizeBytes!);
});

test('a finished picture is fetched from where the backend sends the app on to', async () => {
  const { id, artifacts } = await finish((await client.createManagedImageJob(order())).id);
  const { id: artifactId, sizeBytes, mimeType } = artifacts![0]!;
  // The target is the same picture with a query added, so receiving its full length shows that the
  // client followed the 302.
  const headers = { location: `${standIn.url}/api/generation/image-jobs/${id}/artifacts/${artifactId}?from=storage` };
  standIn.control.rule({ match: artifact, action: { status: 302, headers } });
  const context = { expectedMimeType: mimeType, maximumBytes: 10_000 };
  expect(await client.downloadManagedArtifact(id, artifactId, context)).toHaveLength(sizeBytes!);
});

test('a video is fetched from the backend only', async () => {
  const context = { expectedMimeType: 'video/webm', maximumBytes: 1000 };
  // An empty address, another host, and a path of the backend that does not belong to video jobs.
  for (const downloadUrl of ['', 'https://example.com/api/generation/video-jobs/1', '/api/wallet']) {
    const video = { id: '1', mimeType: 'video/webm', sizeBytes: 4, downloadUrl };
    await expect(client.downloadManagedVideoArtifact(video, context)).rejects.toThrow('无效的视频下载地址');
  }
  expect(listPaths()).toEqual([]);
});

test.each<[size: number, end: string]>([
  [3, 'whole'],
  [4, '云端产物响应大小与任务声明不一致，已停止保存。'],
])('a large video of %i bytes is handed on while 3 arrive: %s', async (size, end) => {
  const arrived: number[] = [];
  let sent = 0;
  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      // The next byte is sent only when the reader has received all earlier ones. A client that
      // gathered the whole body first would leave arrived behind sent, and this wait would run
      // out.
      await vi.waitUntil(() => arrived.length === sent, { interval: 1 });
      if (sent === 3) controller.close();
      else controller.enqueue(Uint8Array.of((sent += 1)));
    },
  });
  const answer = new Response(body, { headers: { 'Content-Type': 'video/mp4' } });
  // Only the video comes from the prepared answer; sign-up still reaches the local backend. The
  // body is a stream and can be read once, so each row allows a single download.
  const fetchVideo: HttpFetch = async (url, init) => (url.includes('/video-jobs/') ? answer : fetch(url, init));
  const viewer = new BackendClient(standIn.dataDir, standIn.url, fetchVideo);
  await viewer.signUp({ username: randomUUID(), password: 'long enough' });

  const video = { id: '1', mimeType: 'video/mp4', sizeBytes: size, downloadUrl: '/api/generation/video-jobs/1/file' };
  const limits = { expectedMimeType: 'video/mp4', expectedSize: size, maximumBytes: 100 };
  const content = await viewer.downloadManagedVideoArtifact(video, { ...limits, inPieces: true });
  const read = async () => {
    for await (const piece of content as AsyncIterable<Uint8Array>) arrived.push(...piece);
    return 'whole';
  };
  expect(await read().catch(({ message }: Error) => message)).toBe(end);
  // Even with 4 bytes announced all three pieces are handed on, and the error comes at the end. A
  // caller may rely on the pieces only once the loop has finished without an error.
  expect(arrived).toEqual([1, 2, 3]);
});

test('work of a user who is gone is paused, never ended', async () => {
  const { id } = await client.createManagedImageJob(order());
  // userId keeps naming the first user, as the later sign-up does not assign it.
  const read = () => client.getManagedImageJob(id, { expectedUserId: userId });

  standIn.control.token({ user: userId, end: 'session' });
  // The client learns from this request that its session has ended; the failure itself does not
  // matter.
  await client.getWallet().catch(() => undefined);
  expect(client.getSession()).toBeNull();
  expect(findObstacle(await read().catch((error: unknown) => error))).toBe('session');

  await client.signUp({ username: randomUUID(), password: 'long enough' });
  standIn.control.reset();
  await expect(read()).rejects.toThrow(ManagedSessionPausedError);
  // With another user signed in, the read is refused inside the client, so the new account never
  // asks for the job of the old one.
  expect(listPaths()).toEqual([]);
});

test('a caller who stops waiting hears its own reason', async () => {
  // A thousand refusals keep the client retrying until it is stopped.
  standIn.control.rule({ match: creation, action: { status: 503 }, times: 1000 });
  const stop = new AbortController();
  const creating = client.createManagedImageJob(order({ signal: stop.signal }));
  // More than one logged order proves that the retries have begun before the abort.
  await expect.poll(() => listPaths().filter((line) => line.endsWith('image-jobs')).length).toBeGreaterThan(1);
  stop.abort(new Error('用户已停止'));
  await expect(creating).rejects.toThrow('用户已停止');
});
