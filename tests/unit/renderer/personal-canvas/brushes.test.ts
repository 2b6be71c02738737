/*
 * Checks the brushes from the path of the pointer to the changed pixels. A path is resampled into
 * points, dabs at such points build a mask of one byte a pixel, and the clone stamp and repair
 * brush change a picture where that mask is set. Blending is tested apart, first for single
 * channels from 0 to 1 and then for whole pixels with alpha. Exact bytes are expected where the
 * arithmetic is simple, and limits on the error where the repair has to estimate.
 */
import { describe, expect, test } from 'vitest';
import { blendChannel, blendPixelOver } from '../../../../renderer/personal-canvas/engine/pixels/blendPixelOver.ts';
import { cloneStamp } from '../../../../renderer/personal-canvas/engine/brushes/cloneStamp.ts';
import { averageColorAt, maskOuterRing } from '../../../../renderer/personal-canvas/engine/brushes/maskSurroundings.ts';
import type { PersonalCanvasBlendMode } from '../../../../renderer/personal-canvas/engine/document/PersonalCanvasDocument.ts';
import { repairBrush } from '../../../../renderer/personal-canvas/engine/brushes/repairBrush.ts';
import { resampleStrokePoints } from '../../../../renderer/personal-canvas/engine/brushes/resampleStrokePoints.ts';
import { createStrokeMask, stampBrushDab } from '../../../../renderer/personal-canvas/engine/brushes/strokeMask.ts';
import { createPicture, createRandom } from './createPicture.ts';
import { digest } from './digest.ts';

const hard = { size: 10, hardness: 100, opacity: 50 };

test('samples a path evenly across its corners, and its end', () => {
  const xs = (length: number, spacing: number) =>
    resampleStrokePoints(
      [
        { x: 0, y: 0 },
        { x: length, y: 0 },
      ],
      spacing,
    ).map(({ x }) => x);
  // The end is added even when it is closer than the spacing, or strokes would stop short of the
  // pointer.
  expect(xs(10, 4)).toEqual([0, 4, 8, 10]);
  // A spacing of 0 is raised to 0.25; without a lower limit the walk along the path could not
  // advance.
  expect(xs(1, 0)).toEqual([0, 0.25, 0.5, 0.75, 1]);
  const corner = [
    { x: 0, y: 0 },
    { x: 3, y: 0 },
    { x: 3, y: 5 },
  ];
  // Distance runs on round the corner: 3 across and 1 down make the first 4. The next 4 end
  // exactly on the last point, which must not appear twice.
  expect(resampleStrokePoints(corner, 4)).toEqual([
    { x: 0, y: 0 },
    { x: 3, y: 1 },
    { x: 3, y: 5 },
  ]);
});

describe('a dab', () => {
  test('builds up like paint and never beyond full', () => {
    const mask = new Uint8Array(400);
    const stamp = () => {
      stampBrushDab(mask, 20, 20, { x: 10, y: 10 }, hard);
      return mask[10 * 20 + 10];
    };
    // Each dab adds half of what is still missing: 127.5 is stored as 128, and 128 + 127 / 2 gives
    // 192.
    expect([stamp(), stamp()]).toEqual([128, 192]);
    for (let count = 0; count < 20; count += 1) stamp();
    expect(stamp()).toBe(255);
  });

  test('falls off softly, and stays inside the selection', () => {
    const { mask } = createStrokeMask(21, 21, [{ x: 10.5, y: 10.5 }], { size: 20, hardness: 0, opacity: 100 });
    // The right half of the middle row, from the centre outwards. Pixel 10 has its own centre at
    // 10.5, exactly under the dab, so it is full; pixel 20 lies a whole radius of 10 away and gets
    // nothing.
    const row = [...mask.subarray(10 * 21 + 10, 11 * 21)];
    expect(row[0]).toBe(255);
    // toSorted makes a copy. Sorting in place would compare the row with itself and prove nothing.
    expect(row).toEqual(row.toSorted((a, b) => b - a));
    expect(row[10]).toBe(0);
    const nowhere = new Uint8Array(21 * 21);
    // Neither an empty selection nor a dab beyond the border touches a pixel, and null tells the
    // caller that there is nothing to redraw.
    expect(createStrokeMask(21, 21, [{ x: 10, y: 10 }], hard, nowhere).dirtyRect).toBeNull();
    expect(createStrokeMask(21, 21, [{ x: 90, y: 90 }], hard).dirtyRect).toBeNull();
  });
});

