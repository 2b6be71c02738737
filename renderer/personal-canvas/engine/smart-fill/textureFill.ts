import { clamp } from '../../../../shared/clamp.ts';
import type { CoverageMask } from '../pixels/CoverageMask.ts';
import type { PixelOperationHooks } from '../pixels/PixelOperationHooks.ts';
import { cloneRaster, type RasterImage } from '../pixels/RasterImage.ts';
import { runFill } from './runFill.ts';
import {
  prepareFillState,
  settlePixel,
  takeNextPixel,
  type FillLimits,
  type SmartFillState,
} from './SmartFillState.ts';
import { smoothFill, smoothFillStep } from './smoothFill.ts';

const batchSize = 256;

export interface TextureFillOptions extends FillLimits, PixelOperationHooks {
  patchRadius?: number;
  candidateSamples?: number;
}

/** Rebuilds the painted pixels one by one from the places nearby whose surroundings look most alike. */
export async function textureFill(
  image: RasterImage,
  mask: CoverageMask,
  options: TextureFillOptions = {},
): Promise<RasterImage> {
  const state = prepareFillState(image, mask, options);
  if (!state) return cloneRaster(image);
  const patchRadius = Math.round(clamp(options.patchRadius ?? 3, 2, 24));
  const candidates = collectPatchCandidates(state, patchRadius);
  if (candidates.length === 0) return smoothFill(image, mask, options);
  const samples = Math.round(clamp(options.candidateSamples ?? 48, 12, 96));
  return runFill(state, () => textureFillStep(state, candidates, patchRadius, samples), batchSize, options);
}

/** Pixels on an even grid whose patches lie clear of the painted area. */
export function collectPatchCandidates({ image, mask }: SmartFillState, patchRadius: number): Int32Array {
  const { width, height, data } = image;
  const candidates: number[] = [];
  for (let y = patchRadius; y < height - patchRadius; y += patchRadius) {
    for (let x = patchRadius; x < width - patchRadius; x += patchRadius) {
      const pixel = y * width + x;
      const above = pixel - patchRadius * width;
      const below = pixel + patchRadius * width;
      const isPainted =
        mask[pixel]! +
        mask[above - patchRadius]! +
        mask[above + patchRadius]! +
        mask[below - patchRadius]! +
        mask[below + patchRadius]!;
      if (!isPainted && data[pixel * 4 + 3]) candidates.push(pixel);
    }
  }
  return Int32Array.from(candidates);
}

/** Copies the best of some candidates to the next pixel; false when none is left. */
export function textureFillStep(
  state: SmartFillState,
  candidates: Int32Array,
  patchRadius: number,
  samples: number,
): boolean {
  const pixel = takeNextPixel(state);
  if (pixel === null) return false;
  const { width } = state.image;
  const x = pixel % width;
  const y = Math.floor(pixel / width);
  const known = listKnownAround(state, x, y, patchRadius);
  const drawn = drawCandidates(candidates, x, y, samples);
  // The nearest is mostly good, so that the others are given up early; of equal ones the first drawn is taken.
  const nearest = findNearest(drawn, x, y, width);
  let best = -1;
  let lowestCost = Infinity;
  const tryCandidate = (index: number): void => {
    const limit = lowestCost * (1 + 1e-9); // an equal one must not be lost to rounding
    const cost = patchCost(state, x, y, drawn[index]!, patchRadius, limit, known);
    if (cost > lowestCost || cost === Infinity || (cost === lowestCost && index > best)) return;
    lowestCost = cost;
    best = index;
  };
  if (nearest >= 0) tryCandidate(nearest);
  for (let index = 0; index < drawn.length; index += 1) if (index !== nearest) tryCandidate(index);
  if (best < 0) {
    state.queueHead -= 1;
    return smoothFillStep(state);
  }
  const from = drawn[best]! * 4;
  state.result.data.set(state.image.data.subarray(from, from + 4), pixel * 4);
  settlePixel(state, pixel);
  return true;
}

/** The same ones for the same pixel every time. */
function drawCandidates(candidates: Int32Array, x: number, y: number, samples: number): Int32Array {
  const drawn = new Int32Array(Math.min(samples, candidates.length));
  let random = Math.imul(x + 1, 73856093) ^ Math.imul(y + 1, 19349663);
  for (let index = 0; index < drawn.length; index += 1) {
    random = (Math.imul(random, 1664525) + 1013904223) | 0;
    drawn[index] = candidates[(random >>> 0) % candidates.length]!;
  }
  return drawn;
}

function findNearest(pixels: Int32Array, x: number, y: number, width: number): number {
  let nearest = -1;
  let shortest = Infinity;
  for (let index = 0; index < pixels.length; index += 1) {
    const distance = ((pixels[index]! % width) - x) ** 2 + (Math.floor(pixels[index]! / width) - y) ** 2;
    if (distance >= shortest) continue;
    shortest = distance;
    nearest = index;
  }
  return nearest;
}

/**
 * How different the surroundings of a pixel and of a candidate look, far candidates costing more. A cost that cannot
 * fall below the limit any more counts as infinite.
 */
export function patchCost(
  state: SmartFillState,
  x: number,
  y: number,
  candidate: number,
  patchRadius: number,
  limit = Infinity,
  known = listKnownAround(state, x, y, patchRadius, candidate),
): number {
  const { image, mask } = state;
  const { width, data } = image;
  const distance = 0.015 * (((candidate % width) - x) ** 2 + (Math.floor(candidate / width) - y) ** 2);
  const highestSum = (limit - distance) * (known.length / 4);
  if (highestSum < 0) return Infinity;
  let sum = 0;
  let pairs = 0;
  for (let index = 0; index < known.length; index += 4) {
    const source = candidate + known[index]!;
    if (mask[source]) continue;
    const red = known[index + 1]! - data[source * 4]!;
    const green = known[index + 2]! - data[source * 4 + 1]!;
    const blue = known[index + 3]! - data[source * 4 + 2]!;
    sum += 0.3 * red * red + 0.59 * green * green + 0.11 * blue * blue;
    if (sum > highestSum) return Infinity;
    pairs += 1;
  }
  return pairs < Math.max(2, patchRadius) ? Infinity : sum / pairs + distance;
}

/**
 * The known pixels around one: how far on each of them lies in the picture, and its red, green and blue. A candidate at
 * the picture's edge leaves out those that it has no counterpart for.
 */
function listKnownAround(
  { image: { width, height }, result: { data }, remaining }: SmartFillState,
  x: number,
  y: number,
  patchRadius: number,
  candidate = y * width + x,
): Int32Array {
  const candidateX = candidate % width;
  const candidateY = Math.floor(candidate / width);
  const left = Math.max(-patchRadius, -x, -candidateX);
  const right = Math.min(patchRadius, width - 1 - x, width - 1 - candidateX);
  const top = Math.max(-patchRadius, -y, -candidateY);
  const bottom = Math.min(patchRadius, height - 1 - y, height - 1 - candidateY);
  const known = new Int32Array((2 * patchRadius + 1) ** 2 * 4);
  let length = 0;
  for (let dy = top; dy <= bottom; dy += 1) {
    for (let dx = left; dx <= right; dx += 1) {
      const distance = dy * width + dx;
      const pixel = y * width + x + distance;
      if (distance === 0 || remaining[pixel]) continue;
      known[length] = distance;
      for (let channel = 0; channel < 3; channel += 1) known[length + 1 + channel] = data[pixel * 4 + channel]!;
      length += 4;
    }
  }
  return known.subarray(0, length);
}
