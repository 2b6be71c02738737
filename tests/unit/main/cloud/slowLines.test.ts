/*
 * Puts a client in front of a server that is slow, breaks off or says nothing, and checks which
 * transfers survive. The limit is on silence and not on the whole duration, so a slow transfer may
 * outlast it as long as bytes keep moving. connect starts the server and signs the client in by
 * filling its session store beforehand. sendSlowly plays the storage and notes the byte at which
 * each request starts, which shows whether a download was resumed or begun again.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { BackendClient } from '../../../../main/cloud/BackendClient.ts';
import { MemoryBackendSessionStore } from '../../../../main/cloud/session/MemoryBackendSessionStore.ts';

let folder: string;
let server: Server | undefined;
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), 'tovira-line-'))));
afterEach(async () => {
  // Answers that fell silent are still open here, and close() alone would not end them.
  server?.closeAllConnections();
  server?.close();
  await rm(folder, { recursive: true, force: true });
});

type Answer = (request: IncomingMessage, response: ServerResponse) => Promise<unknown>;

/** A client to whom the backend may be silent for 400 ms. */
async function connect(answer: Answer): Promise<BackendClient> {
  server = createServer((request, response) => void answer(request, response));
  await new Promise<void>((resolve) => server?.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as { port: number };
  const store = new MemoryBackendSessionStore();
  // An hour ahead, so that no token runs out during a test and the client has no reason of its own
  // to renew it.
  const end = new Date(Date.now() + 3_600_000).toISOString();
  const session = { userId: 'ann', accountId: 'ann', username: 'Ann', createdAt: end };
  await store.save({
    token: 'first',
    refreshToken: 'refresh',
    accessTokenExpiresAt: end,
    refreshTokenExpiresAt: end,
    session,
  });
  // The silence allowed and the time for retries are both short, so that giving up does not hold
  // up the tests.
  const limits = {
    requestTimeoutMs: 400,
    artifactTimeoutMs: 400,
    retryWindowMs: 1200,
    networkRetryDelayMs: 1,
    maxRetryDelayMs: 50,
  };
  return new BackendClient(folder, `http://127.0.0.1:${port}`, undefined, {}, limits, store);
}

/**
 * Each byte equals its position, from 0 to 19, so a byte that is missing, doubled or misplaced
 * shows in the comparison.
 */
const picture = Buffer.from(Array.from({ length: 20 }, (_, index) => index));
const context = { expectedMimeType: 'image/png', expectedSize: picture.length, maximumBytes: 1000 };

interface Storage {
  /** How many bytes each connection carries before it breaks, or falls silent. */
  breaksAfter?: number;
  fallsSilent?: boolean;
  /** Absent where the storage sends files as a whole only. */
  version?: string;
}

/** Sends a byte every 30 ms, and notes from where on. */
function sendSlowly({ breaksAfter = Infinity, fallsSilent, version }: Storage, starts: number[]): Answer {
  return async ({ headers }, response) => {
    // Going on is allowed only if the client names the version it has begun with. Otherwise the
    // file is sent from the start, so that pieces of two versions are never joined.
    const canGoOn = version !== undefined && headers['if-range'] === version;
    // Takes the first number of the range: "bytes=8-" gives 8.
    const start = canGoOn ? Number(/\d+/.exec(headers.range ?? '')?.[0]) : 0;
    starts.push(start);
    // From byte 8 on, the answer is a 206 with a length of 12 and the range "bytes 8-19/20".
    response.writeHead(start > 0 ? 206 : 200, {
      'content-type': 'image/png',
      'content-length': picture.length - start,
      ...(version && { etag: version }),
      ...(start > 0 && { 'content-range': `bytes ${start}-${picture.length - 1}/${picture.length}` }),
    });
    for (const [index, byte] of picture.subarray(start).entries()) {
      // The index counts the bytes of this connection, not of the file. A silent storage returns
      // without ending the response, a broken one cuts the connection.
      if (index === breaksAfter) return fallsSilent || response.destroy();
      response.write(Buffer.of(byte));
      // 20 bytes at 30 ms take about 600 ms, longer than the 400 ms of silence allowed, though no
      // single gap comes near that.
      await pause(30);
    }
    return response.end();
  };
}

// With a break after 8 bytes, 20 bytes need three connections, starting at 0, 8 and 16. With
// silence after 12, the second one starts at 12.
test.each<[scene: string, storage: Storage, starts: number[]]>([
  ['takes longer than the line may be silent', {}, [0]],
  ['breaks off twice', { breaksAfter: 8, version: '"one"' }, [0, 8, 16]],
  ['falls silent on the way', { breaksAfter: 12, fallsSilent: true, version: '"one"' }, [0, 12]],
])('a paid picture that %s arrives, and no byte twice', async (_scene, storage, expected) => {
  const starts: number[] = [];
  const client = await connect(sendSlowly(storage, starts));
  expect(Buffer.from(await client.downloadManagedArtifact('job', 'picture', context))).toEqual(picture);
  expect(starts).toEqual(expected);
});

// The first storage never sends a byte of the picture. The second names no version, so each try
// starts at 0 and breaks at 8 again. Both failures are transient, so the picture can be asked for
// later.
test.each<[scene: string, storage: Storage, message: string]>([
  ['of a silent line', { breaksAfter: 0, fallsSilent: true, version: '"one"' }, '云端请求超时，请稍后重试。'],
  ['that its storage sends only as a whole', { breaksAfter: 8 }, '无法连接云端账本服务'],
])('a picture %s is given up for now', async (_scene, storage, message) => {
  const client = await connect(sendSlowly(storage, []));
  const failure = { transient: true, message: expect.stringContaining(message) as string };
  await expect(client.downloadManagedArtifact('job', 'picture', context)).rejects.toMatchObject(failure);
});

test('a film that outlasts its access token is kept, unless its user has gone', async () => {
  const film = { id: 'film', mimeType: 'image/png', downloadUrl: '/api/generation/video-jobs/job/file' };
  const send = sendSlowly({}, []);
  const client = await connect(async (request, response) => {
    // Only the film is sent slowly; other requests are answered with new tokens for the same user.
    if (request.url?.startsWith('/api/generation')) return send(request, response);
    const session = { userId: 'ann', accountId: 'ann', username: 'Ann' };
    return response.end(JSON.stringify({ token: randomUUID(), refreshToken: randomUUID(), session }));
  });
  const receive = async (change: () => Promise<unknown>): Promise<number> => {
    const pieces = await client.downloadManagedVideoArtifact(film, { ...context, inPieces: true });
    let total = 0;
    for await (const piece of pieces as AsyncIterable<Uint8Array>) {
      // Runs the change once the first piece has arrived, so that it falls into the middle of the
      // transfer.
      if (total === 0) await change();
      total += piece.length;
    }
    return total;
  };
  // Renewing replaces the token but not the user, so the film arrives whole. After signing out
  // there is no user left to receive it, and the reading fails.
  expect(await receive(() => client.refreshSession())).toBe(picture.length);
  await expect(receive(() => client.endSession())).rejects.toThrow('账号已切换或退出');
});

test('an order with a large photo is sent, however long that takes; a silent backend is given up', async () => {
  const photo = join(folder, 'large.png');
  const size = { width: 2400, height: 2400 };
  // Without compression the file holds at least its raw pixels: 2400 × 2400 × 3 is 17,280,000
  // bytes.
  await sharp({ create: { ...size, channels: 3, background: 'teal' } })
    .png({ compressionLevel: 0 })
    .toFile(photo);
  const readSlowly = async (request: IncomingMessage): Promise<number> => {
    let total = 0;
    for await (const piece of request as AsyncIterable<Buffer>) {
      total += piece.length;
      // The pause after each piece slows the sender down too, as it can only send on when the
      // server reads.
      await pause(2);
    }
    return total;
  };
  let isSilent = false;
  const client = await connect(async (request, response) => {
    if (request.method !== 'POST') return response.end('{}');
    // When silent, the handler returns without ending the response. Otherwise it answers once the
    // whole body is read, and the id carries the number of bytes back to the test.
    return isSilent || response.end(JSON.stringify({ id: `job-${await readSlowly(request)}` }));
  });
  const order = {
    expectedUserId: 'ann',
    idempotencyKey: 'order',
    request: { modelId: 'gpt-image-2' } as never,
  };
  const started = performance.now();
  const { id } = await client.createManagedImageJob({ ...order, sourceImagePath: photo });
  // Skips "job-" to get at the count. More than 17 million bytes mean that the photo was sent in
  // full.
  expect(Number(id.slice(4))).toBeGreaterThan(17_000_000);
  // The upload has to outlast the 400 ms limit, or the test would not show that sending does not
  // count as silence.
  expect(performance.now() - started).toBeGreaterThan(400);
  isSilent = true;
  // This order carries no photo, so what the client waits for is the answer and not its own
  // upload.
  await expect(client.createManagedImageJob(order)).rejects.toThrow('无法连接云端账本服务');
});
