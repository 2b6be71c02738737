/*
 * Follows which `origin` the renderer is given when a picture is made from an earlier picture. The
 * fake renderer records every request in `drawn` and returns a picture, which the tests feed into
 * the next order. The position in `drawn` therefore matches the order of the `make` calls, which
 * have to run one after another.
 */
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ImageRequest } from '../../../../server/render/contract.ts';
import { plainRenderers } from '../../../doubles/plainRenderers.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';

let standIn: StandIn;
let drawn: ImageRequest[] = [];
beforeAll(async () => {
  const renderImage = (request: ImageRequest): Promise<Buffer> => {
    // `push` returns the new length, so the first picture has a red of 20, the second of 40, and
    // no two within a test have the same bytes.
    const background = { r: drawn.push(request) * 20, g: 0, b: 0 }; // each is another one
    return sharp({ create: { width: 8, height: 8, channels: 3, background } })
      .png()
      .toBuffer();
  };
  standIn = await startStandIn({ renderers: { ...plainRenderers, renderImage } });
});
afterAll(() => standIn.stop());

/** Orders a picture of another one, and answers it. */
async function createMaker(name: string) {
  const { send } = await standIn.signUp(name);
  return async (prompt: string, source?: Buffer, purpose?: string): Promise<Buffer> => {
    const form = new FormData();
    const capability = source ? 'image_to_image_single' : 'text_to_image_single';
    const size = { aspectRatio: '1:1', quality: 'standard', outputFormat: 'png', outputCount: 1 };
    form.set('request', JSON.stringify({ modelId: 'gpt-image-2', capability, prompt, purpose, ...size }));
    if (source) form.set('source', new File([new Uint8Array(source)], 'a.png', { type: 'image/png' }));
    // `drawn` grows with every picture, so each order gets a fresh key. Emptying it makes the keys
    // start over, which is harmless because each test signs up other users.
    const key = { 'idempotency-key': `picture-${drawn.length}` };
    const { body } = await send('POST', '/api/generation/image-jobs', form, key);
    return (await send('GET', `/api/generation/image-jobs/${body.id}/artifacts/${body.artifacts[0].id}`)).bytes;
  };
}

const photo = await sharp({ create: { width: 30, height: 40, channels: 3, background: 'teal' } })
  .png()
  .toBuffer();

test('a picture of a picture leads back to the first photo, for its owner', async () => {
  drawn = [];
  const make = await createMaker('seller');
  const wide = await make('扩图', photo, 'ratio_outpaint');
  const onWood = await make('木桌，换成红色', wide);
  await make('花园', onWood);
  await (
    await createMaker('stranger')
  )('花园', onWood);
  // The first picture comes straight from the photo and has no origin. Later ones carry that first
  // photo and the prompts so far, oldest first. The stranger sends the very same bytes as the
  // owner and gets undefined.
  expect(drawn.map(({ origin }) => origin)).toEqual([
    undefined,
    { photo, prompts: ['扩图'] },
    { photo, prompts: ['扩图', '木桌，换成红色'] },
    undefined,
  ]);
});

test('an edited picture is a beginning of its own, and one without a photo is drawn again', async () => {
  drawn = [];
  const make = await createMaker('artist');
  const vase = await make('花瓶');
  const edited = await make('去掉标签', vase, 'canvas_ai_edit');
  await make('木桌', vase);
  await make('木桌', edited);
  // The vase had no photo, so its successor gets the vase's seed and prompt instead. The edit gets
  // no origin, and neither does the picture made from it: the chain doesn't reach back past the
  // edit.
  expect(drawn.map(({ origin }) => origin)).toEqual([
    undefined,
    undefined,
    { seed: drawn[0]!.seed, prompts: ['花瓶'] },
    undefined,
  ]);
});
