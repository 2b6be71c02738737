/*
 * Finds the area that changed between two rasters, comparing a whole pixel at a time and returning
 * null if they are equal.
 */
import type { CanvasRect } from '../document/PersonalCanvasDocument.ts';
import type { RasterImage } from './RasterImage.ts';

/** The rect around all pixels in which two pictures of one size differ. */
export function findDifference(a: RasterImage, b: RasterImage): CanvasRect | null {
  const { width, height } = a;
  // Any differing byte counts, even a colour under zero alpha. Both buffers must start at a
  // multiple of 4 bytes.
  const [before, after] = [a, b].map(({ data }) => new Uint32Array(data.buffer, data.byteOffset, data.length / 4));
  let [left, top, right, bottom] = [width, height, 0, 0];
  for (let y = 0, pixel = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1, pixel += 1) {
      if (before![pixel] === after![pixel]) continue;
      left = Math.min(left, x);
      right = Math.max(right, x + 1);
      top = Math.min(top, y);
      bottom = y + 1;
    }
  }
  return right > left ? { x: left, y: top, width: right - left, height: bottom - top } : null;
}
