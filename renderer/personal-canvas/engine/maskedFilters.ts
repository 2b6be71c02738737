/*
 * Blurs or sharpens the part of a raster that a mask covers and returns a new raster, leaving the
 * input as it was. The two masked functions limit their settings and share maskedFilter, which
 * crops the surroundings of the mask, blurs that crop and mixes it with the original pixel by
 * pixel. The blur runs along the rows first and then along the columns, which costs far fewer
 * reads than a square of weights would.
 */
import { gaussianKernel } from './blurMask.ts';
import { clamp } from './clamp.ts';
import { assertMask, maskBoundingBox, type CoverageMask } from './CoverageMask.ts';
import type { CanvasRect } from './PersonalCanvasDocument.ts';
import { assertRaster, cloneRaster, createRaster, type RasterImage } from './RasterImage.ts';
import { growRect } from './rects.ts';

/** The pixels that a rect touches; at least one. */
export function cropRaster(raster: RasterImage, rect: CanvasRect): RasterImage {
  assertRaster(raster);
  const left = clamp(Math.floor(rect.x), 0, raster.width - 1);
  const top = clamp(Math.floor(rect.y), 0, raster.height - 1);
  // The lower bound left + 1 keeps one column even for a rect outside the raster. A rect at x =
  // 2.3 with width 1.5 gives columns 2 and 3, as its right edge 3.8 is rounded up to 4.
  const right = clamp(Math.ceil(rect.x + rect.width), left + 1, raster.width);
  const bottom = clamp(Math.ceil(rect.y + rect.height), top + 1, raster.height);
  const result = createRaster(right - left, bottom - top);
  for (let row = 0; row < result.height; row += 1) {
    const start = ((top + row) * raster.width + left) * 4;
    result.data.set(raster.data.subarray(start, start + result.width * 4), row * result.width * 4);
  }
  return result;
}

/** Blurs all four channels alike; the pixels at the border repeat beyond it. */
export function gaussianBlurRaster(raster: RasterImage, radius: number): RasterImage {
  assertRaster(raster);
  const result = cloneRaster(raster);
  if (radius <= 0) return result;
  const { width, height } = raster;
  const kernel = gaussianKernel(clamp(radius, 0.5, 30));
  const reach = (kernel.length - 1) / 2;
  const total = kernel.reduce((sum, weight) => sum + weight, 0);
  // Floats keep the fractions of the first pass, so rounding happens once, at the end of the
  // second.
  const across = new Float32Array(raster.data.length);
  const sums = new Float64Array(width * 4);
  // One row with reach extra pixels at either end, filled with copies of the first and last pixel,
  // so the taps need no bounds check.
  const line = new Uint8ClampedArray((width + 2 * reach) * 4);
  for (let y = 0; y < height; y += 1) {
    const row = raster.data.subarray(y * width * 4, (y + 1) * width * 4);
    for (let x = 0; x < reach; x += 1) {
      line.set(row.subarray(0, 4), x * 4);
      line.set(row.subarray(-4), (width + reach + x) * 4);
    }
    line.set(row, reach * 4);
    sums.fill(0);
    // Adds the whole row once per tap, shifted by one pixel each time. With reach 3, tap 3 adds
    // each pixel to itself and tap 0 adds the one three columns to its left.
    kernel.forEach((weight, tap) => addWeighted(sums, line, tap * 4, weight));
    for (let index = 0; index < sums.length; index += 1) across[y * width * 4 + index] = sums[index]! / total;
  }
  for (let y = 0; y < height; y += 1) {
    sums.fill(0);
    kernel.forEach((weight, tap) => {
      // Rows above or below the picture are replaced by the nearest border row, matching the
      // padding of the first pass.
      addWeighted(sums, across, clamp(y + tap - reach, 0, height - 1) * width * 4, weight);
    });
    for (let index = 0; index < sums.length; index += 1) {
      result.data[y * width * 4 + index] = Math.round(sums[index]! / total);
    }
  }
  return result;
}

function addWeighted(
  sums: Float64Array,
  values: Uint8ClampedArray | Float32Array,
  start: number,
  weight: number,
): void {
  for (let index = 0; index < sums.length; index += 1) sums[index]! += values[start + index]! * weight;
}

export const maskedBlur = (raster: RasterImage, mask: CoverageMask, radius: number, strength: number): RasterImage =>
  maskedFilter(raster, mask, clamp(radius, 1, 30), clamp(strength, 0, 1), 'blur');

export const maskedSharpen = (raster: RasterImage, mask: CoverageMask, radius: number, strength: number): RasterImage =>
  maskedFilter(raster, mask, clamp(radius, 0.5, 10), clamp(strength, 0, 2), 'sharpen');

/** Moves the masked pixels towards a blurred copy of the picture, or away from it. */
function maskedFilter(
  raster: RasterImage,
  mask: CoverageMask,
  radius: number,
  strength: number,
  mode: 'blur' | 'sharpen',
): RasterImage {
  const result = cloneRaster(raster);
  assertMask(mask, raster.width, raster.height);
  const box = maskBoundingBox(mask, raster.width, raster.height);
  if (!box) return result;
  // The margin gives the blur real neighbours around the box instead of repeated border pixels.
  const area = growRect(box, Math.ceil(2 * radius), raster.width, raster.height);
  const blurred = gaussianBlurRaster(cropRaster(raster, area), radius);
  // A negative share moves away from the blurred value: 100 against a blurred 80 at strength 1 and
  // full mask becomes 100 + (80 - 100) * -1 = 120.
  const direction = mode === 'blur' ? strength : -strength;
  const channels = mode === 'blur' ? 4 : 3; // sharpening leaves the outline of a cut-out alone
  for (let y = box.y; y < box.y + box.height; y += 1) {
    for (let x = box.x; x < box.x + box.width; x += 1) {
      const pixel = y * raster.width + x;
      if (!mask[pixel]) continue;
      const share = (direction * mask[pixel]) / 255;
      // The blurred crop has its own origin and row length, so this index holds only while area is
      // whole and inside the raster, where cropRaster returns exactly that rect.
      const from = ((y - area.y) * area.width + x - area.x) * 4;
      for (let channel = 0; channel < channels; channel += 1) {
        const value = raster.data[pixel * 4 + channel]!;
        const moved = value + (blurred.data[from + channel]! - value) * share;
        result.data[pixel * 4 + channel] = clamp(Math.round(moved), 0, 255);
      }
    }
  }
  return result;
}
