/*
 * Softens a selection mask with a Gaussian blur, and supplies the weights for it. blurMask filters
 * the rows into a float buffer and then the columns of that buffer, so rounding to bytes happens
 * once. Both passes go through blurLine, which calls weighLine where a value cannot be copied from
 * its neighbour.
 */
import { clamp } from '../../../../shared/clamp.ts';
import { assertMask, type CoverageMask } from './CoverageMask.ts';
import { roundHalfUp } from './roundHalfUp.ts';

/** Normalised weights around a pixel; a single one when the radius is too small to blur. */
export function gaussianKernel(radius: number): Float32Array {
  // The negated test also sends NaN to the single weight.
  if (!(radius >= 0.01)) return Float32Array.of(1);
  const sigma = Math.max(0.5, radius / 2);
  // For radius 3, sigma is 1.5 and reach 6, which makes 13 weights. The length is always odd, so
  // there is a middle one.
  const reach = Math.max(1, Math.ceil(2 * radius));
  const weights = Array.from({ length: 2 * reach + 1 }, (_, index) =>
    Math.exp(-((index - reach) ** 2) / (2 * sigma * sigma)),
  );
  const sum = weights.reduce((total, weight) => total + weight, 0);
  return Float32Array.from(weights, (weight) => weight / sum);
}

/** Outside the mask counts as 0, so a selection that reaches the border loses coverage there. */
export function blurMask(mask: CoverageMask, width: number, height: number, radius: number): CoverageMask {
  assertMask(mask, width, height);
  if (radius <= 0) return new Uint8Array(mask);
  const kernel = gaussianKernel(clamp(radius, 0, 200));
  const across = new Float32Array(mask.length);
  const line = new Float32Array(width);
  for (let y = 0; y < height; y += 1) {
    line.set(mask.subarray(y * width, (y + 1) * width));
    blurLine(line, kernel, across.subarray(y * width, (y + 1) * width));
  }
  const blurred = new Uint8Array(mask.length);
  const column = new Float32Array(height);
  const blurredColumn = new Float64Array(height);
  for (let x = 0; x < width; x += 1) {
    for (let y = 0; y < height; y += 1) column[y] = across[y * width + x]!;
    blurLine(column, kernel, blurredColumn);
    // Rounding errors could push a sum past 255, and a Uint8Array would wrap that round to 0 or
    // above instead of stopping at 255.
    for (let y = 0; y < height; y += 1) blurred[y * width + x] = clamp(roundHalfUp(blurredColumn[y]!), 0, 255);
  }
  return blurred;
}

/** Well inside a stretch of equal values every result is the same, so it is computed once. */
function blurLine(line: Float32Array, kernel: Float32Array, output: Float32Array | Float64Array): void {
  const reach = (kernel.length - 1) / 2;
  let end = 0;
  for (let start = 0; start < line.length; start = end) {
    const value = line[start]!;
    while (end < line.length && line[end] === value) end += 1;
    // With reach 2 and a run from 10 up to 20, position 12 is weighed, 13 to 17 copy it, and the
    // rest are weighed singly. A run of zeros touching an end of the line needs no distance there,
    // as what lies beyond counts as 0 too.
    const firstInside = start === 0 && value === 0 ? 0 : start + reach;
    const endInside = end === line.length && value === 0 ? end : end - reach;
    for (let position = start; position < end; position += 1) {
      output[position] =
        position > firstInside && position < endInside ? output[position - 1]! : weighLine(line, kernel, position);
    }
  }
}

function weighLine(line: Float32Array, kernel: Float32Array, position: number): number {
  const start = position - (kernel.length - 1) / 2;
  const end = Math.min(kernel.length, line.length - start);
  let sum = 0;
  // Taps beyond the line are left out and the weights are not rescaled, which is what lowers the
  // coverage at the border.
  for (let index = Math.max(0, -start); index < end; index += 1) sum += line[start + index]! * kernel[index]!;
  return sum;
}