describe('blending', () => {
  // Soft light has two branches: blend 0.25 darkens, 0.25 - 0.5 × 0.25 × 0.75 = 0.15625, while
  // blend 1 lifts a dark base to 0.5. An unknown mode acts like normal and gives the blend value.
  test.each<[PersonalCanvasBlendMode, number, number, number]>([
    ['multiply', 0.5, 0.5, 0.25],
    ['screen', 0.5, 0.5, 0.75],
    ['overlay', 0.75, 0.5, 0.75],
    ['hard-light', 0.5, 0.75, 0.75],
    ['soft-light', 0.25, 0.25, 0.15625],
    ['soft-light', 0.25, 1, 0.5],
    ['darken', 0.25, 0.5, 0.25],
    ['lighten', 0.25, 0.5, 0.5],
    ['difference', 0.25, 1, 0.75],
    ['other' as 'normal', 0.25, 1, 1],
  ])('%s of %d and %d', (mode, base, blend, result) => {
    expect(blendChannel(base, blend, mode)).toBeCloseTo(result);
  });

  test('keeps the colour of whichever side is transparent', () => {
    const over = (pixel: number[], alpha: number, mode?: PersonalCanvasBlendMode) => {
      const data = Uint8Array.from(pixel);
      blendPixelOver(data, 0, 200, 100, 50, alpha, mode);
      return [...data];
    };
    // Over a fully transparent pixel the mode has no say: multiplying with its black would lose
    // the colour.
    expect(over([0, 0, 0, 0], 128, 'multiply')).toEqual([200, 100, 50, 128]);
    expect(over([9, 8, 7, 90], 0)).toEqual([9, 8, 7, 90]);
    expect(over([200, 100, 50, 255], 255, 'difference')).toEqual([0, 0, 0, 255]);
    expect(over([0, 0, 0, 255], 127.5)).toEqual([100, 50, 25, 255]);
  });
});

test('the clone stamp copies what lies at its sample point, and skips what lies outside', () => {
  const source = createPicture(8, 8, createRandom(1));
  const target = { width: 8, height: 8, data: new Uint8ClampedArray(256) };
  const mask = new Uint8Array(64).fill(255);
  expect(cloneStamp(target, source, mask, { x: 3, y: 3 }, { x: 3, y: 3 }).data).toEqual(source.data);
  const moved = cloneStamp(target, source, mask, { x: 6, y: 0 }, { x: 0, y: 0 });
  // The offset is 6 columns, so the first two pixels come from columns 6 and 7. The third would
  // need column 8; its alpha stays 0, where reading on into the next row would have made it
  // opaque.
  expect(moved.data.subarray(0, 8)).toEqual(source.data.subarray(24, 32));
  expect(moved.data[8 + 3]).toBe(0);
  expect(cloneStamp(target, source, mask, { x: 99, y: 0 }, { x: 0, y: 0 })).toEqual(target);
});

