/*
 * Drives the adapters for Aliyun, Volcano and Tencent against a local HTTP server that plays the
 * provider, so that requests, polling, downloads and files are real but need no internet. A test
 * fills `answers` in the order in which the adapter will ask, runs the adapter, then looks at
 * `received` and at the files in a temporary folder. Folder, server and both lists are made anew
 * before each test. Polling does not wait unless a test passes its own delay, and the clock stands
 * still, which makes timestamps predictable.
 */
import { EventEmitter, once } from 'node:events';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer, type IncomingHttpHeaders, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createProviderAdapters } from '../../../unused/providers/createProviderAdapters.ts';
import { signTencentRequest } from '../../../unused/providers/fetchTencentCloud.ts';
import {
  aspectRatioToVolcanoSize,
  normalizeVideoDuration,
  videoAspectRatioToAliyunSize,
} from '../../../unused/providers/providerParameters.ts';
import type { ProviderRunContext, ProviderVideoRequest } from '../../../unused/providers/providerRecords.ts';
import { delay } from '../../../shared/node/delay.ts';
import type { ProductShotRequest } from '../../../shared/records/generation.ts';

interface Received {
  call: string;
  headers: IncomingHttpHeaders;
  // oxlint-disable-next-line typescript/no-explicit-any -- whatever the adapters send
  body: any;
}

/**
 * Tencent's adapter takes this as an id and a key parted by the colon; Aliyun's sends it whole as
 * a bearer token.
 */
const apiKey = 'id-of-the-seller-1:key-of-the-seller-1';
let folder: string;
let server: Server;
let address: string;
/** What the provider answers, in turn; an object as JSON, a text as a file, a number as a status. */
let answers: (object | string | number)[];
let received: Received[];

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tovira-providers-'));
  await writeFile(join(folder, 'source.png'), 'photo');
  answers = [];
  received = [];
  server = createServer((request, response) => {
    const chunks: Buffer[] = [];
    request.on('data', (chunk: Buffer) => chunks.push(chunk));
    request.on('end', () => {
      const text = Buffer.concat(chunks).toString();
      received.push({
        call: `${request.method} ${request.url}`,
        headers: request.headers,
        body: text && JSON.parse(text),
      });
      // An adapter that asks more often than the test planned gets status 500 instead of hanging.
      const answer = answers.shift() ?? 500;
      if (typeof answer === 'number') response.statusCode = answer;
      response.end(typeof answer === 'object' ? JSON.stringify(answer) : `${answer}`);
    });
  });
  // Port 0 lets the system pick a free port, so the address is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});

afterEach(async () => {
  // close() waits for open connections, so those are cut first.
  server.closeAllConnections();
  server.close();
  await rm(folder, { recursive: true });
});

/**
 * Builds new adapters on each call, with all service addresses at the local server. A test that
 * cancels must therefore keep one adapter; it passes its own `wait` to hold the polling.
 */
function getAdapter(id: 'aliyun' | 'volcano' | 'tencent', wait: typeof delay = async () => {}) {
  const addresses = { dashScope: address, ark: address, hunyuan: address, vod: address };
  const adapter = createProviderAdapters({ addresses, clock: { now: () => 1_551_113_065_000, delay: wait } }).get(id);
  if (!adapter) throw new Error(`no adapter ${id}`);
  return adapter;
}

const context = (changes: Partial<ProviderRunContext> = {}): ProviderRunContext => ({
  jobId: 'job',
  presetId: 'white',
  apiKey,
  prompt: '白底',
  outputDir: join(folder, 'out'),
  sourceMimeType: 'image/png',
  ...changes,
});

const shot = (changes: Partial<ProductShotRequest> = {}): ProductShotRequest => ({
  providerId: '',
  modelId: '',
  sourceImagePath: join(folder, 'source.png'),
  presetIds: ['white'],
  fidelity: '',
  outputCount: 1,
  aspectRatio: '1:1',
  exportFormat: 'png',
  ...changes,
});

const video = (changes: Partial<ProviderVideoRequest> = {}): ProviderVideoRequest => ({
  providerId: '',
  modelId: '',
  sourceImagePath: join(folder, 'source.png'),
  prompt: '',
  aspectRatio: '9:16',
  durationSeconds: 7.2,
  resolution: '720p',
  watermark: false,
  enableAudio: true,
  ...changes,
});

const base64 = (text: string): string => Buffer.from(text).toString('base64');
const source = `data:image/png;base64,${base64('photo')}`;

