/*
 * Fills painted pixels one at a time with the colour of the candidate whose surrounding patch fits
 * best. The candidates are gathered once; after that each step takes the next pixel from the queue
 * in the shared state, compares a repeatable draw of candidates and copies the winner. Settled
 * pixels count as known for later ones, so the order of the queue shapes the result. The smooth
 * fill steps in for the whole picture when there are no candidates, and for a single pixel when
 * none can be compared.
 */
import { clamp } from '../../../../shared/clamp.ts';
import type { CoverageMask } from '../pixels/CoverageMask.ts';
import type { PixelOperationHooks } from '../pixels/PixelOperationHooks.ts';
import { cloneRaster, type RasterImage } from '../pixels/RasterImage.ts';
import { PatchComparison } from './PatchComparison.ts';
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
  // A patch is a square of 2 * radius + 1 pixels a side, so the default of 3 compares up to 48
  // neighbours.
  const patchRadius = Math.round(clamp(options.patchRadius ?? 3, 2, 24));
  const candidates = collectPatchCandidates(state, patchRadius);
  if (candidates.length === 0) return smoothFill(image, mask, options);
  const samples = Math.round(clamp(options.candidateSamples ?? 48, 12, 96));
  const comparison = openComparison(state, patchRadius);
  const step = () => textureFillStep(state, candidates, patchRadius, samples, comparison);
  return runFill(state, step, batchSize, options);
}

/** Null in the page itself, whose rules forbid WebAssembly: there the same is found more slowly. */
function openComparison(state: SmartFillState, patchRadius: number): PatchComparison | null {
  try {
    return new PatchComparison(state, patchRadius);
  } catch {
    // With null, findBestCandidate measures by patchCost instead.
    return null;
  }
}

/** Pixels on an even grid whose patches lie clear of the painted area. */
export function collectPatchCandidates({ image, mask }: SmartFillState, patchRadius: number): number[] {
  const { width, height, data } = image;
  const candidates: number[] = [];
  // Starting one radius in and ending one radius early keeps each candidate's patch inside the
  // picture.
  for (let y = patchRadius; y < height - patchRadius; y += patchRadius) {
    for (let x = patchRadius; x < width - patchRadius; x += patchRadius) {
      const pixel = y * width + x;
      const above = pixel - patchRadius * width;
      const below = pixel + patchRadius * width;
      // Only the centre and the corners are tested; painted pixels between them are left out later
      // by patchCost.
      const isPainted =
        mask[pixel]! +
        mask[above - patchRadius]! +
        mask[above + patchRadius]! +
        mask[below - patchRadius]! +
        mask[below + patchRadius]!;
      if (!isPainted && data[pixel * 4 + 3]) candidates.push(pixel);
    }
  }
  return candidates;
}

/** Copies the best of some candidates to the next pixel; false when none is left. */
export function textureFillStep(
  state: SmartFillState,
  candidates: ArrayLike<number>,
  patchRadius: number,
  samples: number,
  comparison: PatchComparison | null = null,
): boolean {
  const pixel = takeNextPixel(state);
  if (pixel === null) return false;
  if (!state.remaining[pixel]) return true;
  const source = findBestCandidate(state, pixel, candidates, patchRadius, samples, comparison);
  if (source === null) {
    // Puts the pixel back at the head of the queue, because smoothFillStep takes its own next
    // pixel and would otherwise fill the one after.
    state.queueHead -= 1;
    smoothFillStep(state);
  } else {
    for (let channel = 0; channel < 4; channel += 1) {
      state.result.data[pixel * 4 + channel] = state.image.data[source * 4 + channel]!;
    }
    settlePixel(state, pixel);
  }
  // Stands after both branches, so that the comparison hears of smoothly filled pixels as well as
  // copied ones.
  comparison?.settle(pixel);
  return true;
}

/** Written anew for each pixel. */
const drawn: number[] = [];
/**
 * Shares its indices with drawn. Both are reused by all fills, which works because
 * findBestCandidate never awaits between writing and reading them; entries from count on may be
 * left over from a longer draw.
 */
const penalties: number[] = [];

