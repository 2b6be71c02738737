import { clamp } from '../../../../shared/clamp.ts';
import type { CanvasRect, CanvasSize } from '../document/PersonalCanvasDocument.ts';
import { createRaster, type RasterImage } from './RasterImage.ts';
import { wholeRect } from './rasterRegions.ts';
import { roundHalfUp } from './roundHalfUp.ts';

/** A region of the raster as it looks when scaled to the full size; each pixel is a bilinear mix. */
export const sampleRasterToRegion = (
  raster: RasterImage,
  fullWidth: number,
  fullHeight: number,
  region: CanvasRect,
): RasterImage =>
  samplePartToRegion(raster, wholeRect(raster), raster, { width: fullWidth, height: fullHeight }, region);

/** How much of a mixed colour comes from the second of two pixels with these alphas. */
type ShareColour = (share: number, firstAlpha: number, secondAlpha: number) => number;

const shareEvenly: ShareColour = (share) => share;

/** An invisible pixel is black; with an even share it would darken the edge of what is painted beside it. */
export const shareByAlpha: ShareColour = (share, firstAlpha, secondAlpha) => {
  if (firstAlpha === secondAlpha) return share;
  const second = secondAlpha * share;
  const both = firstAlpha * (1 - share) + second;
  return both > 0 ? second / both : share;
};

/**
 * The same from a part of the scaled picture, which must hold `findSampledRect` of the region. A pixel depends on its
 * place alone, so regions fit together wherever they are cut.
 */
export function samplePartToRegion(
  part: RasterImage,
  partRect: CanvasRect,
  from: CanvasSize,
  to: CanvasSize,
  region: CanvasRect,
  shareColour = shareEvenly,
): RasterImage {
  const result = createRaster(region.width, region.height);
  const columns = placeSamples(region.x, region.width, from.width, to.width);
  const rows = placeSamples(region.y, region.height, from.height, to.height);
  // Neighbouring lines of an enlarged picture are mixed from the same two lines, stretched once.
  let upper = { row: -1, values: new Float64Array(region.width * 4) };
  let lower = { row: -1, values: new Float64Array(region.width * 4) };
  for (let y = 0; y < region.height; y += 1) {
    if (rows.first[y] === lower.row) [upper, lower] = [lower, upper];
    for (const [line, row] of [
      [upper, rows.first[y]!],
      [lower, rows.second[y]!],
    ] as const) {
      if (line.row === row) continue;
      stretchLine(part, row - partRect.y, partRect.x, columns, line.values, shareColour);
      line.row = row;
    }
    mixLines(upper.values, lower.values, rows.share[y]!, result.data.subarray(y * region.width * 4), shareColour);
  }
  return result;
}

function mixLines(
  upper: Float64Array,
  lower: Float64Array,
  share: number,
  output: Uint8ClampedArray,
  shareColour: ShareColour,
): void {
  for (let offset = 0; offset < upper.length; offset += 4) {
    const alpha = offset + 3;
    const colourShare = shareColour(share, upper[alpha]!, lower[alpha]!);
    for (let index = offset; index < alpha; index += 1) {
      output[index] = roundHalfUp(upper[index]! * (1 - colourShare) + lower[index]! * colourShare);
    }
    output[alpha] = roundHalfUp(upper[alpha]! * (1 - share) + lower[alpha]! * share);
  }
}

function stretchLine(
  { data, width }: RasterImage,
  row: number,
  left: number,
  columns: SamplePlaces,
  values: Float64Array,
  shareColour: ShareColour,
): void {
  for (let x = 0; x < columns.first.length; x += 1) {
    const first = (row * width + columns.first[x]! - left) * 4;
    const second = (row * width + columns.second[x]! - left) * 4;
    const share = columns.share[x]!;
    const colourShare = shareColour(share, data[first + 3]!, data[second + 3]!);
    for (let channel = 0; channel < 3; channel += 1) {
      values[x * 4 + channel] = data[first + channel]! * (1 - colourShare) + data[second + channel]! * colourShare;
    }
    values[x * 4 + 3] = data[first + 3]! * (1 - share) + data[second + 3]! * share;
  }
}

/** The pixels of the scaled picture that a region of the result is mixed from. */
export function findSampledRect(region: CanvasRect, from: CanvasSize, to: CanvasSize): CanvasRect {
  const columns = placeSamples(region.x, region.width, from.width, to.width);
  const rows = placeSamples(region.y, region.height, from.height, to.height);
  const x = columns.first[0]!;
  const y = rows.first[0]!;
  return { x, y, width: columns.second.at(-1)! + 1 - x, height: rows.second.at(-1)! + 1 - y };
}

/** Between which two lines of the scaled picture each line of the region lies, and how far on. */
interface SamplePlaces {
  first: Int32Array;
  second: Int32Array;
  share: Float64Array;
}

function placeSamples(start: number, count: number, fromLength: number, toLength: number): SamplePlaces {
  const first = new Int32Array(count);
  const second = new Int32Array(count);
  const share = new Float64Array(count);
  for (let index = 0; index < count; index += 1) {
    const position = clamp((start + index + 0.5) * (fromLength / toLength) - 0.5, 0, fromLength - 1);
    first[index] = Math.floor(position);
    second[index] = Math.min(fromLength - 1, first[index]! + 1);
    share[index] = position - first[index]!;
  }
  return { first, second, share };
}
