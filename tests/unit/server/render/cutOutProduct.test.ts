import sharp from 'sharp';
import { expect, test } from 'vitest';
import { cutOutProduct } from '../../../../server/render/cutOutProduct.ts';
import { drawPackshot } from './packshot.ts';

test('frees a product from its backdrop: without its shadow, open at the handle, with its white label', async () => {
  const { product, place, shadow } = (await cutOutProduct(await drawPackshot(3), 400))!;
  const coverAt = (x: number, y: number) =>
    x < place.left ? 0 : product.data[((y - place.top) * product.width + x - place.left) * 4 + 3];
  const cover = {
    body: coverAt(140, 140),
    label: coverAt(145, 210),
    handle: coverAt(240, 200),
    hole: coverAt(218, 200),
  };
  expect(cover).toEqual({ body: 255, label: 255, handle: 255, hole: 0 });
  expect(place.top + place.height).toBeLessThan(324);
  // no rim of the backdrop along the edge at 90
  const rows = Array.from({ length: 180 }, (_, index) => 120 + index);
  expect(rows.filter((y) => [86, 87, 88].some((x) => coverAt(x, y)! > 60)).length).toBeLessThan(18);

  const { data, width } = shadow!.darkness;
  const darknessAt = (x: number, y: number) =>
    data[Math.round((y * width) / 300) * width + Math.round((x * width) / 300)]!;
  expect(darknessAt(225, 318)).toBeGreaterThan(darknessAt(225, 100) + 20);
});

/** A jug as newcomers photograph it, on a table of the given colours. */
async function drawSnapshot(body: string, table: [string, string]): Promise<Buffer> {
  const boards = Array.from(
    { length: 20 },
    (_, board) => `<rect y="${board * 40}" width="800" height="40" fill="${table[board % 2]}"/>`,
  );
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="800" height="800">${boards.join('')}
    <circle cx="500" cy="400" r="70" fill="none" stroke="${body}" stroke-width="28"/>
    <rect x="280" y="240" width="220" height="330" rx="14" fill="${body}"/>
  </svg>`;
  const grain = { type: 'gaussian', mean: 128, sigma: 4 } as const;
  const noise = sharp({ create: { width: 800, height: 800, channels: 3, background: '#808080', noise: grain } });
  return sharp(Buffer.from(drawing))
    .flatten()
    .composite([{ input: await noise.png().toBuffer(), blend: 'soft-light' }])
    .jpeg()
    .toBuffer();
}

test('frees a product from a wooden table, and gives none rather than a scrap', async () => {
  const { product, place } = (await cutOutProduct(await drawSnapshot('#2f5d8a', ['#b98a5e', '#c79a6d']), 800))!;
  const coverAt = (x: number, y: number) => product.data[((y - place.top) * product.width + x - place.left) * 4 + 3];
  expect([coverAt(390, 400), coverAt(568, 400), coverAt(528, 400), coverAt(540, 250)]).toEqual([255, 255, 0, 0]);
  expect(await cutOutProduct(await drawSnapshot('#c09264', ['#b98a5e', '#c79a6d']), 800)).toBeUndefined();
});

test('leaves a dark shadow on the table', async () => {
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="800" height="800">
    <rect width="800" height="800" fill="#cfcac3"/>
    <filter id="soft"><feGaussianBlur stdDeviation="7"/></filter>
    <path d="M300 640H500L700 560H520z" opacity=".5" filter="url(#soft)"/>
    <linearGradient id="round"><stop stop-color="#2f6aa8"/><stop offset=".3" stop-color="#4b8ccd"/><stop offset="1" stop-color="#1d4a7c"/></linearGradient>
    <path d="M290 250V620Q400 670 510 620V250z" fill="url(#round)"/>
    <ellipse cx="400" cy="250" rx="110" ry="28" fill="#27588c"/>
  </svg>`;
  const { place } = (await cutOutProduct(await sharp(Buffer.from(drawing)).jpeg().toBuffer(), 800))!;
  expect(place.left + place.width).toBeLessThan(520); // the shadow reaches to 700
});
