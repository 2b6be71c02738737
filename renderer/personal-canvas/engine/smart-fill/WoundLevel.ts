import type { CoverageMask } from '../pixels/CoverageMask.ts';
import type { CanvasSize } from '../document/PersonalCanvasDocument.ts';
import type { RasterImage } from '../pixels/RasterImage.ts';

/** How far a patch reaches from its middle. */
export const patchReach = 3;

export const pixelStates = { healthy: 0, wounded: 1, missing: 2 } as const;

/** A wounded picture at one of its sizes. A border of missing pixels keeps every patch inside. */
export interface WoundLevel {
  width: number;
  height: number;
  /** Four for each pixel, finer than bytes so that soft light stays soft. */
  colours: Float32Array;
  states: Uint8Array;
  /** The pixels to heal, row by row. */
  wound: Int32Array;
  /** 1 in the middle of each patch that is healthy throughout. */
  isSource: Uint8Array;
}

export function createWoundLevel(image: RasterImage, mask: CoverageMask): WoundLevel {
  const level = createEmptyLevel(image.width, image.height);
  for (let y = 0; y < image.height; y += 1) {
    const start = y * image.width;
    const inside = findInside(level, 0, y);
    level.colours.set(image.data.subarray(start * 4, (start + image.width) * 4), inside * 4);
    for (let x = 0; x < image.width; x += 1) {
      if (mask[start + x]) level.states[inside + x] = pixelStates.wounded;
      // The others lie beside a cut-out product.
      else if (image.data[(start + x) * 4 + 3]) level.states[inside + x] = pixelStates.healthy;
    }
  }
  return completeLevel(level);
}

/** The same at half the size; what touches the wound belongs to it. */
export function halveWoundLevel(large: WoundLevel): WoundLevel {
  const width = Math.ceil((large.width - 2 * patchReach) / 2);
  const height = Math.ceil((large.height - 2 * patchReach) / 2);
  const level = createEmptyLevel(width, height);
  const { colours, states } = level;
  for (let y = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1) {
      const pixel = findInside(level, x, y);
      const four = listFour(large, findInside(large, 2 * x, 2 * y));
      const healthy = four.filter((other) => large.states[other] === pixelStates.healthy);
      if (four.some((other) => large.states[other] === pixelStates.wounded)) states[pixel] = pixelStates.wounded;
      else if (healthy.length > 0) states[pixel] = pixelStates.healthy;
      for (const other of healthy) {
        for (let channel = 0; channel < 4; channel += 1) {
          colours[pixel * 4 + channel]! += large.colours[other * 4 + channel]! / healthy.length;
        }
      }
    }
  }
  return completeLevel(level);
}

export const findInside = ({ width }: CanvasSize, x: number, y: number): number =>
  (y + patchReach) * width + x + patchReach;

/** The pixels that are one at half the size, from the first of them. */
export const listFour = ({ width }: WoundLevel, first: number): number[] => [
  first,
  first + 1,
  first + width,
  first + width + 1,
];

function createEmptyLevel(innerWidth: number, innerHeight: number): Omit<WoundLevel, 'wound' | 'isSource'> {
  const width = innerWidth + 2 * patchReach;
  const height = innerHeight + 2 * patchReach;
  return {
    width,
    height,
    colours: new Float32Array(width * height * 4),
    states: new Uint8Array(width * height).fill(pixelStates.missing),
  };
}

function completeLevel(level: Omit<WoundLevel, 'wound' | 'isSource'>): WoundLevel {
  const { states, width } = level;
  const wound: number[] = [];
  for (let pixel = 0; pixel < states.length; pixel += 1) {
    if (states[pixel] === pixelStates.wounded) wound.push(pixel);
  }
  return { ...level, wound: Int32Array.from(wound), isSource: findSources(states, width) };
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
