import { assertMask, type CoverageMask } from '../pixels/CoverageMask.ts';
import { assertRaster, cloneRaster, type RasterImage } from '../pixels/RasterImage.ts';
import { roundHalfUp } from '../pixels/roundHalfUp.ts';

export interface FillLimits {
  maxPixels?: number;
  /** Of the picture's pixels. */
  maxImageFraction?: number;
}

/** A fill under way: it grows inwards from the edge of the painted pixels. */
export interface SmartFillState {
  image: RasterImage;
  /** Every pixel above 0 is filled. */
  mask: CoverageMask;
  result: RasterImage;
  /** 1 while a pixel is still to be filled. */
  remaining: Uint8Array;
  /** The pixels that have a known neighbour, in the order in which they are filled. */
  queue: Int32Array;
  queued: Uint8Array;
  queueHead: number;
  queueTail: number;
  selectedPixels: number;
  filledPixels: number;
}

export class ContentAwareFillLimitError extends Error {
  override name = 'ContentAwareFillLimitError';
  readonly selectedPixels: number;
  readonly maxPixels: number;

  constructor(selectedPixels: number, maxPixels: number) {
    super(`Selection contains ${selectedPixels} pixels; the current smart-fill limit is ${maxPixels}.`);
    this.selectedPixels = selectedPixels;
    this.maxPixels = maxPixels;
  }
}

/** The order decides which pixels are filled first, and so shapes the result. */
export const neighbourOffsets = [
  [-1, -1],
  [0, -1],
  [1, -1],
  [-1, 0],
  [1, 0],
  [-1, 1],
  [0, 1],
  [1, 1],
] as const;

export function countPainted(mask: CoverageMask): number {
  let count = 0;
  for (let pixel = 0; pixel < mask.length; pixel += 1) if (mask[pixel]) count += 1;
  return count;
}

/** How many pixels are to be filled; fails when they are too many. */
export function countWithinLimits(
  image: RasterImage,
  mask: CoverageMask,
  { maxPixels = 1_000_000, maxImageFraction = 0.25 }: FillLimits,
): number {
  assertRaster(image);
  const { width, height } = image;
  assertMask(mask, width, height);
  const selectedPixels = countPainted(mask);
  const limit = Math.min(
    Math.max(1, Math.floor(maxPixels)),
    Math.max(1, Math.floor(width * height * maxImageFraction)),
  );
  if (selectedPixels > limit) throw new ContentAwareFillLimitError(selectedPixels, limit);
  return selectedPixels;
}

export function prepareFillState(
  image: RasterImage,
  mask: CoverageMask,
  limits: FillLimits = {},
): SmartFillState | null {
  const selectedPixels = countWithinLimits(image, mask, limits);
  if (selectedPixels === 0) return null;
  const state = {
    image,
    mask,
    result: cloneRaster(image),
    remaining: new Uint8Array(mask.length),
    queue: new Int32Array(selectedPixels),
    queued: new Uint8Array(mask.length),
    queueHead: 0,
    queueTail: 0,
    selectedPixels,
    filledPixels: 0,
  };
  for (let pixel = 0; pixel < mask.length; pixel += 1) {
    if (!mask[pixel]) continue;
    state.remaining[pixel] = 1;
    if (touchesKnownPixel(state, pixel)) enqueue(state, pixel);
  }
  return state;
}

function touchesKnownPixel({ image: { width, height }, mask }: SmartFillState, pixel: number): boolean {
  const x = pixel % width;
  const y = (pixel - x) / width;
  for (let row = Math.max(0, y - 1); row <= Math.min(height - 1, y + 1); row += 1) {
    for (let column = Math.max(0, x - 1); column <= Math.min(width - 1, x + 1); column += 1) {
      if (!mask[row * width + column]) return true;
    }
  }
  return false;
}

function enqueue(state: SmartFillState, pixel: number): void {
  state.queued[pixel] = 1;
  state.queue[state.queueTail] = pixel;
  state.queueTail += 1;
}

/** The next pixel to fill, or null when none is left. */
export function takeNextPixel(state: SmartFillState): number | null {
  if (state.queueHead >= state.queueTail) return null;
  state.queueHead += 1;
  return state.queue[state.queueHead - 1]!;
}

/** Counts the pixel as filled and lines up its neighbours. */
export function settlePixel(state: SmartFillState, pixel: number): void {
  const { width, height } = state.image;
  const x = pixel % width;
  const y = Math.floor(pixel / width);
  state.remaining[pixel] = 0;
  state.filledPixels += 1;
  for (const [dx, dy] of neighbourOffsets) {
    if (x + dx < 0 || x + dx >= width || y + dy < 0 || y + dy >= height) continue;
    const neighbour = pixel + dy * width + dx;
    if (state.remaining[neighbour] && !state.queued[neighbour]) enqueue(state, neighbour);
  }
}

/** Softly painted pixels keep a part of their own colour. */
export function finishFill({ image, mask, result }: SmartFillState): RasterImage {
  for (let pixel = 0; pixel < mask.length; pixel += 1) {
    const covered = mask[pixel]!;
    if (covered === 0 || covered === 255) continue;
    for (let offset = pixel * 4; offset < pixel * 4 + 4; offset += 1) {
      const value = image.data[offset]! * (1 - covered / 255) + (result.data[offset]! * covered) / 255;
      result.data[offset] = roundHalfUp(value);
    }
  }
  return result;
}
