import type { CoverageMask } from '../pixels/CoverageMask.ts';
import { createRaster, type RasterImage } from '../pixels/RasterImage.ts';

/** How far a patch reaches from its middle. */
export const patchReach = 3;

export const pixelStates = { healthy: 0, wounded: 1, missing: 2 } as const;

/** A wounded picture at one of its sizes. A border of missing pixels keeps every patch inside. */
export interface WoundLevel {
  picture: RasterImage;
  states: Uint8Array;
  /** The pixels to heal, row by row. */
  wound: Int32Array;
  /** 1 in the middle of each patch that is healthy throughout. */
  isSource: Uint8Array;
}

export function createWoundLevel(image: RasterImage, mask: CoverageMask): WoundLevel {
  const picture = createRaster(image.width + 2 * patchReach, image.height + 2 * patchReach);
  const states = new Uint8Array(picture.width * picture.height).fill(pixelStates.missing);
  for (let y = 0; y < image.height; y += 1) {
    for (let x = 0; x < image.width; x += 1) {
      const from = y * image.width + x;
      if (mask[from]) states[findInside(picture, x, y)] = pixelStates.wounded;
      // The others lie beside a cut-out product.
      else if (image.data[from * 4 + 3]) states[findInside(picture, x, y)] = pixelStates.healthy;
    }
    const row = image.data.subarray(y * image.width * 4, (y + 1) * image.width * 4);
    picture.data.set(row, findInside(picture, 0, y) * 4);
  }
  return completeLevel(picture, states);
}

/** The same at half the size; what touches the wound belongs to it. */
export function halveWoundLevel({ picture: large, states: largeStates }: WoundLevel): WoundLevel {
  const width = Math.ceil((large.width - 2 * patchReach) / 2);
  const height = Math.ceil((large.height - 2 * patchReach) / 2);
  const picture = createRaster(width + 2 * patchReach, height + 2 * patchReach);
  const states = new Uint8Array(picture.width * picture.height).fill(pixelStates.missing);
  for (let y = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1) {
      const first = findInside(large, 2 * x, 2 * y);
      const four = [first, first + 1, first + large.width, first + large.width + 1];
      const healthy = four.filter((pixel) => largeStates[pixel] === pixelStates.healthy);
      const pixel = findInside(picture, x, y);
      if (four.some((other) => largeStates[other] === pixelStates.wounded)) states[pixel] = pixelStates.wounded;
      else if (healthy.length > 0) states[pixel] = pixelStates.healthy;
      for (let channel = 0; channel < 4; channel += 1) {
        const sum = healthy.reduce((total, other) => total + large.data[other * 4 + channel]!, 0);
        picture.data[pixel * 4 + channel] = sum / (healthy.length || 1);
      }
    }
  }
  return completeLevel(picture, states);
}

export const findInside = ({ width }: RasterImage, x: number, y: number): number =>
  (y + patchReach) * width + x + patchReach;

function completeLevel(picture: RasterImage, states: Uint8Array): WoundLevel {
  const wound: number[] = [];
  for (let pixel = 0; pixel < states.length; pixel += 1) {
    if (states[pixel] === pixelStates.wounded) wound.push(pixel);
  }
  return { picture, states, wound: Int32Array.from(wound), isSource: findSources(states, picture.width) };
}

/** Counts healthy pixels along the rows, then full rows along the columns. */
function findSources(states: Uint8Array, width: number): Uint8Array {
  const side = 2 * patchReach + 1;
  const isSource = new Uint8Array(states.length);
  const fullRows = new Uint32Array(width);
  for (let start = 0; start < states.length; start += width) {
    let healthy = 0;
    for (let x = 0; x < width; x += 1) {
      healthy = states[start + x] === pixelStates.healthy ? healthy + 1 : 0;
      const middle = x - patchReach;
      if (middle < 0) continue;
      fullRows[middle] = healthy >= side ? fullRows[middle]! + 1 : 0;
      if (fullRows[middle] >= side) isSource[start - patchReach * width + middle] = 1;
    }
  }
  return isSource;
}

/** How many steps the innermost pixel of the wound lies from its edge. */
export function measureDepth({ picture: { width }, states, wound }: WoundLevel): number {
  const depths = new Uint16Array(states.length);
  const touch = (pixel: number, back: number): void => {
    const nearest = Math.min(
      depths[pixel - back]!,
      depths[pixel - back * width]!,
      depths[pixel - back * (width + 1)]!,
      depths[pixel - back * (width - 1)]!,
    );
    depths[pixel] = back > 0 ? nearest + 1 : Math.min(depths[pixel]!, nearest + 1);
  };
  for (const pixel of wound) touch(pixel, 1);
  return wound.reduceRight((deepest, pixel) => {
    touch(pixel, -1);
    return Math.max(deepest, depths[pixel]!);
  }, 0);
}
