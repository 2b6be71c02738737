/*
 * Encodes one picture of 300 by 200 pixels in six ways and reads the size back from the encoded
 * bytes. The size is found when the given type fits the bytes; a wrong type or bytes that stop
 * early give null.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { readImageHeaderSize } from '../../../../renderer/settings/personalization/readImageHeaderSize.ts';

const picture = sharp({ create: { width: 300, height: 200, channels: 4, background: '#0008' } });

test.each([
  ['PNG', 'image/png', () => picture.clone().png()],
  ['JPEG', 'image/jpeg', () => picture.clone().jpeg()],
  [
    'progressive JPEG',
    'image/jpeg',
    () =>
      picture
        .clone()
        .withExif({ IFD0: { Artist: 'a' } })
        .jpeg({ progressive: true }),
  ],
  ['WebP', 'image/webp', () => picture.clone().removeAlpha().webp()],
  ['lossless WebP', 'image/webp', () => picture.clone().removeAlpha().webp({ lossless: true })],
  ['transparent WebP', 'image/webp', () => picture.clone().webp()],
])('%s', async (_name, type, encode) => {
  const bytes = await encode().toBuffer();
  expect(readImageHeaderSize(bytes, type)).toEqual({ width: 300, height: 200 });
  // In a PNG these 20 bytes hold the width but stop before the height.
  expect(readImageHeaderSize(bytes.subarray(0, 20), type)).toBeNull();
  const otherType = type === 'image/png' ? 'image/jpeg' : 'image/png';
  expect(readImageHeaderSize(bytes, otherType)).toBeNull();
});
