/*
 * Checks the pixels that layers, adjustments and fills produce in a real browser. Where two ways
 * lead to one picture, such as a region and the whole, or the graphics card and the processor,
 * both are run and compared; elsewhere single pixels are read. Rasters hold four bytes for each
 * pixel, row by row, so pixel x, y of a picture w wide starts at (y * w + x) * 4 and its alpha is
 * three bytes further on.
 */
import { describe, expect, test } from 'vitest';
import { applyAdjustments } from '../../../renderer/personal-canvas/engine/adjustments/applyAdjustments.ts';
import { defaultImageAdjustments } from '../../../renderer/personal-canvas/engine/adjustments/defaultImageAdjustments.ts';
import { wrapTextLines } from '../../../renderer/personal-canvas/engine/layers/drawTextLayer.ts';
import { fillInWorker } from '../../../renderer/personal-canvas/engine/smart-fill/fillInWorker.ts';
import { cropRaster } from '../../../renderer/personal-canvas/engine/pixels/maskedFilters.ts';
import type { ImageAdjustments } from '../../../renderer/personal-canvas/engine/document/PersonalCanvasDocument.ts';
import {
  createImageLayer,
  createTextLayer,
} from '../../../renderer/personal-canvas/engine/document/personalCanvasLayers.ts';
import {
  rasterizeImageLayer,
  rasterizeImageRegion,
  rasterizeTextLayer,
  rasterizeTextRegion,
} from '../../../renderer/personal-canvas/engine/layers/rasterizeLayer.ts';
import { runWebglAdjustments } from '../../../renderer/personal-canvas/engine/adjustments/runWebglAdjustments.ts';
import { createPicture, createRandom } from '../../unit/renderer/personal-canvas/createPicture.ts';

/**
 * Lies wholly inside the 400 by 300 text picture and inside the four corners of the perspective
 * test, so neither test sees an edge of its own making.
 */
const region = { x: 100, y: 60, width: 120, height: 90 };

/**
 * The canvas keeps the default size of 300 by 150, which is also the size of the layer in the
 * perspective test.
 */
function drawRed(): HTMLCanvasElement {
  const canvas = document.createElement('canvas');
  const context = canvas.getContext('2d')!;
  context.fillStyle = 'red';
  context.fillRect(0, 0, canvas.width, canvas.height);
  return canvas;
}

/**
 * Counts channels, not pixels, and lets rounding differ by up to 2. Both arrays must be equally
 * long, because a missing value compares as NaN and is not counted.
 */
const countDifferences = (a: Uint8ClampedArray, b: Uint8ClampedArray): number =>
  a.filter((value, offset) => Math.abs(value - b[offset]!) > 2).length;

describe('text', () => {
  const context = document.createElement('canvas').getContext('2d')!;
  context.font = '20px monospace';
  // Five monospace characters and one pixel to spare: "hello" fits, "hello you" has to break at
  // its space, and "unbreakable" stays whole on a line of its own though it is too wide.
  const width = context.measureText('hello').width + 1;
  test.each([
    ['', ['']],
    ['a\r\nb', ['a', 'b']],
    ['\n', ['', '']],
    ['hello you', ['hello', 'you']],
    ['unbreakable x', ['unbreakable', 'x']],
    ["don't", ["don't"]],
  ])('%j wraps to %j', (text, lines) => {
    expect(wrapTextLines(context, text, width)).toEqual(lines);
  });

  test('is the same in a region as in the whole picture', () => {
    const layer = createTextLayer({
      x: 90,
      y: 50,
      width: 200,
      rotation: 12,
      fontSize: 40,
      text: '新品 New',
      shadowBlur: 6,
    });
    const whole = cropRaster(rasterizeTextLayer(layer, 400, 300, 400, 300), region);
    const part = rasterizeTextRegion(layer, region);
    // Two empty pictures would be equal as well, so something must have been drawn first.
    expect(part.data.some(Boolean)).toBe(true);
    expect(countDifferences(part.data, whole.data)).toBe(0);
  });
});

