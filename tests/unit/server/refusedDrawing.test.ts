/*
 * Checks what a user gets when the renderers reject with a `Refusal`: its reason as the message,
 * and no charge. Both the drawing and the prompt renderer are replaced by ones that always refuse,
 * and each test uses a user of its own, so the wallets don't mix.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Refusal } from '../../../server/render/Refusal.ts';
import { plainRenderers } from '../../doubles/plainRenderers.ts';
import { type StandIn, startStandIn } from '../../doubles/startStandIn.ts';

let standIn: StandIn;
const reason = '无法把商品从背景中分离出来。';
beforeAll(async () => {
  const renderImage = () => Promise.reject(new Refusal(reason));
  const writePrompt = () => Promise.reject(new Refusal(reason));
  standIn = await startStandIn({ renderers: { ...plainRenderers, renderImage, writePrompt } });
});
afterAll(() => standIn.stop());

test('what the models refuse to draw costs nothing and tells why', async () => {
  const { send } = await standIn.signUp('seller');
  const form = new FormData();
  const size = { aspectRatio: '1:1', sizePresetId: '1k', outputFormat: 'jpeg', outputCount: 2 };
  const order = { modelId: 'doubao-seedream-4', capability: 'text_to_image_batch', prompt: '香水', ...size };
  form.set('request', JSON.stringify(order));
  const { body } = await send('POST', '/api/generation/image-jobs', form, { 'idempotency-key': 'refused' });
  // For pictures the refusal isn't an HTTP error: the job comes back as failed, with the reason in
  // `errorMessage`.
  expect(body).toMatchObject({ status: 'failed', errorMessage: reason, chargedPoints: 0, artifacts: [] });
});

test('a question that nobody can answer costs nothing, tells why, and is over', async () => {
  const { send } = await standIn.signUp('asker');
  const form = new FormData();
  form.set(
    'request',
    JSON.stringify({ mediaType: 'text', productName: '', style: '', scene: '', extraRequirements: '1+1等于几' }),
  );
  const { status, body } = await send('POST', '/api/prompt/generate', form, { 'idempotency-key': 'sum' });
  // For a prompt there is no job to carry the reason, so the request itself fails with 400.
  expect([status, body]).toMatchObject([400, { message: reason }]);
  // Nothing used and nothing still reserved: points set aside for the question would otherwise
  // stay locked after it failed.
  expect((await send('GET', '/api/wallet')).body).toMatchObject({
    wallet: { reservedPoints: 0, totalUsedPoints: 0 },
  });
});
