import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type StandIn, type StandInAnswer, type StandInUser, startStandIn } from '../../doubles/startStandIn.ts';

let standIn: StandIn;
beforeAll(async () => void (standIn = await startStandIn()));
afterAll(() => standIn.stop());

const photo = await sharp({ create: { width: 36, height: 64, channels: 3, background: 'teal' } })
  .png()
  .toBuffer();

/**
 * The request travels as JSON in one field and the photo, if wanted, in a second one. The second
 * argument is the name of that field, not of the file, which is a.png each time.
 */
function createForm(request: object, fileName?: string): FormData {
  const form = new FormData();
  form.set('request', JSON.stringify(request));
  if (fileName) form.set(fileName, new Blob([new Uint8Array(photo)], { type: 'image/png' }), 'a.png');
  return form;
}

const cloudImage = {
  modelId: 'gpt-image-2',
  capability: 'image_to_image_single',
  quality: 'high',
  aspectRatio: '1:1',
  exportFormat: 'png',
  outputCount: 1,
  presetPrompts: [{ presetId: 'scene', prompt: '木桌' }],
};
const managedImages = {
  modelId: 'doubao-seedream-5-lite',
  capability: 'text_to_image_batch',
  prompt: '一瓶香水',
  aspectRatio: '1:1',
  sizePresetId: '2k',
  outputFormat: 'jpeg',
  outputCount: 3,
};
const video = { prompt: '', durationSeconds: 5, resolution: '720p', watermark: false, enableAudio: true };
const videoBySecond = { ...video, providerId: 'aliyun', modelId: 'happyhorse-1.1-i2v', aspectRatio: '跟随首帧' };
const videoByToken = { ...videoBySecond, providerId: 'volcano', modelId: 'doubao-seedance-2-5-260628' };
const wishes = { productName: '保温杯', style: '', scene: '', extraRequirements: '' };
const targets = [{ nodeId: 'n1' }, { nodeId: 'n2' }];

/**
 * The last column is the price in points. The series costs 12 for three pictures, 4 each, which
 * the test of partial series relies on too. One form serves all attempts, so every repetition
 * sends the same content.
 */
const purchases = [
  ['a picture', '/api/generation/image-jobs', createForm(cloudImage, 'source'), 16],
  ['a series of a managed model', '/api/generation/image-jobs', createForm(managedImages), 12],
  ['a video billed by the second', '/api/generation/video-jobs', createForm(videoBySecond, 'source'), 40],
  ['a video billed by tokens', '/api/generation/video-jobs', createForm(videoByToken, 'source'), 54],
  ['a prompt', '/api/prompt/generate', createForm({ ...wishes, mediaType: 'image' }, 'productImage'), 4],
  ['a batch of prompts', '/api/prompt/generate-batch', createForm({ ...wishes, targets }), 4],
] as const;

/**
 * Null stands for a request that got no answer at all, as opposed to one with an error status.
 */
type Attempt = () => Promise<StandInAnswer | null>;

/** Each ends with the answer that the user gets. */
const troubles: Record<string, (path: string, attempt: Attempt) => Promise<StandInAnswer | null>> = {
  'sent twice': async (_path, attempt) => {
    const first = await attempt();
    const second = await attempt();
    // The second answer must match the first byte for byte, so it is the stored result and not a
    // new one.
    expect(second?.bytes).toEqual(first?.bytes);
    return second;
  },
  'sent twice at once': async (_path, attempt) => {
    const answers = await Promise.all([attempt(), attempt()]);
    // Only one of the two has to succeed, as the server may turn the other away while the first is
    // under way. The wallet check afterwards proves that they cost one price together.
    return answers.find((answer) => answer?.status === 200) ?? null;
  },
  'the answer is lost': async (path, attempt) => {
    // The server does the work and then cuts the connection, so the charge exists before the user
    // knows of it. The repetition has to deliver that same purchase.
    standIn.control.rule({ match: { path }, action: { drop: 'after' } });
    expect(await attempt()).toBeNull();
    return attempt();
  },
  'the server is busy': async (path, attempt) => {
    // Two attempts meet a 503 and the third goes through.
    standIn.control.rule({ match: { path }, times: 2, action: { status: 503 } });
    expect(await attempt()).toMatchObject({ status: 503 });
    await attempt();
    return attempt();
  },
};

const getWallet = async ({ send }: StandInUser) => (await send('GET', '/api/wallet')).body.wallet;

