import { clamp } from '../../../../shared/clamp.ts';
import type { CoverageMask } from '../pixels/CoverageMask.ts';
import { roundHalfUp } from '../pixels/roundHalfUp.ts';

/** Keeps fractions of the coverage between the two directions. */
const precision = 4096;

/**
 * Softens the edges of a selection over about `feather` pixels. Three boxes in a row come close to a gaussian, but take
 * the same time for any width, and their sums are whole numbers, so that a pixel never depends on where the mask is cut.
 * Where the picture ends the selection keeps its strength.
 */
export function featherMask(mask: CoverageMask, width: number, height: number, feather: number): CoverageMask {
  if (mask.every((coverage) => coverage === mask[0])) return mask; // no edge
  const boxes = chooseBoxes(feather);
  const weightsAcross = sumBoxes(new Float64Array(width).fill(1), boxes);
  const weightsDown = sumBoxes(new Float64Array(height).fill(1), boxes);
  const across = new Uint32Array(mask.length);
  for (let y = 0; y < height; y += 1) {
    const row = mask.subarray(y * width, (y + 1) * width);
    if (!row.some(Boolean)) continue;
    const sums = sumBoxes(Float64Array.from(row), boxes);
    for (let x = 0; x < width; x += 1) {
      across[y * width + x] = roundHalfUp((sums[x]! * precision) / weightsAcross[x]!);
    }
  }
  const feathered = new Uint8Array(mask.length);
  const column = new Float64Array(height);
  for (let x = 0; x < width; x += 1) {
    for (let y = 0; y < height; y += 1) column[y] = across[y * width + x]!;
    const sums = sumBoxes(column, boxes);
    for (let y = 0; y < height; y += 1) {
      feathered[y * width + x] = roundHalfUp(sums[y]! / weightsDown[y]! / precision);
    }
  }
  return feathered;
}

/** How far each of three boxes reaches, so that together they spread as much as a gaussian of half the feather. */
function chooseBoxes(feather: number): number[] {
  const reach = Math.floor((Math.sqrt(feather * feather + 1) - 1) / 2);
  const spread = (feather * feather) / 4 - reach * (reach + 1);
  const larger = clamp(Math.round(spread / ((2 * (reach + 1)) / 3)), reach > 0 ? 0 : 1, 3);
  return [0, 1, 2].map((box) => (box < larger ? reach + 1 : reach));
}

/** The sums of all values that lie in a box around each place, taken once for each box. */
function sumBoxes(line: Float64Array, boxes: readonly number[]): Float64Array {
  let values = line;
  for (const reach of boxes) {
    if (reach === 0) continue;
    const sums = new Float64Array(line.length);
    let sum = 0;
    for (let index = -reach; index < line.length; index += 1) {
      if (index + reach < line.length) sum += values[index + reach]!;
      if (index > reach) sum -= values[index - reach - 1]!;
      if (index >= 0) sums[index] = sum;
    }
    values = sums;
  }
  return values;
}
