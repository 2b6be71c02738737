/*
 * Recomputes the coverage of pixels along the edge of a mask from the colours of the picture. For
 * each such pixel, the mean colours of the selected and unselected pixels around it are compared
 * with its own, and the resulting likeness is blended with the old coverage. Other pixels are
 * copied as they are, until a final blur smooths the whole mask.
 */
import { clamp } from '../../../../shared/clamp.ts';
import { blurMask } from '../pixels/blurMask.ts';
import { assertMask, type CoverageMask } from '../pixels/CoverageMask.ts';
import { type PixelOperationHooks, stopIfCancelled } from '../pixels/PixelOperationHooks.ts';
import { assertRaster, type RasterImage } from '../pixels/RasterImage.ts';
import { neighbourOffsets } from '../smart-fill/SmartFillState.ts';

const rowsPerCheck = 32;

export interface RefineOptions extends PixelOperationHooks {
  radius?: number;
  strength?: number;
  contrast?: number;
  smoothRadius?: number;
}

/** Moves the edge of a selection onto the edge in the picture, by the colours on both sides of it. */
export function refineSelectionEdge(
  raster: RasterImage,
  mask: CoverageMask,
  options: RefineOptions = {},
): CoverageMask {
  assertRaster(raster);
  const { width, height, data } = raster;
  assertMask(mask, width, height);
  const radius = clamp(Math.round(options.radius ?? 4), 1, 12);
  const strength = clamp(options.strength ?? 0.82, 0, 1);
  // Staying below 0.5 keeps the divisor `1 - 2 * contrast` positive.
  const contrast = clamp(options.contrast ?? 0.18, 0, 0.49);
  // Results go to a copy while the sides are read from `mask`, so a refined pixel can't influence
  // the ones after it.
  const refined = new Uint8Array(mask);
  for (let y = 0; y < height; y += 1) {
    if (y % rowsPerCheck === 0) {
      stopIfCancelled(options);
      options.onProgress?.(y / Math.max(1, height));
    }
    for (let x = 0; x < width; x += 1) {
      if (!isEdgePixel(mask, width, height, x, y)) continue;
      const likeness = compareSides(raster, mask, x, y, radius);
      if (likeness === null) continue;
      // Stretches the middle of the range: with a contrast of 0.18, a likeness up to 0.18 gives 0,
      // 0.5 stays 0.5 and 0.82 or more gives 1.
      const inside = clamp((likeness - contrast) / Math.max(1e-6, 1 - 2 * contrast), 0, 1);
      const pixel = y * width + x;
      const covered = mask[pixel]! / 255;
      const opaque = data[pixel * 4 + 3]! / 255;
      // At strength 0.82, a fully covered opaque pixel with `inside` 0.5 gets 0.18 + 0.41 = 0.59,
      // stored as 150. Transparency lowers only the share taken from the picture.
      refined[pixel] = Math.round((covered * (1 - strength) + inside * strength * opaque) * 255);
    }
  }
  options.onProgress?.(0.92);
  const smoothRadius = clamp(options.smoothRadius ?? 1.5, 0, 8);
  const result = smoothRadius > 0 ? blurMask(refined, width, height, smoothRadius) : refined;
  options.onProgress?.(1);
  return result;
}

function isEdgePixel(mask: CoverageMask, width: number, height: number, x: number, y: number): boolean {
  const pixel = y * width + x;
  const value = mask[pixel]!;
  if (value > 0 && value < 255) return true;
  // Between fully covered and empty pixels the edge is a change of side at 128, so the pixels on
  // both sides of it are refined.
  const isOtherSide = (neighbour: number): boolean => mask[neighbour]! >= 128 !== value >= 128;
  return (
    (x > 0 && isOtherSide(pixel - 1)) ||
    (x < width - 1 && isOtherSide(pixel + 1)) ||
    (y > 0 && isOtherSide(pixel - width)) ||
    (y < height - 1 && isOtherSide(pixel + width))
  );
}

/** From 0 for a pixel that looks like the outside near it to 1 for the inside; null when only one side is near. */
function compareSides(
  { width, height, data }: RasterImage,
  mask: CoverageMask,
  x: number,
  y: number,
  radius: number,
): number | null {
  const inside = [0, 0, 0, 0];
  const outside = [0, 0, 0, 0];
  for (const [dx, dy] of neighbourOffsets) {
    for (let distance = 1; distance <= radius; distance += 1) {
      const column = x + dx * distance;
      const row = y + dy * distance;
      if (column < 0 || row < 0 || column >= width || row >= height) break;
      const pixel = row * width + column;
      const value = mask[pixel]!;
      // Partly covered pixels belong to neither side and would blur the two means; the walk goes
      // on past them.
      if (value > 80 && value < 176) continue;
      const sums = value >= 176 ? inside : outside;
      for (let channel = 0; channel < 3; channel += 1) sums[channel]! += data[pixel * 4 + channel]!;
      sums[3]! += 1;
    }
  }
  if (!inside[3] || !outside[3]) return null;
  const offset = (y * width + x) * 4;
  const toInside = measureDistance(data, offset, inside);
  const toOutside = measureDistance(data, offset, outside);
  // Distances of 30 to the inside and 10 to the outside give 10 / 40 = 0.25. When both are almost
  // zero the colours can't tell the sides apart, and the pixel keeps its coverage.
  return toInside + toOutside <= 1e-6 ? null : toOutside / (toInside + toOutside);
}

/** The distance to the mean of `sums[3]` colours. */
function measureDistance(data: Uint8ClampedArray, offset: number, sums: readonly number[]): number {
  const red = data[offset]! - sums[0]! / sums[3]!;
  const green = data[offset + 1]! - sums[1]! / sums[3]!;
  const blue = data[offset + 2]! - sums[2]! / sums[3]!;
  return Math.sqrt(0.3 * red * red + 0.59 * green * green + 0.11 * blue * blue);
}
