/*
 * Checks that canceling a running job frees its place for a waiting one and gives back the points
 * it had reserved. A renderer that never finishes keeps two jobs running for as long as the test
 * needs them.
 */
import { expect, test } from 'vitest';
import { plainRenderers } from '../../../doubles/plainRenderers.ts';
import { startStandIn } from '../../../doubles/startStandIn.ts';

test('canceled pictures leave their place at once, for nothing', async () => {
  // A prompt with 香水 gets a promise that never settles, so such a job can't end by itself; other
  // prompts are drawn as usual.
  const renderImage: typeof plainRenderers.renderImage = (request) =>
    request.prompt.includes('香水') ? new Promise(() => {}) : plainRenderers.renderImage(request);
  const standIn = await startStandIn({ pace: 0.001, renderers: { ...plainRenderers, renderImage } });
  const { send } = await standIn.signUp('seller');
  const path = '/api/generation/image-jobs';
  const order = async (prompt: string, key: string): Promise<string> => {
    const size = { aspectRatio: '1:1', sizePresetId: '1k', outputFormat: 'jpeg', outputCount: 1 };
    const form = new FormData();
    form.set(
      'request',
      JSON.stringify({ modelId: 'doubao-seedream-4', capability: 'text_to_image_batch', prompt, ...size }),
    );
    return (await send('POST', path, form, { 'idempotency-key': key })).body.id;
  };
  const read = async (id: string) => (await send('GET', `${path}/${id}`)).body;

  const endless = [await order('香水', '1'), await order('香水', '2')];
  // Waits until both endless jobs are running, so that the cancellation hits pictures being drawn
  // and not ones still in the queue.
  for (const id of endless) await expect.poll(() => read(id)).toMatchObject({ status: 'running' });
  const next = await order('杯子', '3');
  for (const id of endless) await send('POST', `${path}/${id}/cancel`);
  await expect.poll(() => read(next)).toMatchObject({ status: 'completed' });

  const { chargedPoints } = await read(next);
  const { wallet } = (await send('GET', '/api/wallet')).body;
  // The wallet is down by the price of the third job alone, and nothing stays reserved for the two
  // canceled ones.
  expect(wallet).toMatchObject({ availablePoints: 2000 - chargedPoints, reservedPoints: 0 });
  await standIn.stop();
});
