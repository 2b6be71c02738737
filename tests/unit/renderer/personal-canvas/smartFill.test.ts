/*
 * Checks the filling and healing of masked areas, the local blur and sharpen, and the worker
 * handler that runs such jobs from messages. Pictures have four bytes per pixel and masks one, so
 * offset >> 2 leads from a picture byte to its mask byte. The fills work on flat colour, where the
 * right answer is known exactly, while the healing tests add noise to a smooth picture, damage it
 * under a mask and measure the result against the smooth one. The worker tests collect the replies
 * and look at their order, above all at how a job ends after a cancel.
 */
import { describe, expect, test, vi } from 'vitest';
import { contentAwareFill } from '../../../../renderer/personal-canvas/engine/smart-fill/contentAwareFill.ts';
import {
  gaussianBlurRaster,
  maskedBlur,
  maskedSharpen,
} from '../../../../renderer/personal-canvas/engine/pixels/maskedFilters.ts';
import { createRaster } from '../../../../renderer/personal-canvas/engine/pixels/RasterImage.ts';
import { createStrokeMask } from '../../../../renderer/personal-canvas/engine/brushes/strokeMask.ts';
import { smartFill } from '../../../../renderer/personal-canvas/engine/smart-fill/smartFill.ts';
import { PatchComparison } from '../../../../renderer/personal-canvas/engine/smart-fill/PatchComparison.ts';
import { prepareFillState } from '../../../../renderer/personal-canvas/engine/smart-fill/SmartFillState.ts';
import {
  collectPatchCandidates,
  patchCost,
  textureFillStep,
} from '../../../../renderer/personal-canvas/engine/smart-fill/textureFill.ts';
import { createPixelWorkerHandler } from '../../../../renderer/personal-canvas/worker/createPixelWorkerHandler.ts';
import type { PixelWorkerReply } from '../../../../renderer/personal-canvas/worker/PixelWorkerMessage.ts';
import { createPicture, createRandom } from './createPicture.ts';

/**
 * Makes a mask with one square, using the same bounds for columns and rows and leaving out the
 * upper one: 20 to 34 marks 14 * 14 = 196 pixels.
 */
const paint = (width: number, height: number, from: number, to: number, value = 255) =>
  new Uint8Array(width * height).map((_, pixel) => {
    const [x, y] = [pixel % width, Math.floor(pixel / width)];
    return x >= from && x < to && y >= from && y < to ? value : 0;
  });

/**
 * The alpha is 90 like the colours, so the tests can compare the whole data array with one number.
 * It is shared by several tests and must be copied before it is changed.
 */
const plain = { ...createRaster(60, 50), data: new Uint8ClampedArray(60 * 50 * 4).fill(90) };