/** Of the candidates that are drawn for the pixel, the same ones every time; of equal ones the first. */
function findBestCandidate(
  state: SmartFillState,
  pixel: number,
  candidates: ArrayLike<number>,
  patchRadius: number,
  samples: number,
  comparison: PatchComparison | null,
): number | null {
  const { width } = state.image;
  const y = Math.floor(pixel / width);
  const x = pixel - y * width;
  const count = Math.min(samples, candidates.length);
  // The seed depends on the pixel's place alone, so a repeated fill draws the same candidates.
  // Adding 1 keeps the first column and row from multiplying to zero.
  let random = Math.imul(x + 1, 73856093) ^ Math.imul(y + 1, 19349663);
  let nearest = 0;
  for (let index = 0; index < count; index += 1) {
    random = (Math.imul(random, 1664525) + 1013904223) | 0;
    // The shift makes the number unsigned, as a negative remainder would be no index. A candidate
    // may be drawn twice.
    drawn[index] = candidates[(random >>> 0) % candidates.length]!;
    penalties[index] = measurePenalty(x, y, drawn[index]!, width);
    if (penalties[index]! < penalties[nearest]!) nearest = index;
  }

  const findExactCost = (index: number): number => patchCost(state, x, y, drawn[index]!, patchRadius);
  let best = -1;
  let lowestCost = Infinity;
  // The nearest is mostly good, so that the others are given up early.
  for (let turn = -1; turn < count; turn += 1) {
    const index = turn < 0 ? nearest : turn;
    const penalty = penalties[index]!;
    // The two ways of measuring may differ in the last digits, so costs within a billionth of the
    // lowest count as a tie and are settled exactly below.
    const rounding = lowestCost * 1e-9;
    const limit = lowestCost + rounding;
    // The penalty is a lower bound of the cost, so a candidate that is too far away is dropped
    // without comparing pixels.
    if (penalty > limit || (best >= 0 && drawn[index] === drawn[best])) continue;
    const cost = comparison
      ? comparison.measure(pixel, drawn[index]!, limit - penalty) + penalty
      : findExactCost(index);
    if (cost > limit || cost === Infinity) continue;
    // For the first finite cost this is Infinity minus Infinity, which is NaN, so the test fails
    // and findExactCost is never asked about index -1.
    if (cost >= lowestCost - rounding) {
      const difference = findExactCost(index) - findExactCost(best);
      // The nearest was tried out of turn, so the index has to decide between equals.
      if (difference > 0 || (difference === 0 && index > best)) continue;
    }
    lowestCost = cost;
    best = index;
  }
  return best < 0 ? null : drawn[best]!;
}

/** How different the surroundings of a pixel and of a candidate look, far candidates costing more. */
export function patchCost(
  { image, mask, result, remaining }: SmartFillState,
  x: number,
  y: number,
  candidate: number,
  patchRadius: number,
): number {
  const { width, height, data } = image;
  const candidateX = candidate % width;
  const candidateY = Math.floor(candidate / width);
  let sum = 0;
  let pairs = 0;
  for (let dy = -patchRadius; dy <= patchRadius; dy += 1) {
    if (Math.min(y, candidateY) + dy < 0 || Math.max(y, candidateY) + dy >= height) continue;
    for (let dx = -patchRadius; dx <= patchRadius; dx += 1) {
      if (Math.min(x, candidateX) + dx < 0 || Math.max(x, candidateX) + dx >= width) continue;
      const known = (y + dy) * width + x + dx;
      const source = candidate + dy * width + dx;
      // Skips the centre, which is being filled itself, neighbours that have no colour yet, and
      // painted source pixels.
      if ((dx === 0 && dy === 0) || remaining[known] || mask[source]) continue;
      const red = result.data[known * 4]! - data[source * 4]!;
      const green = result.data[known * 4 + 1]! - data[source * 4 + 1]!;
      const blue = result.data[known * 4 + 2]! - data[source * 4 + 2]!;
      sum += 0.3 * red * red + 0.59 * green * green + 0.11 * blue * blue;
      pairs += 1;
    }
  }
  // The mean keeps patches with few usable pairs comparable to full ones, but too few say nothing:
  // radius 3 needs at least 3 pairs, radius 2 needs 2.
  return pairs < Math.max(2, patchRadius) ? Infinity : sum / pairs + measurePenalty(x, y, candidate, width);
}

/**
 * Grows with the square of the distance: 10 pixels away costs 1.5, 20 pixels cost 6.
 */
function measurePenalty(x: number, y: number, candidate: number, width: number): number {
  const row = Math.floor(candidate / width);
  return 0.015 * ((candidate - row * width - x) ** 2 + (row - y) ** 2);
}
