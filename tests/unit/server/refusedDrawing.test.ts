import { afterAll, beforeAll, expect, test } from 'vitest';
import { Refusal } from '../../../server/render/Refusal.ts';
import { plainRenderers } from '../../doubles/plainRenderers.ts';
import { type StandIn, startStandIn } from '../../doubles/startStandIn.ts';

let standIn: StandIn;
const reason = '无法把商品从背景中分离出来。';
beforeAll(async () => {
  const renderImage = () => Promise.reject(new Refusal(reason));
  standIn = await startStandIn({ renderers: { ...plainRenderers, renderImage } });
});
afterAll(() => standIn.stop());

test('what the models refuse to draw costs nothing and tells why', async () => {
  const { send } = await standIn.signUp('seller');
  const form = new FormData();
  const size = { aspectRatio: '1:1', sizePresetId: '1k', outputFormat: 'jpeg', outputCount: 2 };
  const order = { modelId: 'doubao-seedream-4', capability: 'text_to_image_batch', prompt: '香水', ...size };
  form.set('request', JSON.stringify(order));
  const { body } = await send('POST', '/api/generation/image-jobs', form, { 'idempotency-key': 'refused' });
  expect(body).toMatchObject({ status: 'failed', errorMessage: reason, chargedPoints: 0, artifacts: [] });
});
