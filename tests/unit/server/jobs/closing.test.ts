/*
 * Orders six jobs that are all held back and then stops the server while they are unfinished.
 */
import { expect, test } from 'vitest';
import { startStandIn } from '../../../doubles/startStandIn.ts';

test('the backend ends with more pictures waiting than it draws at a time', async () => {
  const standIn = await startStandIn();
  const { send } = await standIn.signUp('seller');
  const size = { aspectRatio: '1:1', sizePresetId: '1k', outputFormat: 'jpeg', outputCount: 1 };
  const order = { modelId: 'doubao-seedream-4', capability: 'text_to_image_batch', prompt: '香水', ...size };
  for (let count = 0; count < 6; count += 1) {
    // The hold applies to the next job, so it is set again before every order.
    standIn.control.job({ next: { hold: true } });
    const form = new FormData();
    form.set('request', JSON.stringify(order));
    const { status } = await send('POST', '/api/generation/image-jobs', form, { 'idempotency-key': `series-${count}` });
    expect(status).toBe(200);
  }
  // There is no `expect` for this: if stopping waited for the held jobs, the test would run into
  // its time limit.
  await standIn.stop();
});
