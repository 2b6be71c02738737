/*
 * Checks how a product is separated from its photo, using drawings whose true outline is known. A
 * cut consists of the product's pixels with alpha, its place in the photo, and in some cases a map
 * of the shadow. The early tests probe single points; the later ones compare whole outlines
 * through `measureError`. Throughout, giving no cut is acceptable where the product can't be told
 * apart, but a bad cut is not.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { cutOutProduct } from '../../../../server/render/cutOutProduct.ts';
import { drawPackshot } from './packshot.ts';

test('frees a product from its backdrop: without its shadow, open at the handle, with its white label', async () => {
  const { product, place, shadow } = (await cutOutProduct(await drawPackshot(3), 400))!;
  // Turns a point of the photo into one of the cut and reads its alpha, the fourth byte of a
  // pixel. Were the cut 170 wide and placed at (90, 100), the point (140, 140) would be pixel 40 ×
  // 170 + 50 = 6850, with its alpha in byte 27,403. Points left of the cut need the check, as
  // their index would land in the row above.
  const coverAt = (x: number, y: number) =>
    x < place.left ? 0 : product.data[((y - place.top) * product.width + x - place.left) * 4 + 3];
  const cover = {
    body: coverAt(140, 140),
    label: coverAt(145, 210),
    handle: coverAt(240, 200),
    hole: coverAt(218, 200),
  };
  expect(cover).toEqual({ body: 255, label: 255, handle: 255, hole: 0 });
  // The cut ends above 324, so the shadow under the foot isn't part of the product.
  expect(place.top + place.height).toBeLessThan(324);
  // no rim of the backdrop along the edge at 90
  const rows = Array.from({ length: 180 }, (_, index) => 120 + index);
  // Of 180 rows, fewer than 18 may have a visible pixel just outside the edge.
  expect(rows.filter((y) => [86, 87, 88].some((x) => coverAt(x, y)! > 60)).length).toBeLessThan(18);

  const { data, width } = shadow!.darkness;
  // The shadow map has a resolution of its own, so points on the 300 wide photo are scaled to it.
  // In a map 150 wide, (225, 318) would be column 113 of row 159.
  const darknessAt = (x: number, y: number) =>
    data[Math.round((y * width) / 300) * width + Math.round((x * width) / 300)]!;
  // Compares a point near the foot with one high up on the same column, so an evenly dark map
  // would fail.
  expect(darknessAt(225, 318)).toBeGreaterThan(darknessAt(225, 100) + 20);
});

test('frees a product from a photo on an empty canvas, and keeps one that is free already', async () => {
  const onCanvas = (picture: Buffer) =>
    sharp(picture).extend({ left: 80, top: 50, background: '#0000' }).png().toBuffer();
  const photo = await drawPackshot(3);
  const { product, place } = (await cutOutProduct(photo, 2000))!;
  const moved = (await cutOutProduct(await onCanvas(photo), 2000))!;
  // The canvas adds 80 on the left and 50 on top. Getting exactly these back means that the place
  // is counted from the corner of the canvas, not from that of the photo on it.
  expect([moved.place.left - place.left, moved.place.top - place.top]).toEqual([80, 50]);
  expect([moved.place.width, moved.place.height]).toEqual([place.width, place.height]);
  const free = await sharp(product.data, { raw: product }).png().toBuffer();
  // A product that is already free must come back byte for byte, with no second trimming of its
  // edges.
  expect((await cutOutProduct(await onCanvas(free), 2000))!.product.data.equals(product.data)).toBe(true);
});

test('keeps the pale rim of a cup, whose inside is clearer', async () => {
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="1200" height="1200">
    <linearGradient id="ground" x2=".3" y2="1"><stop stop-color="#dad7d2"/><stop offset="1" stop-color="#cfccc7"/></linearGradient>
    <rect width="1200" height="1200" fill="url(#ground)"/>
    <path d="M300 400V880Q600 980 900 880V400z" fill="#c98f4e"/>
    <ellipse cx="600" cy="400" rx="300" ry="100" fill="#dad5c7"/>
    <ellipse cx="600" cy="400" rx="288" ry="91" fill="#cdc6b4"/>
  </svg>`;
  const { place } = (await cutOutProduct(await sharp(Buffer.from(drawing)).jpeg({ quality: 95 }).toBuffer(), 1200))!;
  // The rim's ellipse reaches up to 400 − 100 = 300, the inside only to 400 − 91 = 309. A cut that
  // took the inside for the whole would be 9 off and fail the limit of 6.
  expect(Math.abs(place.top - 300)).toBeLessThan(6);
});

test('leaves no line in the shadow where a cord lay', async () => {
  const cord = `<svg xmlns="http://www.w3.org/2000/svg" width="900" height="1200"><path d="M600 930Q700 960 880 940" fill="none" stroke="#222" stroke-width="9"/></svg>`;
  const photo = sharp(await drawPackshot(3)).composite([{ input: Buffer.from(cord) }]);
  const { data, width } = (await cutOutProduct(await photo.jpeg().toBuffer(), 900))!.shadow!.darkness;
  const column = Math.round(width * 0.85);
  // Reads 30 neighbouring rows in one column. Both are given as shares of the width, so they fit
  // whatever resolution the shadow map has.
  const rows = Array.from({ length: 30 }, (_, row) => data[(Math.round(width * 1.03) - 15 + row) * width + column]!);
  // A leftover of the cord would show as a jump between neighbouring rows, while a soft shadow
  // changes by small steps.
  const steps = rows.slice(1).map((value, at) => Math.abs(value - rows[at]!));
  expect(Math.max(...steps)).toBeLessThan(6);
});

/** A jug as newcomers photograph it, on a table of the given colours. */
async function drawSnapshot(body: string, table: [string, string]): Promise<Buffer> {
  // Twenty boards of 40 fill the height of 800, in alternating colours, so the backdrop has edges
  // of its own.
  const boards = Array.from(
    { length: 20 },
    (_, board) => `<rect y="${board * 40}" width="800" height="40" fill="${table[board % 2]}"/>`,
  );
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="800" height="800">${boards.join('')}
    <circle cx="500" cy="400" r="70" fill="none" stroke="${body}" stroke-width="28"/>
    <rect x="280" y="240" width="220" height="330" rx="14" fill="${body}"/>
  </svg>`;
  // The noise is centred on middle grey, which soft light leaves unchanged, so it adds grain
  // without shifting the colours.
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
  // The points lie on the body, on the handle, in the hole of the handle and on the table. The
  // handle is a ring of radius 56 to 84 around (500, 400), so 568 is on it and 528 is inside its
  // opening.
  expect([coverAt(390, 400), coverAt(568, 400), coverAt(528, 400), coverAt(540, 250)]).toEqual([255, 255, 0, 0]);
  // This body's colour lies between those of the two boards in every channel, so colour hardly
  // tells it from the table, and no cut is the right answer.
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
  // The jar ends at 510, which leaves 10 pixels of tolerance.
  expect(place.left + place.width).toBeLessThan(520); // the shadow reaches to 700
});

/**
 * Shades a body from one side to the other, lightest at 30 percent. The id is the same for every
 * product, which works because each drawing contains just one of them.
 */
const round = (from: string, to: string) =>
  `<linearGradient id="round"><stop stop-color="${from}"/><stop offset=".3" stop-color="${to}"/><stop offset="1" stop-color="${from}"/></linearGradient>`;
const products = {
  kettle: `${round('#1c1b1a', '#4a4744')}<path d="M310 330C330 170 470 170 490 330" fill="none" stroke="#2a2826" stroke-width="13"/>
    <path d="M300 330H500L540 560Q400 600 260 560z" fill="url(#round)"/>`,
  flask: `${round('#8f4a1c', '#d98a45')}<rect x="370" y="180" width="60" height="90" rx="12" fill="#262320"/>
    <path d="M360 265H440L500 340V590Q400 620 300 590V340z" fill="url(#round)"/><rect x="330" y="400" width="140" height="120" fill="#f3f0ea"/>`,
  jar: `${round('#c9c4ba', '#f4f1ea')}<path d="M270 330V580Q400 625 530 580V330z" fill="url(#round)"/>
    <ellipse cx="400" cy="330" rx="130" ry="34" fill="#e9e5dc"/><ellipse cx="400" cy="332" rx="112" ry="26" fill="#b3ada2"/>`,
  lamp: `${round('#a8402f', '#d9664f')}<rect x="392" y="300" width="16" height="270" fill="#aeaca8"/>
    <path d="M330 180H470L530 350Q400 375 270 350z" fill="url(#round)"/><ellipse cx="400" cy="580" rx="95" ry="26" fill="#f1eee8"/>`,
};
const tables = {
  wood: '<rect width="800" height="800" fill="#b98a5e"/><path d="M0 130H800M0 330H800M0 530H800M0 730H800" stroke="#8c6540" stroke-width="5"/>',
  cloth: `<pattern id="cloth" width="90" height="90" patternUnits="userSpaceOnUse"><rect width="90" height="90" fill="#eee9e1"/><rect width="45" height="90" fill="#5b7fa6" opacity=".5"/><rect width="90" height="45" fill="#5b7fa6" opacity=".5"/></pattern><rect width="800" height="800" fill="url(#cloth)"/>`,
  grey: '<rect width="800" height="800" fill="#b4b2ae"/><rect y="380" width="800" height="420" fill="#9b9894"/>',
};

/** How much of a product its cut gets wrong, as a share; undefined when it isn't cut. The shadow around its foot is dark. */
async function measureError(product: string, table: string): Promise<number | undefined> {
  const size = 'xmlns="http://www.w3.org/2000/svg" width="800" height="800"';
  const shadow =
    '<filter id="soft"><feGaussianBlur stdDeviation="9"/></filter><ellipse cx="450" cy="586" rx="190" ry="24" opacity=".6" filter="url(#soft)"/>';
  // The shadow is drawn over the table but under the product, so it darkens only the surroundings.
  // The slight blur and the JPEG soften the edges as a camera would.
  const photo = sharp(Buffer.from(`<svg ${size}>${table}${shadow}${product}</svg>`))
    .flatten()
    .blur(0.7)
    .jpeg();
  const cut = await cutOutProduct(await photo.toBuffer(), 800);
  if (!cut) return undefined;
  // The product drawn alone on nothing: its alpha is the true outline that the cut is measured
  // against.
  const truth = await sharp(Buffer.from(`<svg ${size}>${product}</svg>`))
    .extractChannel(3)
    .raw()
    .toBuffer();
  const {
    product: { data, width, height },
    place,
  } = cut;
  let [all, wrong] = [0, 0];
  // Goes through all pixels of the 800 × 800 photo. Index 240,390 is x 390 and y 300; for a cut
  // placed at (300, 200) that is its point (90, 100). Whatever lies outside the cut counts as
  // removed.
  truth.forEach((cover, at) => {
    const [x, y] = [(at % 800) - place.left, Math.floor(at / 800) - place.top];
    const isIn = x >= 0 && y >= 0 && x < width && y < height && data[(y * width + x) * 4 + 3]! > 127;
    if (cover > 127) all++;
    // Counts missing and surplus pixels alike, relative to the product's area. For a product of
    // 50,000 pixels, 900 missing and 350 surplus give 1250 / 50,000 = 0.025. With much backdrop
    // left in, the share can exceed 1.
    if (cover > 127 !== isIn) wrong++;
  });
  return wrong / all;
}

// Each with the number of tables that it is surely cut on.
test.each([
  ['kettle', 1],
  ['flask', 1],
  ['jar', 2],
  ['lamp', 1],
] as const)('cuts a %s on tables cleanly or not at all', async (name, least) => {
  const errors: (number | undefined)[] = [];
  for (const table of Object.values(tables)) errors.push(await measureError(products[name], table));
  const sold = errors.filter((error) => error !== undefined);
  // The worst cut decides, not the average. With no cut at all, `Math.max()` gives -Infinity and
  // this passes, so the next line is needed to demand a minimum number of cuts.
  expect(Math.max(...sold)).toBeLessThan(0.025);
  expect(sold.length).toBeGreaterThanOrEqual(least);
});

/**
 * The ring has an outer radius of 200 and an inner one of 160, so its opening is larger than its
 * metal. Leaving the paper inside would by itself give an error of about 25,600 / 14,400 ≈ 1.8,
 * far over the limit.
 */
const paperProducts = {
  'bottle with a black cap': `${round('#5a2f16', '#b0683a')}<rect x="345" y="130" width="110" height="80" fill="#222"/>
    <rect x="300" y="200" width="200" height="385" rx="36" fill="url(#round)"/><rect x="315" y="320" width="170" height="170" fill="#fff"/>`,
  'vase above its shadow': `${round('#35608f', '#5f8fc4')}<path d="M350 200H450V290C580 400 540 585 400 585S220 400 350 290z" fill="url(#round)"/>`,
  'open ring': `${round('#8a6420', '#f6dd94')}<path fill="url(#round)" fill-rule="evenodd" d="M400 185a200 200 0 1 0 .1 0zM400 225a160 160 0 1 1 -.1 0z"/>`,
};

// Each with the number of papers that it is surely cut from.
test.each([
  ['bottle with a black cap', 3],
  ['vase above its shadow', 3],
  ['open ring', 1],
] as const)('cuts a %s from plain paper', async (name, least) => {
  const errors: (number | undefined)[] = [];
  for (const paper of ['#f6f5f2', '#e6dac6', '#b9cfe2']) {
    errors.push(await measureError(paperProducts[name], `<rect width="800" height="800" fill="${paper}"/>`));
  }
  const sold = errors.filter((error) => error !== undefined);
  // Twice the share of error that is allowed on the tables.
  expect(Math.max(...sold)).toBeLessThan(0.05);
  expect(sold.length).toBeGreaterThanOrEqual(least);
});

test('gives none when the product goes on beyond the photo', async () => {
  const whole = sharp(await drawPackshot(3));
  // Keeps only the top 700 rows, so the lower edge of the photo runs through the product.
  const part = await whole.extract({ left: 0, top: 0, width: 900, height: 700 }).jpeg().toBuffer();
  // A product without its foot would be a misleading cut, so the answer is undefined.
  expect(await cutOutProduct(part, 900)).toBeUndefined();
});