describe('images', () => {
  test('in perspective have no seams', () => {
    const perspective = {
      topLeft: { x: 40, y: 30 },
      topRight: { x: 330, y: 60 },
      bottomRight: { x: 300, y: 270 },
      bottomLeft: { x: 70, y: 220 },
    };
    // The corners alone decide the place. If x or the rotation counted too, the picture would
    // leave the region and nearly every pixel would be faint.
    const layer = createImageLayer('a.png', 300, 150, { perspective, x: 999, rotation: 45 });
    const inside = rasterizeImageRegion(layer, drawRed(), region);
    const faint = inside.data.filter((alpha, offset) => offset % 4 === 3 && alpha < 250);
    // The region has 120 * 90 = 10800 pixels, so fewer than 54 may be less than opaque; a seam
    // across it would take more.
    expect(faint.length / (region.width * region.height)).toBeLessThan(0.005);
  });

  test('are mirrored inside their box', () => {
    const canvas = drawRed();
    const context = canvas.getContext('2d')!;
    context.fillStyle = 'blue';
    context.fillRect(0, 0, canvas.width / 2, canvas.height);
    // The box covers x 30 to 50 and y 10 to 20. The source is blue on its left half, so once
    // mirrored, red is at 33 and blue at 47, while 25 is outside and stays transparent.
    const layer = createImageLayer('a.png', 20, 10, { x: 30, y: 10, flipX: true });
    const { data } = rasterizeImageLayer(layer, canvas, 80, 40, 80, 40);
    const at = (x: number) => [...data.subarray((15 * 80 + x) * 4, (15 * 80 + x) * 4 + 4)];
    expect([at(25), at(33), at(47)]).toEqual([
      [0, 0, 0, 0],
      [255, 0, 0, 255],
      [0, 0, 255, 255],
    ]);
  });

  test('keep fine lines when they are drawn much smaller', async () => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 320, height: 80 });
    const context = canvas.getContext('2d')!;
    for (let x = 0; x < canvas.width; x += 4) context.fillRect(x, 0, 1, canvas.height);
    const picture = await createImageBitmap(canvas);
    const { data } = rasterizeImageLayer(createImageLayer('a.png', 320, 80), picture, 320, 80, 80, 20);
    // One column in four is opaque and the picture shrinks to a quarter, so an even average gives
    // 255 / 4, about 64. Picking single source pixels would give 0 or 255 instead.
    const alpha = data[(10 * 80 + 40) * 4 + 3]!;
    expect(alpha).toBeGreaterThan(50);
    expect(alpha).toBeLessThan(80);
  });
});

test('the graphics card adjusts like the processor, however often it is asked', () => {
  const picture = createPicture(64, 48, createRandom(3));
  // Runs through all 256 mask strengths, twelve times over the 3072 pixels.
  const mask = new Uint8Array(64 * 48).map((_, pixel) => pixel % 256);
  for (const name of Object.keys(defaultImageAdjustments) as (keyof ImageAdjustments)[]) {
    for (const value of [0.6, 40]) {
      // Only one adjustment leaves its default at a time, so the message of a failure names the
      // one to blame.
      const adjustments = { ...defaultImageAdjustments, [name]: value };
      const drawn = runWebglAdjustments(picture, adjustments, mask);
      const computed = applyAdjustments(picture, adjustments, mask);
      expect(countDifferences(drawn!.data, computed.data), `${name} ${value}`).toBe(0);
    }
  }
});

test('a fill runs in its worker', async () => {
  const worker = new Worker(new URL('../../../renderer/personal-canvas/worker/pixelWorker.ts', import.meta.url), {
    type: 'module',
    name: 'personal-canvas-pixel-worker',
  });
  const source = { width: 40, height: 40, data: new Uint8ClampedArray(6400).fill(80) };
  // Masks pixels 600 to 639, which is the whole of row 15 in a picture 40 wide. As the picture has
  // one colour throughout, a right fill gives back the source exactly.
  const mask = new Uint8Array(1600).fill(255, 600, 640);
  const progress: number[] = [];
  const request = {
    id: 'fill',
    source,
    mask,
    mode: 'smooth' as const,
    options: { maxPixels: 999, maxImageFraction: 1 },
  };
  const filled = await fillInWorker(
    worker,
    request,
    () => false,
    (fraction) => progress.push(fraction),
  );
  // Ended before the expectations, so a failing one leaves no worker running.
  worker.terminate();
  expect(filled).toEqual(source);
  expect(progress.at(-1)).toBe(1);
});
