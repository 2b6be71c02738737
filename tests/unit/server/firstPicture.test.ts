import { createHash } from 'node:crypto';
import { get } from 'node:http';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { addEmptyScans } from '../../doubles/addEmptyScans.ts';
import { request, type StandIn, startStandIn } from '../../doubles/startStandIn.ts';

let standIn: StandIn;
beforeAll(async () => void (standIn = await startStandIn()));
afterAll(() => standIn.stop());

/**
 * At 30 × 40 the photo is 3:4, so the 4:5 result checked below can't come from passing it through
 * unchanged.
 */
const photo = await sharp({ create: { width: 30, height: 40, channels: 3, background: 'teal' } })
  .jpeg()
  .toBuffer();

test('a newcomer signs up, uploads a photo and downloads the pictures made of it', async () => {
  // The name comes back trimmed, in lower case and with its double space made single: ' 小满  Studio
  // ' becomes '小满 studio'.
  const { send, id: userId } = await standIn.signUp(' 小满  Studio ');
  expect((await send('GET', '/api/me')).body.session).toMatchObject({ userId, username: '小满 studio' });

  const { body: receipt } = await send('POST', '/api/generation/input-assets/uploads', {
    role: 'source',
    originalName: 'a.jpg',
    mimeType: 'image/jpeg',
    sizeBytes: photo.length,
    sha256: createHash('sha256').update(photo).digest('hex'),
  });
  // Sends the bytes to the address from the receipt, with the headers that came along with it.
  const upload = (bytes: Buffer): Promise<Response> =>
    fetch(receipt.uploadUrl, { method: 'PUT', headers: receipt.headers, body: new Uint8Array(bytes) });
  // One byte short, the body fits neither the size nor the hash that were announced. The next line
  // shows that a refused attempt doesn't spend the receipt: the same address still takes the right
  // bytes.
  expect((await upload(photo.subarray(1))).status).toBe(400);
  expect((await upload(photo)).status).toBe(200);
  const completion = `/api/generation/input-assets/${receipt.assetId}/complete`;
  // Completing needs the upload token from the receipt, and gives the asset whose id the order
  // refers to.
  const { body: asset } = await send('POST', completion, { uploadToken: receipt.uploadToken });

  const order = {
    request: {
      modelId: 'gpt-image-2',
      capability: 'image_to_image_batch',
      quality: 'standard',
      aspectRatio: '4:5',
      exportFormat: 'jpg',
      outputCount: 2,
      presetPrompts: [
        { presetId: 'scene', prompt: '木桌' },
        { presetId: 'white', prompt: '白底' },
      ],
    },
    inputAssetIds: [asset.id],
  };
  const { body: job } = await send('POST', '/api/generation/image-jobs', order, { 'idempotency-key': 'first' });
  expect(job).toMatchObject({ status: 'completed', chargedPoints: 32 });
  // Takes the second to fourth value of each artifact by position, so the order of fields in the
  // answer matters here. Two presets with an `outputCount` of 2 make four pictures, numbered from
  // 0 within each preset.
  expect(job.artifacts.map((one: object) => Object.values(one).slice(1, 4))).toEqual([
    ['scene', 0, 'image/jpeg'],
    ['scene', 1, 'image/jpeg'],
    ['white', 0, 'image/jpeg'],
    ['white', 1, 'image/jpeg'],
  ]);

  const [artifact] = job.artifacts;
  const picture = await send('GET', `/api/generation/image-jobs/${job.id}/artifacts/${artifact.id}`);
  expect(picture.headers.get('content-type')).toBe('image/jpeg');
  expect(picture.bytes).toHaveLength(artifact.sizeBytes);
  const { width, height } = await sharp(picture.bytes).metadata();
  // Compares the 4:5 ratio in whole numbers, so no rounding can hide a picture that is a pixel
  // off.
  expect(width * 5).toBe(height * 4);

  const stranger = await standIn.signUp('stranger');
  // Another user gets 404, the same as for a job that doesn't exist.
  expect((await stranger.send('GET', `/api/generation/image-jobs/${job.id}`)).status).toBe(404);
});

