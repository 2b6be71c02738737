/*
 * Runs the magic wand over a row of five pixels whose third differs and so parts the others into
 * two pairs.
 */
import { expect, test } from 'vitest';
import { createRaster } from '../../../renderer/personal-canvas/engine/pixels/RasterImage.ts';
import { magicWandMask } from '../../../unused/magicWandMask.ts';

test('the magic wand takes what is connected, or all that looks alike', () => {
  const raster = createRaster(5, 1);
  // Four bytes a pixel, so offset 8 is the third one.
  raster.data.set([9, 9, 9, 255], 8);
  expect([...magicWandMask(raster, { x: 0, y: 0 }, { tolerance: 0 })]).toEqual([255, 255, 0, 0, 0]);
  // This point lies outside the picture and still selects.
  expect([...magicWandMask(raster, { x: -4, y: 9 }, { tolerance: 0, contiguous: false })]).toEqual([
    255, 255, 0, 255, 255,
  ]);
});
