/*
 * Checks how selections turn into masks and back, and how masks are feathered, blurred, combined
 * and refined. Masks hold one byte per pixel, row after row, from 0 for outside to 255 for fully
 * selected. Several tests compute the expected mask in a slower, more direct way and compare it
 * with the engine's result. Random input comes from createRandom with fixed numbers, so a failure
 * can be repeated.
 */
import { describe, expect, test } from 'vitest';
import { blurMask, gaussianKernel } from '../../../../renderer/personal-canvas/engine/pixels/blurMask.ts';
import { combineMasks, maskBoundingBox } from '../../../../renderer/personal-canvas/engine/pixels/CoverageMask.ts';
import { maskToPixelSelection } from '../../../../renderer/personal-canvas/engine/selections/maskToPixelSelection.ts';
import {
  normalizeSelectionRuns,
  transformSelection,
} from '../../../../renderer/personal-canvas/engine/selections/PersonalCanvasSelection.ts';
import { createRaster } from '../../../../renderer/personal-canvas/engine/pixels/RasterImage.ts';
import {
  pointInPolygon,
  rasterizeSelection,
} from '../../../../renderer/personal-canvas/engine/selections/rasterizeSelection.ts';
import { refineSelectionEdge } from '../../../../renderer/personal-canvas/engine/selections/refineSelectionEdge.ts';
import { createRandom } from './createPicture.ts';

test('rasters are whole and hold all their bytes', () => {
  // Fractions are cut off, so 10.7 becomes 10, while 0.5 becomes 0 and is refused. A raster of 2
  // by 2 needs 2 * 2 * 4 = 16 bytes.
  expect(createRaster(10.7, 3.2)).toMatchObject({ width: 10, height: 3 });
  expect(() => createRaster(0.5, 10)).toThrow('Raster dimensions must be positive integers.');
  expect(() => createRaster(2, 2, new Uint8ClampedArray(15))).toThrow('Raster data length must be 16, received 15.');
});

describe('runs', () => {
  test('join when they touch, within their row', () => {
    // The runs arrive unsorted. In row 0, pixels 0 to 1 and 2 to 4 touch and become one run of 5.
    // The run of 0.2 grows to the whole pixel it touches and stays apart, although it starts at
    // the x where row 0 ends. The run without a valid start is dropped.
    const runs = [
      { x: 2, y: 0, width: 3 },
      { x: 0, y: 0, width: 2 },
      { x: 5, y: 1, width: 0.2 },
      { x: Number.NaN, y: 0, width: 9 },
    ];
    expect(normalizeSelectionRuns(runs)).toEqual([
      { x: 0, y: 0, width: 5 },
      { x: 5, y: 1, width: 1 },
    ]);
  });

  test('cover everything they touch in another grid', () => {
    const selection = { type: 'pixels', runs: [{ x: 1, y: 1, width: 2 }], feather: 4, inverted: true } as const;
    const source = { ...selection, runs: [...selection.runs] };
    // Halved, the run from 1 to 3 spans 0.5 to 1.5 and so touches pixels 0 and 1, which gives a
    // width of 2 instead of 1. The feather is a length and shrinks along, from 4 to 2.
    expect(transformSelection(source, 0.5, 0.5)).toEqual({
      type: 'pixels',
      runs: [{ x: 0, y: 0, width: 2 }],
      feather: 2,
      inverted: true,
    });
    // Tripled, the run spans 3 to 9, and its single row 1 becomes the rows 3, 4 and 5.
    expect(transformSelection(source, 3, 3)).toMatchObject({
      runs: [3, 4, 5].map((y) => ({ x: 3, y, width: 6 })),
    });
  });

  test('come from a mask and go back to it', () => {
    const random = createRandom(5);
    // Setting about half the pixels at random gives many short runs and some that meet a row's
    // end, where a run must not go on into the next row.
    const mask = new Uint8Array(20 * 15).map(() => (random() < 0.5 ? 0 : 255));
    const { selection, selectedPixels } = maskToPixelSelection(mask, 20, 15);
    expect(rasterizeSelection(selection!, 20, 15)).toEqual(mask);
    expect(selectedPixels).toBe(mask.filter(Boolean).length);
    // An empty mask gives null rather than a selection without runs, so callers have to handle
    // null.
    expect(maskToPixelSelection(new Uint8Array(4), 2, 2)).toEqual({ selection: null, selectedPixels: 0 });
  });
});

test('a polygon covers the pixels whose centres lie in it', () => {
  const random = createRandom(9);
  // The points range from -5 to 29 across and from -5 to 23 down, around a picture of 24 by 18, so
  // the polygon can cross itself and reach past the borders.
  const points = Array.from({ length: 9 }, () => ({ x: random() * 34 - 5, y: random() * 28 - 5 }));
  // Tests a pixel by its centre: pixel 25 lies in column 1 of row 1 and is tested at (1.5, 1.5).
  const expected = Uint8Array.from({ length: 24 * 18 }, (_, pixel) =>
    pointInPolygon({ x: (pixel % 24) + 0.5, y: Math.floor(pixel / 24) + 0.5 }, points) ? 255 : 0,
  );
  expect(rasterizeSelection({ type: 'lasso', points, feather: 0 }, 24, 18)).toEqual(expected);
});

