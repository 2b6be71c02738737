import { describe, expect, test, vi } from 'vitest';
import { contentAwareFill } from '../../../../renderer/personal-canvas/engine/smart-fill/contentAwareFill.ts';
import {
  gaussianBlurRaster,
  maskedBlur,
  maskedSharpen,
} from '../../../../renderer/personal-canvas/engine/pixels/maskedFilters.ts';
import { createRaster } from '../../../../renderer/personal-canvas/engine/pixels/RasterImage.ts';
import { prepareFillState } from '../../../../renderer/personal-canvas/engine/smart-fill/SmartFillState.ts';
import {
  collectPatchCandidates,
  patchCost,
  textureFillStep,
} from '../../../../renderer/personal-canvas/engine/smart-fill/textureFill.ts';
import { createPixelWorkerHandler } from '../../../../renderer/personal-canvas/worker/createPixelWorkerHandler.ts';
import type { PixelWorkerReply } from '../../../../renderer/personal-canvas/worker/PixelWorkerMessage.ts';
import { createPicture, createRandom } from './createPicture.ts';

const paint = (width: number, height: number, from: number, to: number, value = 255) =>
  new Uint8Array(width * height).map((_, pixel) => {
    const [x, y] = [pixel % width, Math.floor(pixel / width)];
    return x >= from && x < to && y >= from && y < to ? value : 0;
  });

const plain = { ...createRaster(60, 50), data: new Uint8ClampedArray(60 * 50 * 4).fill(90) };

describe.each(['smooth', 'texture'] as const)('a %s fill', (mode) => {
  const mask = paint(60, 50, 20, 34);

  test('closes a hole in one colour with that colour', async () => {
    const holed = { ...plain, data: plain.data.map((value, offset) => (mask[offset >> 2] ? 255 : value)) };
    expect(await contentAwareFill(holed, mask, mode)).toEqual(plain);
  });

  test('keeps half of what is painted softly, and all that is not painted', async () => {
    const soft = paint(60, 50, 25, 26, 128);
    const spotted = { ...plain, data: plain.data.map((value, offset) => (soft[offset >> 2] ? 190 : value)) };
    const filled = await contentAwareFill(spotted, soft, mode);
    const spot = (25 * 60 + 25) * 4;
    expect(filled.data[spot]).toBe(140);
    expect(filled.data.filter((value) => value !== 90)).toHaveLength(4);
  });

  test('stops when it is told to', async () => {
    await expect(contentAwareFill(plain, mask, mode, { isCancelled: () => true })).rejects.toMatchObject({
      name: 'PersonalCanvasOperationCancelledError',
    });
  });
});

test('a fill takes up to a quarter of the picture', async () => {
  const picture = createRaster(100, 100);
  const mask = paint(100, 100, 0, 50);
  await expect(contentAwareFill(picture, mask, 'smooth')).resolves.toEqual(picture);
  mask[9999] = 1;
  await expect(contentAwareFill(picture, mask, 'smooth')).rejects.toMatchObject({
    name: 'ContentAwareFillLimitError',
    message: 'Selection contains 2501 pixels; the current smart-fill limit is 2500.',
  });
});

test('breaking off hopeless candidates never changes the choice', () => {
  const picture = createPicture(80, 60, createRandom(4));
  const mask = paint(80, 60, 20, 35);
  const state = prepareFillState(picture, mask)!;
  const candidates = collectPatchCandidates(state, 3);
  while (textureFillStep(state, candidates, 3, 24));
  const chosen = state.result.data.slice();

  const slow = prepareFillState(picture, mask)!;
  while (slow.queueHead < slow.queueTail) {
    const pixel = slow.queue[slow.queueHead]!;
    const [x, y] = [pixel % 80, Math.floor(pixel / 80)];
    let random = Math.imul(x + 1, 73856093) ^ Math.imul(y + 1, 19349663);
    const costs = Array.from({ length: 24 }, () => {
      random = (Math.imul(random, 1664525) + 1013904223) | 0;
      const candidate = candidates[(random >>> 0) % candidates.length]!;
      return { candidate, cost: patchCost(slow, x, y, candidate, 3) };
    });
    const best = costs.reduce((lowest, next) => (next.cost < lowest.cost ? next : lowest));
    textureFillStep(slow, Int32Array.of(best.candidate), 3, 1);
  }
  expect(slow.result.data).toEqual(chosen);
});

describe('local filters', () => {
  const picture = createPicture(50, 40, createRandom(8));
  const mask = paint(50, 40, 15, 25);

  test('change the masked pixels only, as the blurred picture has it', () => {
    const blurred = gaussianBlurRaster(picture, 3);
    const expected = picture.data.map((value, offset) => (mask[offset >> 2] ? blurred.data[offset]! : value));
    expect(maskedBlur(picture, mask, 3, 1).data).toEqual(expected);
    expect(maskedSharpen(picture, new Uint8Array(mask.length), 3, 1)).toEqual(picture);
    expect(gaussianBlurRaster(plain, 5)).toEqual(plain);
  });
});

describe('the pixel worker', () => {
  const image = () => ({ width: 60, height: 50, data: plain.data.slice().buffer });
  const listen = () => {
    const reply = vi.fn<(message: PixelWorkerReply) => void>();
    return { handle: createPixelWorkerHandler(reply), replies: () => reply.mock.calls.map(([message]) => message) };
  };

  test('hands back the picture, with progress on the way', async () => {
    const { handle, replies } = listen();
    await handle({ id: 'fill', type: 'smart-fill', image: image(), mask: paint(60, 50, 20, 30).buffer });
    expect(replies()[0]).toEqual({ id: 'fill', type: 'progress', progress: 0 });
    expect(replies().at(-1)).toMatchObject({ id: 'fill', type: 'result', image: { width: 60, height: 50 } });
  });

  test.each(['smooth', 'texture'] as const)('stops a short %s fill that is cancelled on its way', async (mode) => {
    const { handle, replies } = listen();
    const fill = handle({ id: 'fill', type: 'smart-fill', image: image(), mask: paint(60, 50, 20, 40).buffer, mode });
    await handle({ id: 'other', type: 'cancel', targetId: 'fill' });
    await fill;
    expect(replies().at(-1)).toEqual({ id: 'fill', type: 'cancelled' });
  });

  test('says what went wrong, and nothing to a cancel', async () => {
    const { handle, replies } = listen();
    await handle({ id: 'other', type: 'cancel', targetId: 'fill' });
    const mask = paint(60, 50, 20, 30).buffer;
    await handle({ id: 'fill', type: 'smart-fill', image: image(), mask });
    await handle({ id: 'blur', type: 'blur', image: { ...image(), width: 61 }, mask, radius: 1, strength: 1 });
    const final = replies().filter(({ type }) => type !== 'progress');
    expect(final).toEqual([
      { id: 'fill', type: 'cancelled' },
      {
        id: 'blur',
        type: 'error',
        name: 'RangeError',
        message: 'Worker raster payload has an invalid byte length.',
      },
    ]);
  });
});
