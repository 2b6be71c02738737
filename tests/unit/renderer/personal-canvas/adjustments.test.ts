/*
 * Checks the pixel engine on inputs small enough to work out by hand: colour adjustments, the
 * stacking of layers, bilinear enlargement and the histogram. One-pixel rasters go through
 * applyAdjustments with exact expected bytes, while seeded pictures serve where the input has to
 * come back unchanged or be counted. Raster data holds four bytes a pixel with alpha last, and a
 * mask holds one byte a pixel.
 */
import { describe, expect, test } from 'vitest';
import {
  applyAdjustments,
  normalizeAdjustments,
} from '../../../../renderer/personal-canvas/engine/adjustments/applyAdjustments.ts';
import { compositeLayers } from '../../../../renderer/personal-canvas/engine/pixels/compositeLayers.ts';
import { computeHistogram } from '../../../../renderer/personal-canvas/engine/pixels/computeHistogram.ts';
import { defaultImageAdjustments } from '../../../../renderer/personal-canvas/engine/adjustments/defaultImageAdjustments.ts';
import type { ImageAdjustments } from '../../../../renderer/personal-canvas/engine/document/PersonalCanvasDocument.ts';
import { createRaster } from '../../../../renderer/personal-canvas/engine/pixels/RasterImage.ts';
import { renderAdjustments } from '../../../../renderer/personal-canvas/engine/adjustments/renderAdjustments.ts';
import { resizeRasterBilinear } from '../../../../renderer/personal-canvas/engine/pixels/resizeRasterBilinear.ts';
import { createPicture, createRandom } from './createPicture.ts';

const adjust = (pixel: number[], adjustments: Partial<ImageAdjustments>): number[] => [
  ...applyAdjustments(createRaster(1, 1, Uint8ClampedArray.from(pixel)), adjustments).data,
];

describe('adjustments', () => {
  test('are complete, in range, and black stays below white', () => {
    // Each point is limited against the other one as requested, not as already corrected: black
    // becomes 127 - 1 = 126 and white 128 + 1 = 129.
    expect(normalizeAdjustments({ blackPoint: 128, whitePoint: 127 })).toMatchObject({
      blackPoint: 126,
      whitePoint: 129,
    });
    expect(normalizeAdjustments({ exposure: 5, gamma: 0 })).toMatchObject({ exposure: 3, gamma: 0.2 });
    expect(normalizeAdjustments({})).toEqual(defaultImageAdjustments);
  });

  // Alpha stays 9 in each row. Brightness 10 adds a tenth of 255, so 100 becomes 125.5 and is
  // stored as 126. In the last row 100 lies halfway between 50 and 150, and gamma 2 takes the
  // root: 0.707 × 255 = 180, while 40 lies below the black point and ends at 0.
  test.each<[Partial<ImageAdjustments>, number[]]>([
    [{ exposure: 1 }, [200, 240, 80, 9]],
    [{ brightness: 10 }, [126, 146, 66, 9]],
    [{ temperature: 100, tint: 100 }, [150, 93, 18, 9]],
    [{ contrast: 100 }, [0, 0, 0, 9]],
    [{ shadows: 100 }, [131, 151, 71, 9]],
    [{ saturation: -100 }, [110, 110, 110, 9]],
    [{ vibrance: 100 }, [91, 129, 0, 9]],
    [{ blackPoint: 50, whitePoint: 150, gamma: 2 }, [180, 213, 0, 9]],
  ])('%j', (adjustments, expected) => {
    expect(adjust([100, 120, 40, 9], adjustments)).toEqual(expected);
  });

  test('change nothing when they are neutral or masked out', () => {
    const picture = createPicture(30, 20, createRandom(1), 200);
    expect(applyAdjustments(picture, {})).toEqual(picture);
    // The mask has a zero for each of the 30 × 20 pixels, so even strong changes must leave the
    // picture as it was.
    expect(applyAdjustments(picture, { exposure: 1, sharpness: 50 }, new Uint8Array(600))).toEqual(picture);
  });

  test.each([{ exposure: 1 }, { saturation: 20 }])('refuse spoilt pixels in the same words: %j', (change) => {
    // Four pixels need 16 bytes, so this raster is one byte short.
    const spoilt = { width: 2, height: 2, data: new Uint8ClampedArray(15) };
    const adjustments = { ...defaultImageAdjustments, ...change };
    expect(() => renderAdjustments(spoilt, adjustments)).toThrow(new RangeError('Invalid raster data.'));
  });
});

test('layers stack from the bottom', () => {
  const picture = createPicture(8, 8, createRandom(1));
  const white = { ...createRaster(8, 8), data: new Uint8ClampedArray(256).fill(255) };
  const wrongSize = createRaster(3, 3);
  // A hidden layer is left out before sizes are compared; the same layer made visible is refused
  // further down.
  expect(compositeLayers([{ image: picture }, { image: wrongSize, visible: false }])).toEqual(picture);
  expect(compositeLayers([{ image: picture }, { image: white, blendMode: 'multiply' }])).toEqual(picture);
  expect(compositeLayers([{ image: picture }, { image: white }])).toEqual(white);
  // Both layers are opaque, so half opacity gives the plain mean of the picture and 255.
  const half = compositeLayers([{ image: picture }, { image: white, opacity: 0.5 }]);
  expect(half.data[0]).toBe(Math.round((picture.data[0]! + 255) / 2));
  expect(() => compositeLayers([{ image: picture }, { image: wrongSize }])).toThrow(
    'All composite layers must have matching dimensions.',
  );
  expect(() => compositeLayers([])).toThrow('Composite dimensions are required.');
});

test('a picture made larger keeps its border and mixes what lies between', () => {
  const raster = createRaster(2, 1, Uint8ClampedArray.from([0, 0, 0, 255, 100, 0, 0, 255]));
  // Keeps the first of each four bytes, the red one. The centres of the four new pixels fall at
  // -0.25, 0.25, 0.75 and 1.25 in the old row; the outer two are held at the border, which gives
  // 0, 25, 75 and 100.
  const reds = resizeRasterBilinear(raster, 4, 1).data.filter((_, offset) => offset % 4 === 0);
  expect(reds).toEqual(Uint8ClampedArray.of(0, 25, 75, 100));
  expect(resizeRasterBilinear(raster, 0, 0)).toMatchObject({ width: 1, height: 1 });
});

test('the histogram counts an even selection of what is visible', () => {
  const picture = createPicture(100, 100, createRandom(1));
  // Of 10,000 opaque pixels one in five is enough to reach the limit exactly.
  expect(computeHistogram(picture, 2000)).toMatchObject({ samples: 2000 });
  expect(computeHistogram(createRaster(10, 10))).toMatchObject({ samples: 0, maximum: 0 });
});
