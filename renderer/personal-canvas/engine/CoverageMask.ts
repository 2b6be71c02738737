import type { CanvasRect } from './PersonalCanvasDocument.ts';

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
    const row = mask.subarray(y * width, (y + 1) * width);
    const first = row.findIndex((value) => value > threshold);
    if (first < 0) continue;
    if (top < 0) top = y;
    bottom = y;
    left = Math.min(left, first);
    right = Math.max(
      right,
      row.findLastIndex((value) => value > threshold),
    );
  }
  return top < 0 ? null : { x: left, y: top, width: right - left + 1, height: bottom - top + 1 };
}
