/*
 * Applies blur or sharpening through a mask, returning a new raster and leaving the input alone.
 * maskedFilter splits the masked area into tiles, shrinks each to the part its mask really covers,
 * blurs a crop around that and mixes the result in. Since blurring and mixing read from the
 * original raster and write to a copy, the tiles do not influence each other. The blur itself
 * makes two passes, rows and then columns, both through mixPixels.
 */
import { clamp } from '../../../../shared/clamp.ts';
import { gaussianKernel } from './blurMask.ts';
import { cropMask, maskBoundingBox, type CoverageMask } from './CoverageMask.ts';
import { listGridTiles } from '../geometry/listGridTiles.ts';
import type { CanvasRect } from '../document/PersonalCanvasDocument.ts';
import { assertRaster, cloneRaster, type RasterImage } from './RasterImage.ts';
import { readRasterRegion } from './rasterRegions.ts';
import { growRect } from '../geometry/rects.ts';
import { roundHalfUp } from './roundHalfUp.ts';

/** The pixels that a rect touches; at least one. */
export function cropRaster(raster: RasterImage, rect: CanvasRect): RasterImage {
  assertRaster(raster);
  const left = clamp(Math.floor(rect.x), 0, raster.width - 1);
  const top = clamp(Math.floor(rect.y), 0, raster.height - 1);
  // The lower bound left + 1 leaves one column even if the rect lies outside: x = -10 with width 5
  // gives column 0.
  const right = clamp(Math.ceil(rect.x + rect.width), left + 1, raster.width);
  const bottom = clamp(Math.ceil(rect.y + rect.height), top + 1, raster.height);
  return readRasterRegion(raster, { x: left, y: top, width: right - left, height: bottom - top });
}

/** Blurs all four channels alike; the pixels at the border repeat beyond it. */
export function gaussianBlurRaster(raster: RasterImage, radius: number): RasterImage {
  assertRaster(raster);
  const result = cloneRaster(raster);
  if (radius <= 0) return result;
  const { width, height } = raster;
  const kernel = gaussianKernel(clamp(radius, 0.5, 30));
  const reach = (kernel.length - 1) / 2;
  const rowLength = width * 4;

  const across = new Float32Array(raster.data.length);
  // Room for the row plus reach pixels of four values at both ends.
  const line = new Float32Array(rowLength + 8 * reach);
  const mixed = new Float64Array(rowLength);
  // Offsets of the taps along the row. Pixel x starts reading at padded pixel x, which is reach
  // columns to its left in the picture, so the middle tap meets the pixel itself.
  const columns = Int32Array.from(kernel, (_, tap) => tap * 4);
  for (let y = 0; y < height; y += 1) {
    const row = raster.data.subarray(y * rowLength, (y + 1) * rowLength);
    for (let x = 0; x < reach; x += 1) {
      line.set(row.subarray(0, 4), x * 4);
      line.set(row.subarray(-4), (width + reach + x) * 4);
    }
    line.set(row, reach * 4);
    mixPixels(line, columns, kernel, mixed);
    across.set(mixed, y * rowLength);
  }
  for (let y = 0; y < height; y += 1) {
    // The same idea with row starts for offsets, clamped to the picture: for y = 0 and reach 2 the
    // taps read rows 0, 0, 0, 1 and 2.
    const rows = Int32Array.from(kernel, (_, tap) => clamp(y + tap - reach, 0, height - 1) * rowLength);
    mixPixels(across, rows, kernel, mixed);
    for (let index = 0; index < rowLength; index += 1) {
      result.data[y * rowLength + index] = roundHalfUp(mixed[index]!);
    }
  }
  return result;
}

/** The weighted mean of the pixels that lie at the given distances from each one. */
function mixPixels(values: Float32Array, distances: Int32Array, kernel: Float32Array, output: Float64Array): void {
  // The weights were rounded to 32-bit floats, so their sum may miss 1 slightly; dividing by it
  // keeps a flat colour flat.
  const total = kernel.reduce((sum, weight) => sum + weight, 0);
  for (let index = 0; index < output.length; index += 4) {
    let red = 0;
    let green = 0;
    let blue = 0;
    let alpha = 0;
    for (let tap = 0; tap < kernel.length; tap += 1) {
      const weight = kernel[tap]!;
      const from = index + distances[tap]!;
      red += values[from]! * weight;
      green += values[from + 1]! * weight;
      blue += values[from + 2]! * weight;
      alpha += values[from + 3]! * weight;
    }
    output[index] = red / total;
    output[index + 1] = green / total;
    output[index + 2] = blue / total;
    output[index + 3] = alpha / total;
  }
}

/**
 * Limits the radius to 1..30 and the strength to 0..1, where 1 replaces fully masked pixels with
 * the blurred ones.
 */
export const maskedBlur = (raster: RasterImage, mask: CoverageMask, radius: number, strength: number): RasterImage =>
  maskedFilter(raster, mask, clamp(radius, 1, 30), clamp(strength, 0, 1), 'blur');

/**
 * Strength may reach 2 here, which doubles the difference from the blurred copy.
 */
export const maskedSharpen = (raster: RasterImage, mask: CoverageMask, radius: number, strength: number): RasterImage =>
  maskedFilter(raster, mask, clamp(radius, 0.5, 10), clamp(strength, 0, 2), 'sharpen');

/** Large enough to outweigh the margins that are blurred with each part. */
const partSize = 256;

/** Moves the masked pixels towards a blurred copy of the picture, or away from it. */
function maskedFilter(
  raster: RasterImage,
  mask: CoverageMask,
  radius: number,
  strength: number,
  mode: 'blur' | 'sharpen',
): RasterImage {
  const { width, height } = raster;
  const result = cloneRaster(raster);
  // Also throws if the mask does not fit the raster, which the unchecked reads below depend on.
  const whole = maskBoundingBox(mask, width, height);
  if (!whole) return result;
  const channels = mode === 'blur' ? 4 : 3; // sharpening leaves the outline of a cut-out alone
  const direction = mode === 'blur' ? strength : -strength;
  // A long stroke covers little of the rect around it.
  for (const tile of listGridTiles(whole, partSize, width, height)) {
    // The box is relative to the tile, hence the tile's position is added below. Tiles without any
    // mask are skipped before the costly blur.
    const box = maskBoundingBox(cropMask(mask, width, tile), tile.width, tile.height);
    if (!box) continue;
    const left = tile.x + box.x;
    const top = tile.y + box.y;
    // The margin equals the kernel's reach, for instance 6 for radius 3, so pixels in the box are
    // blurred with their true neighbours and tile borders leave no seams.
    const area = growRect({ ...box, x: left, y: top }, Math.ceil(2 * radius), width, height);
    const blurred = gaussianBlurRaster(cropRaster(raster, area), radius);
    for (let y = top; y < top + box.height; y += 1) {
      for (let x = left; x < left + box.width; x += 1) {
        const pixel = y * width + x;
        const share = (direction * mask[pixel]!) / 255;
        const from = ((y - area.y) * area.width + x - area.x) * 4;
        for (let channel = 0; channel < channels; channel += 1) {
          const value = raster.data[pixel * 4 + channel]!;
          // Sharpening can leave 0..255, and the clamped array limits it on writing: 250 against a
          // blurred 230 at share -1 gives 270, stored as 255. A share of 0 leaves the value as it
          // is.
          result.data[pixel * 4 + channel] = roundHalfUp(value + (blurred.data[from + channel]! - value) * share);
        }
      }
    }
  }
  return result;
}
