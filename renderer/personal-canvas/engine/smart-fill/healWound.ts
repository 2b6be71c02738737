import { cropMask, maskBoundingBox, type CoverageMask } from '../pixels/CoverageMask.ts';
import { type PixelOperationHooks, stopIfCancelled } from '../pixels/PixelOperationHooks.ts';
import { cloneRaster, type RasterImage } from '../pixels/RasterImage.ts';
import { readRasterRegion, writeRasterRect } from '../pixels/rasterRegions.ts';
import { growRect } from '../geometry/rects.ts';
import { joinLight } from './joinLight.ts';
import { PatchMatches } from './PatchMatches.ts';
import { yieldToEventLoop } from './runFill.ts';
import { smoothFillSync } from './smoothFill.ts';
import { createWoundLevel, findInside, halveWoundLevel, pixelStates, type WoundLevel } from './WoundLevel.ts';

/** With fewer there is no choice, and a backdrop may be healed with the product. */
const fewestSources = 200;
/** What a source costs for each pixel that it lies away, squared; counted at full size. */
const distanceCost = 0.01;
/** A smaller wound has lost its shape. */
const fewestWounded = 100;
/** The smaller the picture, the more patches have to come to agree, and the less a round costs. */
const roundsPerHalving = 4;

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
 * and seams find their way across the wound, then in finer ones. Yields how much is done, from 0 to 1.
 */
function* healInSteps(image: RasterImage, mask: CoverageMask): Generator<number, RasterImage> {
  const finest = createWoundLevel(image, mask);
  if (!finest.isSource.includes(1)) return smoothFillSync(image, mask, { maxPixels: Infinity, maxImageFraction: 1 });
  const levels = [finest];
  for (let level = halveWoundLevel(finest); hasChoice(level); level = halveWoundLevel(level)) levels.push(level);

  let smaller: PatchMatches | null = null;
  for (const [index, level] of [...levels.entries()].toReversed()) {
    const matches = new PatchMatches(level, distanceCost * 4 ** index);
    if (smaller) matches.enlarge(smaller);
    else matches.guess();
    // The places found at half the size are right at full size; to look there again would choose those with less grain.
    const rounds = roundsPerHalving * (smaller ? index : levels.length);
    for (let round = 0; round < rounds; round += 1) {
      for (const done of matches.improve()) yield 0.5 ** Math.max(index, 1) * (1 + (round + done) / rounds);
      matches.blend();
    }
    joinLight(matches);
    smaller = matches;
  }
  return readResult(finest, image);
}

const hasChoice = ({ isSource, wound }: WoundLevel): boolean =>
  wound.length >= fewestWounded && isSource.reduce((count, isOne) => count + isOne, 0) >= fewestSources;

function readResult(level: WoundLevel, image: RasterImage): RasterImage {
  const result = cloneRaster(image);
  for (let y = 0; y < image.height; y += 1) {
    for (let x = 0; x < image.width; x += 1) {
      const from = findInside(level, x, y);
      if (level.states[from] !== pixelStates.wounded) continue;
      result.data.set(level.colours.subarray(from * 4, from * 4 + 4), (y * image.width + x) * 4);
    }
  }
  return result;
}
