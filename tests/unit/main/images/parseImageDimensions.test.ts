/*
 * Checks that the size is found in the leading bytes of PNG, JPEG and several kinds of WebP, and
 * that an incomplete header or a zero gives null.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { parseImageDimensions } from '../../../../main/images/parseImageDimensions.ts';

const draw = (alpha = 1) =>
  sharp({ create: { width: 301, height: 200, channels: 4, background: { r: 9, g: 9, b: 9, alpha } } });

test.each([
  ['a PNG', draw().png()],
  ['a progressive JPEG with EXIF and a colour profile', draw().withMetadata().jpeg({ progressive: true })],
  ['a lossy WebP', draw().flatten().webp()],
  ['a lossless WebP', draw().flatten().webp({ lossless: true })],
  ['an extended WebP', draw(0.5).withMetadata().webp()],
])('the size of %s stands in its header', async (_name, picture) => {
  const bytes = await picture.toBuffer();
  expect(parseImageDimensions(bytes)).toEqual({ width: 301, height: 200 });
  // In a PNG the width ends at byte 20 and the height follows, so this cut falls between them.
  expect(parseImageDimensions(bytes.subarray(0, 20))).toBeNull();
});

test('a size of nothing is no size', async () => {
  const bytes = await draw().png().toBuffer();
  // The width follows 8 bytes of signature, 4 of length and 4 of chunk type.
  bytes.writeUInt32BE(0, 16);
  expect(parseImageDimensions(bytes)).toBeNull();
});
