/*
 * Looks at what borders on a mask: which pixels touch it, whether they are all fully transparent,
 * and what colour they have on average. The ring is found by scanning the mask's bounding box,
 * widened by one pixel and cut off at the picture's edges.
 */
import { maskBoundingBox, type CoverageMask } from '../pixels/CoverageMask.ts';
import type { CanvasPoint } from '../document/PersonalCanvasDocument.ts';
import type { RasterImage } from '../pixels/RasterImage.ts';

/** The unselected pixels that touch the mask, row by row. */
export function maskOuterRing(mask: CoverageMask, width: number, height: number): CanvasPoint[] {
  const box = maskBoundingBox(mask, width, height);
  if (!box) return [];
  const ring: CanvasPoint[] = [];
  // The box ends before x + width, so this is already the column beyond it: a box at 3 with width
  // 2 is scanned from 2 to 5.
  const right = Math.min(width - 1, box.x + box.width);
  const bottom = Math.min(height - 1, box.y + box.height);
  for (let y = Math.max(0, box.y - 1); y <= bottom; y += 1) {
    for (let x = Math.max(0, box.x - 1); x <= right; x += 1) {
      if (mask[y * width + x] === 0 && touchesMask(mask, width, height, x, y)) ring.push({ x, y });
    }
  }
  return ring;
}

/**
 * Diagonal neighbours count too, so the ring has no gaps at corners.
 */
function touchesMask(mask: CoverageMask, width: number, height: number, x: number, y: number): boolean {
  const right = Math.min(width - 1, x + 1);
  const bottom = Math.min(height - 1, y + 1);
  for (let row = Math.max(0, y - 1); row <= bottom; row += 1) {
    for (let column = Math.max(0, x - 1); column <= right; column += 1) {
      if (mask[row * width + column]! > 0) return true;
    }
  }
  return false;
}

/** As for a speck beside a cut-out product: there is nothing to fill it from. */
export function isSurroundedByNothing({ width, height, data }: RasterImage, mask: CoverageMask): boolean {
  const ring = maskOuterRing(mask, width, height);
  // An empty ring, from an empty mask or one over the whole picture, answers false; every() alone
  // would say true.
  return ring.length > 0 && ring.every(({ x, y }) => data[(y * width + x) * 4 + 3] === 0);
}

/** The mean red, green and blue at the points, weighted by alpha. */
export function averageColorAt(raster: RasterImage, points: readonly CanvasPoint[]): [number, number, number] {
  const sums: [number, number, number] = [0, 0, 0];
  let total = 0;
  for (const point of points) {
    const x = Math.round(point.x);
    const y = Math.round(point.y);
    if (x < 0 || y < 0 || x >= raster.width || y >= raster.height) continue;
    const offset = (y * raster.width + x) * 4;
    // Faint pixels count less: 200 at full alpha and 100 at alpha 51 average to 220 / 1.2, about
    // 183.
    const weight = raster.data[offset + 3]! / 255;
    total += weight;
    for (let channel = 0; channel < 3; channel += 1) sums[channel]! += raster.data[offset + channel]! * weight;
  }
  return total > 0 ? [sums[0] / total, sums[1] / total, sums[2] / total] : sums;
}
