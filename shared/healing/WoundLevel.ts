/** How far a patch reaches from its middle. */
export const patchReach = 3;

export const pixelStates = { healthy: 0, wounded: 1, missing: 2 } as const;

/** Four bytes for each pixel, red, green, blue and alpha. */
export interface Picture {
  width: number;
  height: number;
  data: Uint8ClampedArray;
}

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

export function createWoundLevel(image: Picture, mask: Uint8Array): WoundLevel {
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

/**
 * The same at half the size; what touches the wound belongs to it. Each pixel is the mean of a wider area than its own,
 * so that an edge looks alike wherever it falls between the pixels.
 */
export function halveWoundLevel(large: WoundLevel): WoundLevel {
  const width = Math.ceil((large.width - 2 * patchReach) / 2);
  const height = Math.ceil((large.height - 2 * patchReach) / 2);
  const level = createEmptyLevel(width, height);
  for (let y = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1) {
      const pixel = findInside(level, x, y);
      const first = findInside(large, 2 * x, 2 * y);
      const own = [first, first + 1, first + large.width, first + large.width + 1].map((other) => large.states[other]);
      if (own.includes(pixelStates.wounded)) level.states[pixel] = pixelStates.wounded;
      else if (own.includes(pixelStates.healthy)) {
        level.states[pixel] = pixelStates.healthy;
        takeMean(level.colours, pixel, large, first - large.width - 1);
      }
    }
  }
  return completeLevel(level);
}

/** Of the healthy ones among sixteen pixels. */
function takeMean(colours: Float32Array, pixel: number, large: WoundLevel, first: number): void {
  let count = 0;
  for (let row = first; row < first + 4 * large.width; row += large.width) {
    for (let other = row; other < row + 4; other += 1) {
      if (large.states[other] !== pixelStates.healthy) continue;
      count += 1;
      for (let channel = 0; channel < 4; channel += 1) {
        colours[pixel * 4 + channel]! += large.colours[other * 4 + channel]!;
      }
    }
  }
  for (let channel = 0; channel < 4; channel += 1) colours[pixel * 4 + channel]! /= count;
}

export const findInside = ({ width }: Pick<WoundLevel, 'width'>, x: number, y: number): number =>
  (y + patchReach) * width + x + patchReach;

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
  return { ...level, wound: listPixels(states, pixelStates.wounded), isSource: findSources(states, width) };
}

export function listPixels(states: Uint8Array, state: number): Int32Array {
  const pixels: number[] = [];
  for (let pixel = 0; pixel < states.length; pixel += 1) if (states[pixel] === state) pixels.push(pixel);
  return Int32Array.from(pixels);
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