test('a photo with thousands of empty scans is neither drawn from nor paid for', async () => {
  const { send } = await standIn.signUp('patient');
  const bytes = addEmptyScans(photo, 5000);
  const details = { role: 'source', originalName: 'a.jpg', mimeType: 'image/jpeg', sizeBytes: bytes.length };
  // Hashed after the scans were added, so the upload itself is consistent and only the content of
  // the photo can be the reason to refuse it.
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  const { body: receipt } = await send('POST', '/api/generation/input-assets/uploads', { ...details, sha256 });
  await fetch(receipt.uploadUrl, { method: 'PUT', body: new Uint8Array(bytes) });
  const { assetId, uploadToken } = receipt;
  await send('POST', `/api/generation/input-assets/${assetId}/complete`, { uploadToken });
  const order = {
    modelId: 'gpt-image-2',
    capability: 'image_to_image_batch',
    quality: 'standard',
    aspectRatio: '1:1',
    exportFormat: 'jpg',
    outputCount: 1,
    presetPrompts: [{ presetId: 'scene', prompt: '木桌' }],
  };
  const images = '/api/generation/image-jobs';
  // The photo reaches the server in two ways, with different outcomes. As an uploaded asset it
  // yields a job that has failed and charged 0 points; inside the form, further down, the request
  // itself is refused with 415.
  const sent = await send('POST', images, { request: order, inputAssetIds: [assetId] }, { 'idempotency-key': 'sent' });
  expect(sent.body).toMatchObject({ status: 'failed', chargedPoints: 0 });

  const form = new FormData();
  form.set('request', JSON.stringify(order));
  form.set('source', new File([new Uint8Array(bytes)], 'a.jpg', { type: 'image/jpeg' }));
  expect((await send('POST', images, form, { 'idempotency-key': 'brought' })).status).toBe(415);
});

test.each([
  ['a page of the web', { origin: 'http://shop.example' }, 403],
  ['a foreign name for this computer', { host: 'shop.example' }, 403],
  ['nobody', {}, 401],
])('%s is turned away', async (_who, headers, status) => {
  expect(await ask(headers)).toBe(status);
});

/** `fetch` doesn't let a host be set. */
function ask(headers: Record<string, string>): Promise<number | undefined> {
  return new Promise((resolve, reject) => {
    // `resume()` discards the body, which would otherwise stay unread and hold the connection. It
    // returns the message itself, so the status can be read from the same expression.
    get(`${standIn.url}/api/me`, { headers }, (answer) => resolve(answer.resume().statusCode)).on('error', reject);
  });
}

test('an uploaded page stays a file', async () => {
  const { send } = await standIn.signUp('trickster');
  // Plain ASCII, so `page.length` is also the number of bytes to announce.
  const page = '<script>fetch("/api/me")</script>';
  const { body: receipt } = await send('POST', '/api/library/assets/uploads', {
    role: 'page',
    originalName: 'a.html',
    mimeType: 'text/html',
    sizeBytes: page.length,
    sha256: createHash('sha256').update(page).digest('hex'),
  });
  await fetch(receipt.uploadUrl, { method: 'PUT', body: page });
  await send('POST', `/api/library/assets/${receipt.assetId}/complete`, { uploadToken: receipt.uploadToken });
  const { url } = (await send('GET', `/api/library/assets/${receipt.assetId}/download`)).body;
  const { headers } = await fetch(url);
  // `nosniff` keeps a browser from guessing another type, and `sandbox` keeps scripts in the page
  // from running if it is opened.
  expect([headers.get('x-content-type-options'), headers.get('content-security-policy')]).toEqual([
    'nosniff',
    'sandbox',
  ]);
});

// The first payload is 200,000 brackets, one inside the other; the second is a flat list of
// 5,000,001 empty records in about 15 MB. One strains depth, the other count.
test.each([
  ['nested without end', `${'['.repeat(100_000)}${']'.repeat(100_000)}`],
  ['of millions of records', `[${'{},'.repeat(5_000_000)}{}]`],
])('a record %s is refused', async (_, payload) => {
  const item = { kind: 'history_job', title: '', mediaType: 'image', sourceEntityId: 'a', expectedRevision: 0 };
  // The payload is spliced in as text, without building the nested value first. `replace` changes
  // just the first `}`, which is the closing one because nothing in the item contains another.
  const body = new Blob([JSON.stringify({ ...item, assetIds: [] }).replace('}', `,"payload":${payload}}`)]);
  // The payload's length makes the names differ, as both cases sign up on the same server.
  const { token } = await standIn.signUp(`digger-${payload.length}`);
  const headers = { authorization: `Bearer ${token}` };
  const answer = await fetch(`${standIn.url}/api/library/items/a`, { method: 'PUT', headers, body });
  expect(answer.status).toBe(400);
});

test('health tells whose server it is', async () => {
  expect((await request(standIn.url, 'GET', '/health')).body).toEqual({ ok: true, service: 'tovira-standin' });
});