test('an ellipse is round, and inverting swaps its sides', () => {
  const ellipse = { type: 'ellipse', x: 0, y: 0, width: 100, height: 60, feather: 0 } as const;
  const mask = rasterizeSelection(ellipse, 100, 60);
  // Compares the pixel count with the area of the ellipse, about 4712. Two digits of closeness
  // allow an error of 0.005, or some 23 pixels.
  expect(mask.filter(Boolean).length / (Math.PI * 50 * 30)).toBeCloseTo(1, 2);
  expect(rasterizeSelection({ ...ellipse, inverted: true }, 100, 60)).toEqual(mask.map((value) => 255 - value));
});

describe('a feather', () => {
  test.each([3, 8, 25])('of %d runs out like a gaussian', (feather) => {
    // The box keeps at least 80 pixels from the borders, more than three times the largest feather
    // of 25, so the treatment of the picture's border plays no part here.
    const box = { type: 'rectangle', x: 90, y: 80, width: 60, height: 70, feather } as const;
    const sharp = rasterizeSelection({ ...box, feather: 0 }, 240, 230);
    const gaussian = blurMask(sharp, 240, 230, feather);
    const differences = rasterizeSelection(box, 240, 230).map((value, pixel) => Math.abs(value - gaussian[pixel]!));
    expect(Math.max(...differences)).toBeLessThan(12);
  });

  test('leaves a selection whole where the picture ends', () => {
    const selection = { type: 'rectangle', x: 0, y: 0, width: 50, height: 90, feather: 8 } as const;
    const row = rasterizeSelection(selection, 100, 90).subarray(0, 100);
    // The selection begins at the left border and ends at 50. A blur that counted the outside as
    // empty would fade the first columns too; here the fading may only happen between columns 36
    // and 63, around the real edge.
    expect(new Set(row.subarray(0, 36))).toEqual(new Set([255]));
    expect(new Set(row.subarray(64))).toEqual(new Set([0]));
  });
});

describe('blurring a mask', () => {
  test.each([0.3, 2, 7])('by %d weighs every pixel around', (radius) => {
    const [width, height] = [40, 25];
    const random = createRandom(2);
    // The solid part reaches the top, right and bottom borders, and the faint specks lie scattered
    // to its left, so both borders and single pixels are weighed.
    const mask = new Uint8Array(width * height).map((_, pixel) => (pixel % width > 18 ? 255 : random() < 0.1 ? 90 : 0));
    const kernel = gaussianKernel(radius);
    const reach = (kernel.length - 1) / 2;
    // The kernel has an odd length with its centre at index reach, so index - reach runs from
    // -reach to reach.
    const blur = (read: (index: number) => number): number =>
      kernel.reduce((sum, weight, index) => sum + weight * read(index - reach), 0);
    // Pixels beyond the row count as 0; without the check on the column, the sum would run on into
    // the neighbouring row. The result stays in fractions, so rounding happens once, after the
    // vertical pass.
    const across = new Float32Array(mask.length).map((_, pixel) =>
      blur((dx) => ((pixel % width) + dx >= 0 && (pixel % width) + dx < width ? mask[pixel + dx]! : 0)),
    );
    const expected = mask.map((_, pixel) => Math.min(255, Math.round(blur((dy) => across[pixel + dy * width] ?? 0))));
    expect(blurMask(mask, width, height, radius)).toEqual(expected);
  });
});

test('masks add up and subtract', () => {
  const [current, next] = [Uint8Array.of(200, 200, 0), Uint8Array.of(255, 128, 7)];
  // Subtracting scales by what the other mask leaves: 200 * (255 - 128) / 255 is 99.6, rounded to
  // 100. Adding takes the larger value, so 200 and 128 stay 200 instead of summing up to 255.
  expect(combineMasks(current, next, 'subtract')).toEqual(Uint8Array.of(0, 100, 0));
  expect(combineMasks(current, next, 'add')).toEqual(Uint8Array.of(255, 200, 7));
  expect(() => combineMasks(current, new Uint8Array(2), 'add')).toThrow(
    'Selection masks must have matching dimensions.',
  );
  // The last argument is a threshold that a pixel has to exceed: the 5 at (0, 1) is left out, and
  // only the 9 at (1, 1) makes up the box.
  expect(maskBoundingBox(Uint8Array.of(0, 0, 5, 9, 0, 0), 2, 3, 5)).toEqual({ x: 1, y: 1, width: 1, height: 1 });
});

describe('refining an edge', () => {
  const raster = createRaster(20, 6);
  // Columns 0 to 9 become dark and 10 to 19 bright. Three bytes are filled per pixel; the loop
  // below sets the fourth, the alpha.
  for (let pixel = 0; pixel < 120; pixel += 1) raster.data.fill(pixel % 20 < 10 ? 20 : 230, pixel * 4, pixel * 4 + 3);
  for (let offset = 3; offset < 480; offset += 4) raster.data[offset] = 255;
  const selectUpTo = (x: number) => new Uint8Array(120).map((_, pixel) => (pixel % 20 < x ? 255 : 0));

  test('moves it towards the colours that belong together', () => {
    const refined = refineSelectionEdge(raster, selectUpTo(11), { strength: 1, smoothRadius: 0, radius: 4 });
    // These are columns 8 to 11 of row 2. The selection also held column 10, which is bright, and
    // the refinement gives it up, so the edge lands where the colours change.
    expect([...refined.subarray(48, 52)]).toEqual([255, 255, 0, 0]);
  });

  test('changes nothing without strength, and stops when it is told to', () => {
    expect(refineSelectionEdge(raster, selectUpTo(11), { strength: 0, smoothRadius: 0 })).toEqual(selectUpTo(11));
    expect(() => refineSelectionEdge(raster, selectUpTo(11), { isCancelled: () => true })).toThrow(
      'The personal-canvas operation was cancelled.',
    );
  });
});