// Three pictures are ordered. The first task brings one, so the second request asks for 3 - 1 = 2
// and is answered at once, without a task. The picture that came as an address is downloaded after
// both requests, which is why 'one' stands last in the answers.
test('Aliyun draws in tasks until the order is full, and keeps no more than was ordered', async () => {
  answers = [
    { output: { task_id: 'a/1' } },
    { output: { task_status: 'RUNNING' } },
    { output: { task_status: 'SUCCEEDED', results: [{ url: `${address}/one.png` }] } },
    { output: { results: [{ b64_json: base64('two') }, { url: `data:image/png;base64,${base64('three')}` }, {}] } },
    'one',
  ];
  const results = await getAdapter('aliyun').generateProductShot(shot({ outputCount: 3 }), context());

  // The slash in the task id is escaped, or it would start another path segment.
  expect(received.map(({ call }) => call)).toEqual([
    'POST /api/v1/services/aigc/image2image/image-synthesis',
    'GET /api/v1/tasks/a%2F1',
    'GET /api/v1/tasks/a%2F1',
    'POST /api/v1/services/aigc/image2image/image-synthesis',
    'GET /one.png',
  ]);
  expect(received[0]?.headers).toMatchObject({ authorization: `Bearer ${apiKey}`, 'x-dashscope-async': 'enable' });
  expect(received[0]?.body.input).toEqual({ prompt: '白底', image_url: source });
  expect(received[3]?.body.parameters).toEqual({ n: 2, size: '1024x1024' });
  // The key goes to the provider's API but not along with the download of a picture.
  expect(received[4]?.headers.authorization).toBeUndefined();
  expect(await Promise.all(results.map(({ imagePath }) => readFile(imagePath, 'utf8')))).toEqual([
    'one',
    'two',
    'three',
  ]);
  expect(results[2]).toMatchObject({ providerId: 'aliyun', presetId: 'white', promptUsed: '白底' });
});

test('pictures that have been paid for stay when fewer come than ordered', async () => {
  answers = [{ data: [{ b64_json: base64('one') }] }, { data: [] }];
  const drawing = getAdapter('volcano').generateProductShot(shot({ outputCount: 2 }), context());
  await expect(drawing).rejects.toThrow('火山方舟 只返回了 1/2 张图片，请重试或降低张数。');
  // The order as a whole fails, yet this file exists: pictures are written before the count is
  // found short.
  expect(await readFile(join(folder, 'out/white-1.png'), 'utf8')).toBe('one');
});

test('nothing is written outside the folder', async () => {
  answers = [{ data: [{ b64_json: base64('one') }] }];
  const drawing = getAdapter('volcano').generateProductShot(shot(), context({ presetId: '../white' }));
  await expect(drawing).rejects.toThrow('越界');
  // The preset id is part of the file name, so '../white' would land beside `out`. Not even `out`
  // exists now, so the path is checked before the folder is made.
  expect(await readdir(folder)).toEqual(['source.png']);
});

test('Tencent draws one picture a request, signed', async () => {
  // Two requests, then one download: the first reply holds the picture itself, the second its
  // address.
  answers = [{ Response: { ResultImage: base64('one') } }, { Response: { ResultImageUrl: `${address}/two` } }, 'two'];
  const results = await getAdapter('tencent').generateProductShot(shot({ outputCount: 2 }), context());
  expect(await Promise.all(results.map(({ imagePath }) => readFile(imagePath, 'utf8')))).toEqual(['one', 'two']);
  // The photo goes as bare base64, without the data: prefix that Aliyun gets. The timestamp is the
  // clock's time in seconds.
  expect(received[0]).toMatchObject({
    headers: { 'x-tc-action': 'TextToImageRapid', 'x-tc-region': 'ap-guangzhou', 'x-tc-timestamp': '1551113065' },
    body: { Prompt: '白底', ImageBase64: base64('photo'), Resolution: '1024:1024', LogoAdd: 0 },
  });

  // Emptied so that the last check can show that an unsupported ratio is refused before a request
  // is sent.
  received = [];
  const wide = getAdapter('tencent').generateProductShot(shot({ aspectRatio: '4:5' }), context());
  await expect(wide).rejects.toThrow('当前腾讯图片模型不支持所选图片比例：4:5');
  expect(received).toEqual([]);
});

