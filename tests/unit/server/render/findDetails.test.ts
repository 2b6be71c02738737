/*
 * Draws small SVG products and checks which close-ups findDetails picks from them: lettering has
 * to fit whole into its window, a plain surface yields nothing, and a spot has to lie on the
 * product itself.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { type Detail, findDetails } from '../../../../server/render/findDetails.ts';
import { readRaster } from '../../../../server/render/Raster.ts';

const draw = (shapes: string) =>
  readRaster(
    sharp(
      Buffer.from(
        `<svg xmlns="http://www.w3.org/2000/svg" width="600" height="900"><rect width="600" height="900" rx="40" fill="#7a9cb8"/>${shapes}</svg>`,
      ),
    ),
  );
const windows = [0, 1, 2].map(() => ({ width: 240, height: 200, share: 0.4 }));

test('cuts no name, and shows nothing of a plain product', async () => {
  const letters = [250, 290, 330].map(
    (x) => `<path d="M${x} 430v50M${x + 14} 430v50" stroke="#fff" stroke-width="8"/>`,
  );
  const [{ part }] = (await findDetails(await draw(letters.join('')), windows, [0.5])) as [Detail];
  const { left, top, width, height } = part;
  // With their strokes of 8 the letters reach from 246 to 348 across and from 430 to 480 down, so
  // the part has to enclose that box.
  expect([left < 246, left + width > 348, top < 430, top + height > 480]).toEqual([true, true, true, true]);
  expect(await findDetails(await draw(''), windows, [0.1, 0.5, 0.9])).toEqual([]);
});

test('points to spots that the product covers', async () => {
  const ring = await readRaster(
    sharp(
      Buffer.from(
        '<svg xmlns="http://www.w3.org/2000/svg" width="600" height="600"><circle cx="300" cy="300" r="250" fill="none" stroke="#345" stroke-width="90"/></svg>',
      ),
    ),
  );
  // The ring covers radii 205 to 295, which leaves its middle transparent. A spot in the centre of
  // a window could therefore miss the product.
  for (const { spot } of await findDetails(ring, windows, [0.1, 0.5, 0.9])) {
    const at = Math.floor(spot.y * 600) * 600 + Math.floor(spot.x * 600);
    expect(ring.data[at * 4 + 3]).toBe(255);
  }
});
