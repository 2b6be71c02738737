import type { CoverageMask } from '../pixels/CoverageMask.ts';
import { type PixelOperationHooks, stopIfCancelled } from '../pixels/PixelOperationHooks.ts';
import { cloneRaster, type RasterImage } from '../pixels/RasterImage.ts';
import { roundHalfUp } from '../pixels/roundHalfUp.ts';
import { runFill } from './runFill.ts';
import {
  finishFill,
  neighbourOffsets,
  prepareFillState,
  settlePixel,
  takeNextPixel,
  type FillLimits,
  type SmartFillState,
} from './SmartFillState.ts';

const batchSize = 4096;

/** Lets the surrounding colours run into the painted pixels. */
export async function smoothFill(
  image: RasterImage,
  mask: CoverageMask,
  options: FillLimits & PixelOperationHooks = {},
): Promise<RasterImage> {
  const state = prepareFillState(image, mask, options);
  return state ? runFill(state, smoothFillStep, batchSize, options) : cloneRaster(image);
}

/** The same at once, for callers that cannot wait. */
export function smoothFillSync(
  image: RasterImage,
  mask: CoverageMask,
  options: FillLimits & PixelOperationHooks = {},
): RasterImage {
  const state = prepareFillState(image, mask, options);
  if (!state) return cloneRaster(image);
  while (smoothFillStep(state)) {
    if (state.queueHead % batchSize > 0) continue;
    stopIfCancelled(options);
    options.onProgress?.(state.filledPixels / state.selectedPixels);
  }
  return finishFill(state);
}

/** The eight neighbours of a pixel, and those twice and four times as far; near ones count more. */
const places = [1, 2, 4].flatMap((distance) =>
  neighbourOffsets.map(([dx, dy]) => ({ dx: dx * distance, dy: dy * distance, weight: 4 / distance })),
);

/** Gives the next pixel the mean colour of what is known around it; false when none is left. */
export function smoothFillStep(state: SmartFillState): boolean {
  const pixel = takeNextPixel(state);
  if (pixel === null) return false;
  const { remaining } = state;
  if (!remaining[pixel]) return true;
  const { width, height, data } = state.result;
  const y = Math.floor(pixel / width);
  const x = pixel - y * width;
  let red = 0;
  let green = 0;
  let blue = 0;
  let alpha = 0;
  let total = 0;
  for (let index = 0; index < places.length; index += 1) {
    const { dx, dy, weight } = places[index]!;
    const column = x + dx;
    const row = y + dy;
    if (column < 0 || row < 0 || column >= width || row >= height) continue;
    const known = row * width + column;
    if (remaining[known]) continue;
    red += data[known * 4]! * weight;
    green += data[known * 4 + 1]! * weight;
    blue += data[known * 4 + 2]! * weight;
    alpha += data[known * 4 + 3]! * weight;
    total += weight;
  }
  if (total === 0) return true;
  data[pixel * 4] = roundHalfUp(red / total);
  data[pixel * 4 + 1] = roundHalfUp(green / total);
  data[pixel * 4 + 2] = roundHalfUp(blue / total);
  data[pixel * 4 + 3] = roundHalfUp(alpha / total);
  settlePixel(state, pixel);
  return true;
}