test('the signature is what the published scheme gives', () => {
  // Computed apart, with a program that also gives the signature of the scheme's published example.
  const request = { service: 'vod', host: 'vod.test', action: 'DescribeTaskDetail', body: '{}', timestamp: 1551113065 };
  // The day in the credential is the UTC one. This timestamp is 16:44 in UTC but already past
  // midnight in China, so taking the local day there would give another signature.
  expect(signTencentRequest(request, { secretId: 'id', secretKey: 'key-of-the-user' })).toBe(
    'TC3-HMAC-SHA256 Credential=id/2019-02-25/vod/tc3_request, SignedHeaders=content-type;host;x-tc-action, ' +
      'Signature=d35bc1143fb1849374c19276ede5a3b50535bff460eccdf3ea908d4652ec90d9',
  );
});

test('a video is fetched as soon as its address is there', async () => {
  // The third reply still says running, but it holds the address, and that ends the polling.
  answers = [
    { id: 'v:1' },
    { status: 'running' },
    { status: 'running', content: { video_url: `${address}/v` } },
    'film',
  ];
  const result = await getAdapter('volcano').generateProductVideo(video(), context());
  // The text comes from the context, and the settings follow it as flags. The 7.2 seconds are
  // rounded up to 8.
  expect(received[0]?.body.content[0].text).toBe('白底 --ratio 9:16 --duration 8 --resolution 720p --watermark false');
  // The colon of the task id v:1 becomes a dash, since Windows file names can't hold one.
  expect(result).toMatchObject({ videoPath: join(folder, 'out/volcano-v-1.mp4'), durationSeconds: 8 });
  expect(await readFile(result.videoPath, 'utf8')).toBe('film');

  // Without a task id there is no polling, and "video" takes the id's place in the file name. The
  // empty first result is passed over.
  answers = [{ output: { results: [{}, { url: `${address}/v` }] } }, 'film'];
  const atOnce = await getAdapter('aliyun').generateProductVideo(video(), context());
  expect(atOnce.videoPath).toBe(join(folder, 'out/aliyun-video.mp4'));
});

test('Tencent makes videos for the application that the user named', async () => {
  const request = video({ modelId: 'tencent-vod-hunyuan-1.5', tencentVodSubAppId: ' 12 ' });
  // ErrCode 0 is no error, so polling goes on. The reply after it has no status at all: the
  // address is enough.
  const waiting = { Response: { Status: 'PROCESSING', AigcVideoTask: { ErrCode: 0 } } };
  const done = { Response: { AigcVideoTask: { Output: { FileInfos: [{}, { FileUrl: `${address}/v` }] } } } };
  answers = [{ Response: { TaskId: 't' } }, waiting, done, 'film'];
  const result = await getAdapter('tencent').generateProductVideo(request, context({ jobId: '任务' }));
  // The application id is trimmed and sent as a number. SessionId carries the clock's time here,
  // not the job id.
  expect(received[0]?.body).toMatchObject({
    SubAppId: 12,
    ModelName: 'Hunyuan',
    OutputConfig: { Duration: 8, Resolution: '720P', AudioGeneration: 'Enabled' },
    SessionId: 'tovira-1551113065000',
  });
  expect(received[1]?.body).toEqual({ SubAppId: 12, TaskId: 't' });
  expect(await readFile(result.videoPath, 'utf8')).toBe('film');

  // A blank id counts as not filled in. Zero is allowed, and the failure table below uses it.
  for (const [tencentVodSubAppId, message] of [
    [' ', '需要先在设置中填写 SubAppId'],
    ['-1', '必须是非负整数'],
    ['1.5', '必须是非负整数'],
  ]) {
    const refused = getAdapter('tencent').generateProductVideo({ ...request, tencentVodSubAppId }, context());
    await expect(refused).rejects.toThrow(message);
  }
});

// Each row holds the replies in order, then the text of the error. The timeout row has one task id
// and 100 replies without a status; a further poll would get 500, so the adapter has to give up by
// then.
test.each([
  ['aliyun', [502], 'Aliyun video request failed with HTTP 502'],
  ['aliyun', [{}], 'Aliyun returned no video task id or video url.'],
  ['aliyun', [{ id: 'v' }, { output: { task_status: 'FAILED' }, message: '内容不合规' }], '内容不合规'],
  ['volcano', [{ id: 'v' }, ...Array.from({ length: 100 }, () => ({}))], 'Volcano video generation timed out.'],
  ['volcano', [{ content: { url: 'v' } }, 404], 'Failed to download generated video: HTTP 404'],
  ['tencent', [{ Response: { Error: { Message: '签名过期' } } }], '签名过期'],
  ['tencent', [{ Response: { TaskId: 't' } }, { Response: { Task: { ErrCode: 7, Message: '超限' } } }], '超限'],
] as const)('%s video failure %#', async (id, given, message) => {
  // The rows exist before the server has an address, so it is put in here. The trip through JSON
  // also makes a copy that shift() can empty without touching the table.
  answers = JSON.parse(JSON.stringify(given).replace('"url":"v"', `"url":"${address}/v"`));
  const request = video({ modelId: id === 'tencent' ? 'tencent-vod-kling-3.0' : '', tencentVodSubAppId: '0' });
  await expect(getAdapter(id).generateProductVideo(request, context())).rejects.toThrow(message);
});

