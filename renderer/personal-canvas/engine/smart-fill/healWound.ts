import { cropMask, maskBoundingBox, type CoverageMask } from '../pixels/CoverageMask.ts';
import { type PixelOperationHooks, stopIfCancelled } from '../pixels/PixelOperationHooks.ts';
import { cloneRaster, type RasterImage } from '../pixels/RasterImage.ts';
import { readRasterRegion, writeRasterRect } from '../pixels/rasterRegions.ts';
import { growRect } from '../geometry/rects.ts';
import { PatchMatches } from './PatchMatches.ts';
import { yieldToEventLoop } from './runFill.ts';
import { smoothFillSync } from './smoothFill.ts';
import {
  createWoundLevel,
  findInside,
  halveWoundLevel,
  measureDepth,
  pixelStates,
  type WoundLevel,
} from './WoundLevel.ts';

/** In the smallest picture the wound is about as deep as a patch, so that its first filling sees both of its sides. */
const smallestDepth = 4;
const smallestSide = 44;
/** What a source costs for each pixel that it lies away, squared; counted at full size. */
const distanceCost = 0.05;

/** Rebuilds the masked pixels so that they fit their surroundings; only what lies near is looked at. */
export async function healWound(
  source: RasterImage,
  mask: CoverageMask,
  sampleRadius: number,
  hooks: PixelOperationHooks,
): Promise<RasterImage> {
  const steps = healNearby(source, mask, sampleRadius);
  for (let step = steps.next(); ; step = steps.next()) {
    stopIfCancelled(hooks);
    hooks.onProgress?.(step.done ? 1 : step.value);
    if (step.done) return step.value;
    await yieldToEventLoop();
  }
}

function* healNearby(source: RasterImage, mask: CoverageMask, sampleRadius: number): Generator<number, RasterImage> {
  const result = cloneRaster(source);
  const box = maskBoundingBox(mask, source.width, source.height);
  if (!box) return result;
  const area = growRect(box, Math.ceil(Math.max(32, 3 * sampleRadius)), source.width, source.height);
  const healed = yield* healInSteps(readRasterRegion(source, area), cropMask(mask, source.width, area));
  writeRasterRect(result, area, healed.data);
  return result;
}

/**
 * Heals the masked pixels with patches of their surroundings that fit together: first in a small picture, where edges
 * and seams find their way across the wound, then in finer ones. In the last every pixel is copied as it is, so that
 * the grain stays. Yields how much is done, from 0 to 1.
 */
function* healInSteps(image: RasterImage, mask: CoverageMask): Generator<number, RasterImage> {
  const levels = [createWoundLevel(image, mask)];
  for (let level = levels[0]!; measureDepth(level) > smallestDepth; levels.push(level)) {
    if (Math.min(level.picture.width, level.picture.height) <= smallestSide) break;
    level = halveWoundLevel(level);
  }
  while (levels.length > 0 && !levels.at(-1)!.isSource.includes(1)) levels.pop();
  const [finest] = levels;
  if (!finest) return smoothFillSync(image, mask, { maxPixels: Infinity, maxImageFraction: 1 });

  let smaller: PatchMatches | null = null;
  for (const [index, level] of [...levels.entries()].toReversed()) {
    const matches = new PatchMatches(level, distanceCost * 4 ** index);
    if (smaller) matches.enlarge(smaller);
    else matches.guess();
    // Each size has a quarter of the work of the next.
    const share = 0.75 * 0.25 ** index;
    const rounds = index === 0 ? 1 : 2;
    for (let round = 0; round < rounds; round += 1) {
      for (const done of matches.improve()) yield 0.25 ** (index + 1) + (share * (round + done)) / rounds;
      if (index > 0) matches.blend();
      else matches.copy();
    }
    smaller = matches;
  }
  return readResult(finest, image);
}

function readResult({ picture, states }: WoundLevel, image: RasterImage): RasterImage {
  const result = cloneRaster(image);
  for (let y = 0; y < image.height; y += 1) {
    for (let x = 0; x < image.width; x += 1) {
      const from = findInside(picture, x, y);
      if (states[from] !== pixelStates.wounded) continue;
      result.data.set(picture.data.subarray(from * 4, from * 4 + 4), (y * image.width + x) * 4);
    }
  }
  return result;
}
