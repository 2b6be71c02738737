/*
 * Scores the pixels of a copy at most 40 pixels a side by cover and contrast, slides a window of
 * the part's size over it near the wished height, and scales the best place back.
 */
import type { Place, Size } from './pictureSize.ts';
import { fromRaster, type Raster, readRaster } from './Raster.ts';

/** The part of a product, of the given size and about at the given height, that shows most of it and most detail. */
export async function findDetail(product: Raster, part: Size, height: number): Promise<Place> {
  const small = await readRaster(fromRaster(product).resize(40, 40, { fit: 'inside' }));
  const scale = small.width / product.width;
  const interest = Array.from({ length: small.width * small.height }, (_, at) => {
    const [here, beside, below] = [at * 4, (at + 1) * 4, (at + small.width) * 4];
    const cover = small.data[here + 3]! / 255;
    // Below the last row there is no pixel, so its own green stands in and the difference is 0.
    const green = (pixel: number) => small.data[pixel + 1] ?? small.data[here + 1]!;
    // The 40 lets plain covered surface count too; fully transparent pixels add nothing.
    return cover * (40 + Math.abs(green(here) - green(beside)) + Math.abs(green(here) - green(below)));
  });

  const [width, rows] = [Math.max(1, Math.round(part.width * scale)), Math.max(1, Math.round(part.height * scale))];
  const middle = height * small.height - rows / 2;
  // At height 0.5, with 40 rows and a part of 10, middle is 15 and tops run from 11 to 19.
  const [highest, lowest] = [middle - 4, middle + 4].map((top) =>
    Math.round(Math.min(small.height - rows, Math.max(0, top))),
  );
  let best = { sum: -1, left: 0, top: 0 };
  for (let top = highest!; top <= lowest!; top++) {
    for (let left = 0; left <= small.width - width; left++) {
      let sum = 0;
      for (let y = top; y < top + rows; y++)
        for (let x = left; x < left + width; x++) sum += interest[y * small.width + x]!;
      if (sum > best.sum) best = { sum, left, top };
    }
  }
  // Rounding while scaling back could push the part past the far edge.
  return {
    left: Math.min(product.width - part.width, Math.round(best.left / scale)),
    top: Math.min(product.height - part.height, Math.round(best.top / scale)),
    ...part,
  };
}
