/*
 * Checks the geometry of cropping: which handle the pointer hits, how a crop is drawn, moved and
 * resized, and how ratios and whole pixels are enforced. The functions take plain rects and the
 * image size, and share no state. Two rules recur throughout: a crop stays inside the image, and
 * it keeps a least size, 8 in these tests, unless the image itself is smaller.
 */
import { describe, expect, test } from 'vitest';
import {
  createCropFromDrag,
  hitTestCropHandle,
  isWholeImageCrop,
  moveCropRect,
  resizeCropFree,
  resizeCropRect,
} from '../../../../renderer/personal-canvas/engine/geometry/cropGeometry.ts';
import {
  centeredCropForRatio,
  cropRatioOptions,
  cropRatioValue,
} from '../../../../renderer/personal-canvas/engine/geometry/cropRatios.ts';
import { normalizeRect } from '../../../../renderer/personal-canvas/engine/geometry/rects.ts';

const rect = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });

describe('crop handles', () => {
  const crop = rect(100, 100, 200, 100);
  // The areas overlap, so order decides: corners come before edges and edges before the inside. A
  // tolerance of 0.3 is raised to 1, which just reaches the left edge from x = 99.
  test.each([
    ['a corner before its edges', { x: 104, y: 95 }, 10, 'nw'],
    ['an edge', { x: 200, y: 108 }, 10, 'n'],
    ['the inside', { x: 200, y: 150 }, 10, 'move'],
    ['a tolerance of at least one pixel', { x: 99, y: 150 }, 0.3, 'w'],
    ['nothing far outside', { x: 500, y: 150 }, 10, null],
  ])('finds %s', (_, point, tolerance, handle) => {
    expect(hitTestCropHandle(point, crop, tolerance)).toBe(handle);
  });

  test('finds the first corner of a crop smaller than the tolerance', () => {
    // All four corners are within 12 pixels of the point here.
    expect(hitTestCropHandle({ x: 4, y: 4 }, rect(0, 0, 8, 8), 12)).toBe('nw');
  });
});

// A drag of 3 × 1 is raised to 8 × 8. In the last row only 100 pixels remain to the right of 900,
// and ratio 2 then makes the height 50, whatever the pointer says.
test.each([
  ['a tiny drag', { x: 100, y: 100 }, { x: 103, y: 101 }, null, rect(100, 100, 8, 8)],
  ['a drag up and to the left', { x: 100, y: 100 }, { x: 60, y: 70 }, null, rect(60, 70, 40, 30)],
  ['a ratio that the room cuts short', { x: 900, y: 100 }, { x: 1200, y: 150 }, 2, rect(900, 100, 100, 50)],
])('draws a crop from %s', (_, start, current, ratio, crop) => {
  expect(createCropFromDrag(start, current, 1000, 800, ratio)).toEqual(crop);
});

test('a dragged edge stops before the opposite one, and a moved crop at the border', () => {
  const crop = rect(100, 100, 200, 100);
  // The right edge stays at 300, so the left one stops at 300 - 8 = 292. A side handle ignores the
  // pointer's y.
  expect(resizeCropFree(crop, 'w', { x: 900, y: 0 }, 1000, 800, 8)).toEqual(rect(292, 100, 8, 100));
  expect(moveCropRect(crop, 5000, -5000, 1000, 800)).toEqual(rect(800, 0, 200, 100));
});

test('a square stays square and inside, whichever handle is dragged anywhere', () => {
  for (const handle of ['nw', 'ne', 'se', 'sw', 'n', 'e', 's', 'w'] as const) {
    for (const point of [
      { x: 33.3, y: 400.7 },
      { x: -50, y: 1200 },
      { x: 703.5, y: 251.5 },
    ]) {
      // Odd sizes and fractional points provoke rounding, which must not make width and height
      // differ.
      const crop = resizeCropRect(rect(201, 200, 301, 301), handle, point, 1000, 800, 1);
      expect(crop.width).toBe(crop.height);
      // A crop that normalizing leaves alone is already in whole pixels, inside the image and
      // large enough.
      expect(normalizeRect(crop, 1000, 800, 8)).toEqual(crop);
    }
  }
});

test('the corner opposite to the dragged one stays put', () => {
  const crop = resizeCropRect(rect(201, 200, 301, 301), 'nw', { x: 33.3, y: 400.7 }, 1000, 800, 1);
  // The lower right corner was at 201 + 301 and 200 + 301.
  expect([crop.x + crop.width, crop.y + crop.height]).toEqual([502, 501]);
});

test('centres the largest crop of a ratio', () => {
  expect(centeredCropForRatio(1000, 800, '1:1')).toEqual(rect(100, 0, 800, 800));
  // The full width of 4000 gives a height of 2250, and half of the 750 rows left over lie above.
  expect(centeredCropForRatio(4000, 3000, '16:9')).toEqual(rect(0, 375, 4000, 2250));
  expect(centeredCropForRatio(4000, 3000, 'free')).toEqual(rect(0, 0, 4000, 3000));
  expect(cropRatioOptions).toHaveLength(11);
  expect(cropRatioValue('original', 300, 200)).toBe(1.5);
});

test('rects become whole pixels inside the image', () => {
  expect(normalizeRect(rect(-10, -10, 5000, 5000), 1000, 800)).toEqual(rect(0, 0, 1000, 800));
  // Eight pixels from 998 would pass the border, so the rect grows back from its own right edge:
  // 999 - 8 = 991. Downwards there is room, and y stays.
  expect(normalizeRect(rect(998.2, 10, 1, 0.2), 1000, 800, 8)).toEqual(rect(991, 10, 8, 8));
  // The image is smaller than the least size, so the image wins.
  expect(normalizeRect(rect(0, 0, 1, 1), 5, 5, 8)).toEqual(rect(0, 0, 5, 5));
  expect(isWholeImageCrop(rect(0, 0, 1000, 800), 1000, 800)).toBe(true);
  expect(isWholeImageCrop(rect(0, 0, 999, 800), 1000, 800)).toBe(false);
});
