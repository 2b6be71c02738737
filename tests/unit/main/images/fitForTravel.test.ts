/*
 * Gives one PNG ever tighter byte limits and checks which format comes back, that it fits, and how
 * far the decoded pixels have moved from the original.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { fitForTravel } from '../../../../main/images/fitForTravel.ts';

/**
 * Noise keeps the picture from compressing to almost nothing, so that the limits really force a
 * change of format.
 */
const noise = { type: 'gaussian', mean: 128, sigma: 20 } as const;
const opaque = sharp({ create: { width: 400, height: 300, channels: 3, background: '#888', noise } }).blur(1);
/**
 * Erases a square in the middle, which leaves transparent pixels that a JPEG could not hold.
 */
const cutOut = opaque.clone().composite([{ input: await makeHole(), blend: 'dest-out' }]);

function makeHole(): Promise<Buffer> {
  return sharp({ create: { width: 100, height: 100, channels: 4, background: '#000' } })
    .png()
    .toBuffer();
}

test.each([
  ['stays as it is when it fits', opaque, 1, 'image/png', 0],
  ['loses nothing while that is possible', opaque, 0.9, 'image/webp', 0],
  ['becomes the best JPEG that fits', opaque, 0.6, 'image/jpeg', 3],
  ['stays cut out', cutOut, 0.4, 'image/webp', 12],
] as const)('a finished picture %s', async (_, picture, share, mimeType, greatestLoss) => {
  const bytes = await picture.clone().ensureAlpha().png().toBuffer();
  const maximumBytes = Math.round(share * bytes.length);
  const fitted = await fitForTravel({ bytes, mimeType: 'image/png', extension: 'png' }, maximumBytes);
  expect(fitted.mimeType).toBe(mimeType);
  expect(fitted.bytes.length).toBeLessThanOrEqual(maximumBytes);
  const [before, after] = await Promise.all(
    [bytes, fitted.bytes].map((file) => sharp(file).ensureAlpha().raw().toBuffer()),
  );
  const losses = after!.map((value, offset) => Math.abs(value - before![offset]!));
  expect(losses.reduce((sum, loss) => sum + loss) / losses.length).toBeLessThanOrEqual(greatestLoss);
  // Each fourth value is alpha (offsets 3, 7 and so on) and must be exact, even where colours may
  // lose something.
  expect(losses.every((loss, offset) => offset % 4 < 3 || loss === 0)).toBe(true);
});