describe('the repair brush', () => {
  const [width, height] = [120, 90];
  // One stroke shared by the tests below. It has one byte a pixel, so a byte index of the picture
  // is shifted right by 2 to find its mask value.
  const { mask } = createStrokeMask(
    width,
    height,
    [
      { x: 40, y: 40 },
      { x: 80, y: 50 },
    ],
    { ...hard, size: 16, opacity: 100 },
  );

  test('takes a flaw out of a picture without leaving a trace', () => {
    const picture = createPicture(width, height, createRandom(7));
    // Clears alpha along with the colours in the flaw.
    const flawed = { ...picture, data: picture.data.map((value, index) => (mask[index >> 2] ? 0 : value)) };
    const repaired = repairBrush(flawed, mask, { sampleRadius: 12 });
    const errors = [...mask.keys()]
      .filter((pixel) => mask[pixel])
      .map((pixel) => Math.abs(repaired.data[pixel * 4]! - picture.data[pixel * 4]!));
    // The picture carries up to 10 levels of random noise that can't be recovered, so an exact
    // match is out of reach. Outside the mask each byte must be untouched.
    expect(Math.max(...errors)).toBeLessThan(25);
    expect(repaired.data.every((value, index) => mask[index >> 2] || value === picture.data[index])).toBe(true);
  });

  test('carries on an edge that runs through the flaw', () => {
    // The edge falls 0.3 rows a column and is at row 27 + 18 = 45 in column 60, right under the
    // centre of the dab.
    const isBelow = (pixel: number) => Math.floor(pixel / width) > 27 + 0.3 * (pixel % width);
    const picture = Uint8ClampedArray.from({ length: width * height * 4 }, (_, index) =>
      index % 4 === 3 ? 255 : isBelow(index >> 2) ? 200 : 60,
    );
    const dab = createStrokeMask(width, height, [{ x: 60, y: 45 }], { ...hard, size: 16, opacity: 100 }).mask;
    const flawed = { width, height, data: picture.map((value, index) => (dab[index >> 2] ? 255 : value)) };
    const repaired = repairBrush(flawed, dab, { sampleRadius: 12 });
    const wrong = [...dab.keys()].filter((pixel) => Math.abs(repaired.data[pixel * 4]! - picture[pixel * 4]!) > 30);
    // The dab covers about 200 pixels. A few beside the edge may land on the wrong side, but a
    // blurred or broken edge would give far more.
    expect(wrong.length).toBeLessThan(10);
  });

  test('keeps one colour exactly, also where nothing else is near', () => {
    const plain = { width, height, data: new Uint8ClampedArray(width * height * 4).fill(77) };
    const flawed = { ...plain, data: plain.data.map((value, index) => (mask[index >> 2] ? 200 : value)) };
    // The second radius is larger than the picture, so the search has to stop at its borders.
    for (const sampleRadius of [12, 500]) {
      expect(digest(repairBrush(flawed, mask, { sampleRadius }))).toBe(digest(plain));
    }
    // With the whole picture masked there is nothing to sample from, and the input comes back as
    // it is.
    const everything = new Uint8Array(mask.length).fill(1);
    expect(digest(repairBrush(flawed, everything, { sampleRadius: 12 }))).toBe(digest(flawed));
  });
});

test('the ring and the mean colour around a mask', () => {
  // The set pixel is the first of the second row. Diagonal neighbours count, and the missing ones
  // to its left must not wrap round to column 3.
  const mask = Uint8Array.from([0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0]);
  expect(maskOuterRing(mask, 4, 3)).toEqual([
    { x: 0, y: 0 },
    { x: 1, y: 0 },
    { x: 1, y: 1 },
    { x: 0, y: 2 },
    { x: 1, y: 2 },
  ]);
  const raster = { width: 2, height: 1, data: Uint8ClampedArray.from([100, 0, 0, 255, 9, 9, 9, 0]) };
  // The first point falls on pixel 0. The second is transparent and the third lies outside, so
  // neither pulls the mean away from 100; with no points at all the result is black.
  expect(
    averageColorAt(raster, [
      { x: 0.4, y: 0 },
      { x: 1, y: 0 },
      { x: 7, y: 0 },
    ]),
  ).toEqual([100, 0, 0]);
  expect(averageColorAt(raster, [])).toEqual([0, 0, 0]);
});
