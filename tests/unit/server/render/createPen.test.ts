/*
 * Checks the writing that is put on pictures, by drawing it and looking at the pixels. `createPen`
 * is given the paper, and the text it writes must contrast with it: dark on white, light on near
 * black.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { createPen } from '../../../../server/render/createPen.ts';
import { fromRaster, readRaster } from '../../../../server/render/Raster.ts';

test.each([
  { ground: '#fff', isInk: (value: number) => value < 128 },
  { ground: '#222', isInk: (value: number) => value > 128 },
])('writes Chinese that stands out on $ground, whatever fonts the machine has', async ({ ground, isInk }) => {
  const paper = await readRaster(sharp({ create: { width: 60, height: 60, channels: 3, background: ground } }));
  const write = await createPen(paper);
  const text = write({ text: '一', x: 30, base: 45, height: 40, anchor: 'middle' });
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="60" height="60">${text}</svg>`;
  const written = fromRaster(paper).composite([{ input: Buffer.from(svg) }]);
  // Reduced to one grey channel, so a row is 60 bytes and `y * 60` is where it starts.
  const { data } = await readRaster(
    sharp(await written.png().toBuffer())
      .greyscale()
      .extractChannel(0),
  );
  // Marks each of the 60 rows that has at least one pixel of ink. The character 一 is a single flat
  // stroke and should fill only a few of them.
  const rows = Array.from({ length: 60 }, (_, y) => data.subarray(y * 60, y * 60 + 60).some(isInk));
  // one stroke across: a box for an unknown character is as high as wide
  expect(rows.filter(Boolean).length).toBeGreaterThan(0);
  expect(rows.filter(Boolean).length).toBeLessThan(10);
});

test('leaves out the emoji that its font lacks', async () => {
  const write = await createPen(
    await readRaster(sharp({ create: { width: 9, height: 9, channels: 3, background: '#fff' } })),
  );
  // The angle brackets pin down the whole text: both emoji are gone, while the space and the ™
  // remain.
  expect(write({ text: '🔥年卡❤️ 5折™', x: 0, base: 9, height: 9, anchor: 'start' })).toContain('>年卡 5折™<');
});
