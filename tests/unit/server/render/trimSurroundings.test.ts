/*
 * Builds photos with sharp and checks that a blurred border is cut away, while a picture without
 * one comes back as the very same buffer.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { trimSurroundings } from '../../../../server/render/trimSurroundings.ts';
import { drawPackshot } from './packshot.ts';

test('leaves the photo of one that was widened with a blurred copy of itself', async () => {
  const photo = await drawPackshot(2); // 600 × 800
  expect(await trimSurroundings(photo)).toBe(photo);
  const surroundings = sharp(photo).resize(1424, 801).blur(20).modulate({ brightness: 0.9 });
  // 412 columns on the left of the 600 leave 412 on the right: 1424 in all.
  const widened = surroundings.composite([{ input: photo, left: 412, top: 0 }]).jpeg({ quality: 92 });
  const { width, height } = await sharp(await trimSurroundings(await widened.toBuffer())).metadata();
  // Blur and JPEG soften the edge, so losing up to nine columns passes, but a leftover border does
  // not.
  expect(width).toBeGreaterThan(590);
  expect(width).toBeLessThanOrEqual(600);
  expect(height).toBeGreaterThan(770);
});

test.each([5, 24])('leaves a picture %i pixels wide whole', async (width) => {
  const tiny = await sharp(await drawPackshot())
    .resize(width)
    .png()
    .toBuffer();
  expect(await trimSurroundings(tiny)).toBe(tiny);
});