test('a canceled job ends all its runs and no others', async () => {
  answers = Array.from({ length: 4 }, () => ({ output: { task_id: 'a' } }));
  const gate = new EventEmitter();
  let waiting = 0;
  // Counts the runs that have come to their wait and opens the gate at the fourth. The real delay
  // lasts a minute, so a run ends in time only through its signal.
  const adapter = getAdapter('aliyun', (_milliseconds, signal) => {
    waiting += 1;
    if (waiting === 4) gate.emit('all wait');
    return delay(60_000, signal);
  });
  // Listening starts before the runs do, because once() misses an event that was emitted earlier.
  const allWait = once(gate, 'all wait');
  // This id begins with the canceled one, so comparing only the beginnings of ids would end this
  // run too.
  const other = adapter.generateProductVideo(video(), context({ jobId: 'job:2' }));
  // allSettled takes up the rejections at once, so none goes unhandled.
  const runs = Promise.allSettled([
    adapter.generateProductShot(shot(), context()),
    adapter.generateProductShot(shot(), context()),
    adapter.generateProductVideo(video(), context()),
  ]);
  await allWait;
  adapter.cancelJob('job');
  const aborted = { status: 'rejected', reason: expect.objectContaining({ name: 'AbortError' }) };
  expect(await runs).toEqual([aborted, aborted, aborted]);
  // race() goes by the order of its list when several promises have settled, so a run that had
  // ended would win here.
  expect(await Promise.race([other, Promise.resolve('still running')])).toBe('still running');
  adapter.cancelJob('job:2');
  await expect(other).rejects.toThrow('aborted');
});

test('no failure shows the key', async () => {
  // The provider quotes the id in its own message, so texts from outside are redacted as well.
  answers = [{ Response: { Error: { Message: 'The SecretId id-of-the-seller-1 is not found' } } }];
  const refused = getAdapter('tencent').generateProductShot(shot(), context());
  await expect(refused).rejects.toThrow('The SecretId [redacted] is not found');

  // A line break can't stand in a header, so the call fails before anything is sent, with an error
  // that quotes the value. The key has to be found there although it spans two lines.
  const torn = 'key-of-the-\nseller-number-1';
  const adapter = getAdapter('aliyun');
  await expect(adapter.validateKey(torn)).rejects.toThrow('"Bearer [redacted]"');
  const run = adapter.generateProductShot(shot(), context({ apiKey: torn }));
  await expect(run).rejects.toThrow('"Bearer [redacted]"');
});

test('a key is tried before it is taken', async () => {
  // A successful reply is enough to take a key, even with an empty object; 401 refuses it.
  answers = [{}, 401];
  const adapter = getAdapter('aliyun');
  expect([await adapter.validateKey('good'), await adapter.validateKey('bad')]).toEqual([true, false]);
  expect(await getAdapter('tencent').validateKey(' ')).toBe(false);
});

test('sizes and lengths in the words of each provider', () => {
  // The model counts as well as the ratio: both sizes here are 16:9.
  expect(aspectRatioToVolcanoSize('16:9', 'doubao-seedream-4-0-250828')).toBe('2560x1440');
  expect(aspectRatioToVolcanoSize('16:9', 'doubao-seedream-5-lite')).toBe('1536x864');
  expect(() => aspectRatioToVolcanoSize('21:9', 'Doubao-Seedream-5-0')).toThrow(
    '当前豆包图片模型不支持所选图片比例：21:9',
  );
  // For 9:16 the 1080 is the short side, and 1080 * 16 / 9 = 1920. For 4:5 the 720 is the long
  // side, and 720 * 4 / 5 = 576. 21:9 gets a size of 16:9.
  expect(videoAspectRatioToAliyunSize('9:16', '1080p')).toBe('1080*1920');
  expect(videoAspectRatioToAliyunSize('4:5', '720p')).toBe('576*720');
  expect(videoAspectRatioToAliyunSize('21:9', '720p')).toBe('1280*720');
  expect([7.2, 0, 30].map(normalizeVideoDuration)).toEqual([8, 5, 15]);
});
