/*
 * Pins the exact output of the content-aware fill. Fourteen seeded pictures with masks are filled
 * in turn and hashed together, so a single changed byte in one of them changes the result. The
 * texture fill is also run with and without WebAssembly, and both ways must agree.
 */
import { createHash } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import { contentAwareFill } from '../../../../renderer/personal-canvas/engine/smart-fill/contentAwareFill.ts';
import { createPicture, createRandom } from './createPicture.ts';

/** Small pictures of all proportions, with strokes across them and their edges, half of them soft. */
const wounds = Array.from({ length: 14 }, (_, seed) => {
  // One generator feeds size, picture and spots in this order. An extra call anywhere would shift
  // all later values and with them the expected hashes.
  const random = createRandom(seed);
  const width = 40 + Math.floor(random() * 90);
  const height = 40 + Math.floor(random() * 60);
  const picture = createPicture(width, height, random);
  // With few colours many places look equally good, and with holes some can't be copied from.
  if (seed % 3 === 0) for (const [offset, value] of picture.data.entries()) picture.data[offset] = value & 0xc0;
  // Makes the top nine rows transparent. It comes after the colours are reduced, and seeds 0 and
  // 12 get both.
  if (seed % 4 === 0) for (let pixel = 0; pixel < width * 9; pixel += 1) picture.data[pixel * 4 + 3] = 0;
  const spots = Array.from({ length: 3 }, () => ({
    x: random() * width,
    y: random() * height,
    size: 3 + random() * 9,
  }));
  const mask = Uint8Array.from({ length: width * height }, (__, pixel) => {
    // Positive inside a circle and growing towards its centre; the largest of the three depths
    // joins the circles.
    const depths = spots.map(({ x, y, size }) => {
      const [dx, dy] = [(pixel % width) - x, Math.floor(pixel / width) - y];
      return size * size - dx * dx - dy * dy;
    });
    // Odd seeds give a soft rim, as a depth of 10 becomes 50. Even seeds multiply by 1000, so the
    // same depth is cut to 255 and the rim is hard.
    return Math.min(255, Math.max(0, Math.max(...depths) * (seed % 2 ? 5 : 1000)));
  });
  return { picture, mask };
});

/** A number for all the bytes: they are too many to be kept. */
async function fillAll(mode: 'smooth' | 'texture', patchRadius: number): Promise<string> {
  const hash = createHash('sha1');
  for (const { picture, mask } of wounds) {
    const filled = await contentAwareFill(picture, mask, mode, { patchRadius, maxImageFraction: 1 });
    hash.update(filled.data);
  }
  return hash.digest('hex');
}

// The hashes belong to exactly these inputs. A change to createPicture, createRandom or the wounds
// alters them too, even if the fill is the same as before.
test.each([
  ['smooth', 3, '07ee96d4fc9469556decdae4b3fe87ab66ec9a2a'],
  ['texture', 2, '8bad43e3c53cbb5ba4d82ca6649f51ce61882e7b'],
  ['texture', 3, 'b5ba0d88f92625cb1b709c6f04da3678f968376c'],
  ['texture', 5, 'b25455f66770045011814fb3cafc8a0209b06197'],
  ['texture', 8, '53e50dfcf487696a0ffe9eb5945923724b241e83'],
  ['texture', 12, '3c977ad20ea1bc59c6bc27c80d1783d275146769'],
  ['texture', 17, 'ce7fc2644cc4989acff8996c749f6c1c4eac5d9f'],
] as const)('a %s fill with radius %i gives the bytes that it always gave', async (mode, patchRadius, expected) => {
  expect(await fillAll(mode, patchRadius)).toBe(expected);
});

test('a texture fill is the same where WebAssembly is forbidden', async () => {
  const usual = await fillAll('texture', 4);
  vi.stubGlobal('WebAssembly', undefined);
  const plain = await fillAll('texture', 4);
  // The global is restored before the comparison, so a mismatch doesn't leave later tests without
  // WebAssembly.
  vi.unstubAllGlobals();
  expect(plain).toBe(usual);
});