describe.each(['smooth', 'texture'] as const)('a %s fill', (mode) => {
  const mask = paint(60, 50, 20, 34);

  test('closes a hole in one colour with that colour', async () => {
    const holed = { ...plain, data: plain.data.map((value, offset) => (mask[offset >> 2] ? 255 : value)) };
    expect(await contentAwareFill(holed, mask, mode)).toEqual(plain);
  });

  test('keeps half of what is painted softly, and all that is not painted', async () => {
    // Marks the single pixel (25, 25) with 128, about half of full coverage.
    const soft = paint(60, 50, 25, 26, 128);
    const spotted = { ...plain, data: plain.data.map((value, offset) => (soft[offset >> 2] ? 190 : value)) };
    const filled = await contentAwareFill(spotted, soft, mode);
    const spot = (25 * 60 + 25) * 4;
    // The fill finds 90 where 190 stood, and the mask weighs the two: (90 * 128 + 190 * 127) / 255
    // is 139.8, rounded to 140.
    expect(filled.data[spot]).toBe(140);
    // Just the four bytes of the one painted pixel may differ from 90.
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
  // Marks 50 * 50 = 2500 of 10000 pixels, exactly the quarter that is still accepted.
  const mask = paint(100, 100, 0, 50);
  await expect(contentAwareFill(picture, mask, 'smooth')).resolves.toEqual(picture);
  // Adds one pixel outside the square. Its weak value of 1 counts in full towards the limit, which
  // makes 2501.
  mask[9999] = 1;
  await expect(contentAwareFill(picture, mask, 'smooth')).rejects.toMatchObject({
    name: 'ContentAwareFillLimitError',
    message: 'Selection contains 2501 pixels; the current smart-fill limit is 2500.',
  });
});

// Fills the same hole twice. The first pass lets PatchComparison choose; the second draws the
// candidates by hand, costs them with patchCost and hands the winner to textureFillStep. The
// hand-written draws have to stay in step with those of textureFillStep, or the two passes would
// choose from different candidates.
test('the quick comparison of patches chooses what their exact costs do', () => {
  const picture = createPicture(80, 60, createRandom(4));
  const mask = paint(80, 60, 20, 35);
  const state = prepareFillState(picture, mask)!;
  const candidates = collectPatchCandidates(state, 3);
  const comparison = new PatchComparison(state, 3);
  // The loop needs no body: a step does its work in the call and returns a false value once
  // nothing is left to do.
  while (textureFillStep(state, candidates, 3, 24, comparison));
  const chosen = state.result.data.slice();

  const slow = prepareFillState(picture, mask)!;
  while (slow.queueHead < slow.queueTail) {
    // Read before the step below, which fills the pixel at the head of the queue and moves the
    // queue on.
    const pixel = slow.queue[slow.queueHead]!;
    const [x, y] = [pixel % 80, Math.floor(pixel / 80)];
    // The draws start from the pixel's position, so they do not depend on the pixels filled
    // before. Adding 1 keeps column 0 and row 0 from multiplying to zero.
    let random = Math.imul(x + 1, 73856093) ^ Math.imul(y + 1, 19349663);
    const costs = Array.from({ length: 24 }, () => {
      random = (Math.imul(random, 1664525) + 1013904223) | 0;
      // The number may be negative after | 0. Without >>> 0 the remainder could be negative too,
      // and no candidate would be found.
      const candidate = candidates[(random >>> 0) % candidates.length]!;
      return { candidate, cost: patchCost(slow, x, y, candidate, 3) };
    });
    // The strict comparison keeps the earlier of two equal costs, so ties have a fixed winner.
    const best = costs.reduce((lowest, next) => (next.cost < lowest.cost ? next : lowest));
    // With one candidate and one draw the step has no choice left and copies from the winner.
    textureFillStep(slow, Int32Array.of(best.candidate), 3, 1);
  }
  expect(slow.result.data).toEqual(chosen);
});

test.each([3, 7, 12])('healing a speck %i px beside a product leaves its edge and the grain', async (distance) => {
  const [width, height] = [160, 120];
  const random = createRandom(6);
  // The product's edge leans: it lies at x = 70 in row 0 and at x = 88 in row 60.
  const isProduct = (x: number, y: number): boolean => x > 70 + y * 0.3;
  const smooth = Float64Array.from({ length: width * height }, (_, pixel) =>
    isProduct(pixel % width, Math.floor(pixel / width)) ? 70 : 215,
  );
  const grainy = smooth.map((value) => value + (random() - 0.5) * 16);
  const size = 18;
  // Puts the speck's right rim the given distance before the edge. For 3 the centre is 70 + 18 - 9
  // - 3 = 76, the rim is at 85 and the edge at 88.
  const centre = { x: 70 + 60 * 0.3 - size / 2 - distance, y: 60 };
  const { mask } = createStrokeMask(width, height, [centre], { size, hardness: 100, opacity: 100 });
  const data = Uint8ClampedArray.from({ length: width * height * 4 }, (_, offset) =>
    offset % 4 === 3 ? 255 : mask[offset >> 2] ? 20 : grainy[offset >> 2]!,
  );
  const healed = await smartFill({ width, height, data }, mask, 'heal', { sampleRadius: size, maxImageFraction: 1 });
  const errors = [...mask.keys()]
    .filter((pixel) => mask[pixel])
    .map((pixel) => healed.data[pixel * 4]! - smooth[pixel]!);
  // The noise strays up to 8 from the smooth value, whereas a pixel from the wrong side of the
  // edge would be about 145 off, so 20 tells the two apart.
  expect(Math.max(...errors.map(Math.abs))).toBeLessThan(20);
  const grain = Math.sqrt(errors.reduce((sum, error) => sum + error * error, 0) / errors.length);
  // Even noise over a range of 16 has a standard deviation of 16 / √12, about 4.6. A healed area
  // that is merely smooth would come out near 0 and fail.
  expect(grain / (16 / Math.sqrt(12))).toBeGreaterThan(0.7);
});

test('healing a large area carries on the edges and the seam that run through it, and the grain', async () => {
  const [width, height] = [300, 240];
  const random = createRandom(6);
  const smooth = Float64Array.from({ length: width * height }, (_, pixel) => {
    // Counts rows below a slanting edge. In column 150 the edge is at row 120 and the seam, 40
    // rows further down, at row 160; the stroke with its radius of 45 covers both there.
    const belowEdge = Math.floor(pixel / width) - 90 - (pixel % width) * 0.2;
    return belowEdge < 0 ? 215 : belowEdge < 40 ? 70 : 120;
  });
  const stroke = [
    { x: 110, y: 115 },
    { x: 190, y: 125 },
  ];
  const { mask } = createStrokeMask(width, height, stroke, { size: 90, hardness: 100, opacity: 100 });
  const data = Uint8ClampedArray.from({ length: width * height * 4 }, (_, offset) =>
    offset % 4 === 3 ? 255 : mask[offset >> 2] ? 20 : smooth[offset >> 2]! + (random() - 0.5) * 16,
  );
  const healed = await smartFill({ width, height, data }, mask, 'heal', { sampleRadius: 68, maxImageFraction: 1 });
  const errors = [...mask.keys()]
    .filter((pixel) => mask[pixel])
    .map((pixel) => Math.abs(healed.data[pixel * 4]! - smooth[pixel]!));
  // The bands differ by at least 50 and the noise by at most 8, so an error below 25 means that a
  // pixel got the right band.
  const right = errors.filter((error) => error < 25);
  expect(1 - right.length / errors.length).toBeLessThan(0.04); // copying single pixels leaves 0.3
  // Only pixels in the right band count, since a few misplaced ones would swell the figure.
  // Closeness to 0 digits accepts a ratio between 0.5 and 1.5.
  const grain = Math.sqrt(right.reduce((sum, error) => sum + error * error, 0) / right.length);
  expect(grain / (16 / Math.sqrt(12))).toBeCloseTo(1, 0);
});

describe('local filters', () => {
  const picture = createPicture(50, 40, createRandom(8));
  const mask = paint(50, 40, 15, 25);

  test('change the masked pixels only, as the blurred picture has it', () => {
    // With a strength of 1 the blur replaces a masked pixel entirely, so the expected picture
    // takes its bytes straight from the blurred one.
    const blurred = gaussianBlurRaster(picture, 3);
    const expected = picture.data.map((value, offset) => (mask[offset >> 2] ? blurred.data[offset]! : value));
    expect(maskedBlur(picture, mask, 3, 1).data).toEqual(expected);
    expect(maskedSharpen(picture, new Uint8Array(mask.length), 3, 1)).toEqual(picture);
    // A flat picture has to stay flat up to its borders, which fails if the blur counts the
    // outside as empty.
    expect(gaussianBlurRaster(plain, 5)).toEqual(plain);
  });
});

describe('the pixel worker', () => {
  // Copies the bytes for every message, so whatever a handler does to its buffer cannot reach
  // plain.
  const image = () => ({ width: 60, height: 50, data: plain.data.slice().buffer });
  // Collects the replies of one handler. The replies function reads the calls made so far, so it
  // can be asked again after further messages.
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
    // Not awaited, so that the cancel can arrive while the fill is pending. The fill has to give
    // way on its own for the cancel to be noticed.
    const fill = handle({ id: 'fill', type: 'smart-fill', image: image(), mask: paint(60, 50, 20, 40).buffer, mode });
    await handle({ id: 'other', type: 'cancel', targetId: 'fill' });
    await fill;
    expect(replies().at(-1)).toEqual({ id: 'fill', type: 'cancelled' });
  });

  test('heals a large area in steps, and stops when that is cancelled', async () => {
    const [width, height] = [240, 220];
    const heal = async (isCancelled: boolean) => {
      const { handle, replies } = listen();
      const picture = { width, height, data: new Uint8ClampedArray(width * height * 4).fill(90).buffer };
      // Marks 110 * 110 = 12100 of 52800 pixels.
      const mask = paint(width, height, 50, 160).buffer;
      const fill = handle({ id: 'fill', type: 'smart-fill', image: picture, mask, mode: 'heal' });
      if (isCancelled) await handle({ id: 'other', type: 'cancel', targetId: 'fill' });
      await fill;
      return replies().map(({ type }) => type);
    };
    // Two progress messages before the result show that the work is reported in more than one
    // step.
    expect((await heal(false)).slice(-3)).toEqual(['progress', 'progress', 'result']);
    expect((await heal(true)).at(-1)).toBe('cancelled');
  });

  test('says what went wrong, and nothing to a cancel', async () => {
    const { handle, replies } = listen();
    // This cancel comes before its job and gets no reply, but it is remembered: the fill sent next
    // under the same id ends as cancelled.
    await handle({ id: 'other', type: 'cancel', targetId: 'fill' });
    const mask = paint(60, 50, 20, 30).buffer;
    await handle({ id: 'fill', type: 'smart-fill', image: image(), mask });
    // A width of 61 asks for 61 * 50 * 4 = 12200 bytes, while the buffer holds 12000.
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
