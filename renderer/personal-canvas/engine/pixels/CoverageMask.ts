import type { CanvasRect } from '../document/PersonalCanvasDocument.ts';

/** One byte a pixel, from 0 outside to 255 inside; its size is carried beside it. */
export type CoverageMask = Uint8Array;

export function assertMask(mask: CoverageMask, width: number, height: number): void {
  if (mask.length !== width * height) {
    throw new RangeError(`Mask data length must be ${width * height}, received ${mask.length}.`);
  }
}

/** Replaces, adds to or subtracts from the current mask. */
export function combineMasks(current: CoverageMask | null, next: CoverageMask, mode = 'replace'): CoverageMask {
  if (!current || mode === 'replace') return new Uint8Array(next);
  if (current.length !== next.length) throw new RangeError('Selection masks must have matching dimensions.');
  return current.map((value, index) =>
    mode === 'add' ? Math.max(value, next[index]!) : Math.round(value * (1 - next[index]! / 255)),
  );
}

export const invertMask = (mask: CoverageMask): CoverageMask => mask.map((value) => 255 - value);

/** The smallest rect around the pixels above the threshold. */
export function maskBoundingBox(mask: CoverageMask, width: number, height: number, threshold = 0): CanvasRect | null {
  assertMask(mask, width, height);
  let left = width;
  let right = -1;
  let top = -1;
  let bottom = -1;
  for (let y = 0; y < height; y += 1) {
    const row = y * width;
    let first = 0;
    while (first < width && mask[row + first]! <= threshold) first += 1;
    if (first === width) continue;
    let last = width - 1;
    while (mask[row + last]! <= threshold) last -= 1;
    if (top < 0) top = y;
    bottom = y;
    left = Math.min(left, first);
    right = Math.max(right, last);
  }
  return top < 0 ? null : { x: left, y: top, width: right - left + 1, height: bottom - top + 1 };
}

/** The part of a mask under a rect that lies inside it. */
export function cropMask(mask: CoverageMask, maskWidth: number, rect: CanvasRect): CoverageMask {
  const part = new Uint8Array(rect.width * rect.height);
  for (let row = 0; row < rect.height; row += 1) {
    const start = (rect.y + row) * maskWidth + rect.x;
    part.set(mask.subarray(start, start + rect.width), row * rect.width);
  }
  return part;
}