test.each(purchases)('%s is paid once, whatever is repeated or lost', async (name, path, form, price) => {
  const user = await standIn.signUp(name);
  const outcomes: unknown[] = [];
  for (const [trouble, go] of Object.entries(troubles)) {
    // Each trouble has its own key, such as sent-twice, so it is a new purchase while its
    // repetitions are not.
    const headers = { 'idempotency-key': trouble.replaceAll(' ', '-') };
    const answer = await go(path, () => user.send('POST', path, form, headers).catch(() => null));
    const { totalUsedPoints, reservedPoints } = await getWallet(user);
    outcomes.push([trouble, answer?.status, totalUsedPoints, reservedPoints]);
  }
  // The total grows by one price per trouble: the picture at 16 gives 16, 32, 48 and 64. The
  // reserved points are back at 0 each time, so no repetition leaves credits blocked.
  expect(outcomes).toEqual(Object.keys(troubles).map((trouble, index) => [trouble, 200, price * (index + 1), 0]));
});

test('an order keeps its key and its credits come once', async () => {
  const user = await standIn.signUp('payer');
  const order = async (): Promise<StandInAnswer> =>
    user.send(
      'POST',
      '/api/payments/orders',
      { channel: 'wechat', planId: 'monthly-light' },
      { 'idempotency-key': 'k' },
    );
  // The order is created, but its answer is lost. The same key then has to lead to that order, and
  // the list below holds just one.
  standIn.control.rule({ match: { path: '/api/payments/orders' }, action: { drop: 'after' } });
  await expect(order()).rejects.toThrow();
  const { id } = (await order()).body.order;
  for (const action of ['refresh', 'checkout']) await user.send('POST', `/api/payments/orders/${id}/${action}`, {});
  standIn.control.order({ id, status: 'paid' });
  const { items } = (await user.send('GET', '/api/payments/orders?limit=50')).body;
  expect(items).toMatchObject([{ id, status: 'paid', points: 360 }]);
  // The plan's 360 points join the 2000 that the new account already had. Had they been credited
  // again, all three figures would be higher.
  expect(await getWallet(user)).toMatchObject({ balancePoints: 2360, monthlyPoints: 360, totalRechargedPoints: 360 });
});

test('without credits nothing is created, and the same key works after a top-up', async () => {
  const user = await standIn.signUp('poor');
  standIn.control.credits({ user: 'poor', permanent: 3 });
  const buy = () =>
    user.send('POST', '/api/generation/image-jobs', createForm(managedImages), { 'idempotency-key': 'k' });
  // The refusal must not be stored under the key, or the purchase below would get the old 402 back
  // despite the new credits.
  expect(await buy()).toMatchObject({ status: 402 });
  standIn.control.credits({ user: 'poor', permanent: 12 });
  expect((await buy()).body).toMatchObject({ status: 'completed', chargedPoints: 12 });
});

test('half a series costs half; a stopped one what it had made', async () => {
  const user = await standIn.signUp('series');
  const path = '/api/generation/image-jobs';
  const buy = async (key: string) =>
    (await user.send('POST', path, createForm(managedImages), { 'idempotency-key': key })).body;
  // One of three pictures is made, so 4 of the 12 points are charged and the rest is freed.
  standIn.control.job({ next: { make: 1 } });
  const partial = await buy('partial');
  expect(partial).toMatchObject({ status: 'partial', chargedPoints: 4, artifacts: [{ outputIndex: 0 }] });
  expect(partial.errorMessage).toContain('不会扣费');

  standIn.control.job({ next: { hold: true } });
  const { id, status } = await buy('stopped');
  expect(status).toBe('running');
  // While the job is held its full price is reserved but not yet used; the 4 used points come from
  // the partial series.
  expect(await getWallet(user)).toMatchObject({ reservedPoints: 12, totalUsedPoints: 4 });
  const stopped = { status: 'canceled', chargedPoints: 0 };
  expect((await user.send('POST', `${path}/${id}/cancel`)).body).toMatchObject(stopped);
  // The release comes after the stop and must not revive the job: a second cancel gives the same
  // answer, and no charge follows.
  standIn.control.release();
  expect((await user.send('POST', `${path}/${id}/cancel`)).body).toMatchObject(stopped);
  expect(await getWallet(user)).toMatchObject({ reservedPoints: 0, totalUsedPoints: 4 });
});
