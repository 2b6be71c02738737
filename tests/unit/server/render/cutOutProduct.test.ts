import { expect, test } from 'vitest';
import { cutOutProduct } from '../../../../server/render/cutOutProduct.ts';
import { drawPackshot } from './packshot.ts';

test('frees a product from its backdrop: without its shadow, open at the handle, with its white label', async () => {
  const { product, place, shadow } = (await cutOutProduct(await drawPackshot(3), 400))!;
  const coverAt = (x: number, y: number) => product.data[((y - place.top) * product.width + x - place.left) * 4 + 3];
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
