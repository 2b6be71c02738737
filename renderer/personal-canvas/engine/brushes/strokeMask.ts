import { clamp } from '../../../../shared/clamp.ts';
import { assertMask, type CoverageMask } from '../pixels/CoverageMask.ts';
import type { CanvasPoint, CanvasRect } from '../document/PersonalCanvasDocument.ts';
import { unionRects } from '../geometry/rects.ts';
import { resampleStrokePoints } from './resampleStrokePoints.ts';
import { roundHalfUp } from '../pixels/roundHalfUp.ts';

export interface BrushOptions {
  /** The dab's diameter in pixels of the mask. */
  size: number;
  /** The share of the radius at full strength, 0..100. */
  hardness: number;
  opacity: number;
  /** The distance between dabs; a fifth of the size when absent. */
  spacing?: number;
}

export function createStrokeMask(
  width: number,
  height: number,
  points: readonly CanvasPoint[],
  options: BrushOptions,
  selectionMask?: CoverageMask | null,
): { mask: CoverageMask; dirtyRect: CanvasRect | null } {
  const mask = new Uint8Array(width * height);
  return { mask, dirtyRect: paintStrokeSegment(mask, width, height, points, options, selectionMask) };
}

/** Paints dabs along the points into the mask, and returns what they covered. */
export function paintStrokeSegment(
  mask: CoverageMask,
  width: number,
  height: number,
  points: readonly CanvasPoint[],
  options: BrushOptions,
  selectionMask?: CoverageMask | null,
): CanvasRect | null {
  assertMask(mask, width, height);
  return placeDabs(points, options).reduce<CanvasRect | null>(
    (painted, point) => unionRects(painted, stampBrushDab(mask, width, height, point, options, selectionMask)),
    null,
  );
}

/** The centres of the dabs along the points. */
export const placeDabs = (points: readonly CanvasPoint[], { size, spacing }: BrushOptions): CanvasPoint[] =>
  resampleStrokePoints(points, Math.max(0.5, spacing ?? Math.max(1, size * 0.2)));

/** Paints one round, soft dab into the mask; null when it added nothing. Coverage builds up like paint. */
export function stampBrushDab(
  mask: CoverageMask,
  width: number,
  height: number,
  centre: CanvasPoint,
  options: BrushOptions,
  selectionMask?: CoverageMask | null,
): CanvasRect | null {
  assertMask(mask, width, height);
  if (selectionMask) assertMask(selectionMask, width, height);
  const radius = clamp(options.size, 0.5, 600) / 2;
  const hardness = clamp(options.hardness, 0, 100) / 100;
  const opacity = clamp(options.opacity, 0, 100) / 100;
  const softness = Math.max(1e-6, 1 - hardness);
  const left = clamp(Math.floor(centre.x - radius), 0, width - 1);
  const right = clamp(Math.ceil(centre.x + radius), 0, width - 1);
  const top = clamp(Math.floor(centre.y - radius), 0, height - 1);
  const bottom = clamp(Math.ceil(centre.y + radius), 0, height - 1);
  let hasPainted = false;
  for (let y = top; y <= bottom; y += 1) {
    const dy = y + 0.5 - centre.y;
    for (let x = left; x <= right; x += 1) {
      const index = y * width + x;
      if (hasPainted && mask[index] === 255) continue; // full already, as most of a stroke is
      const dx = x + 0.5 - centre.x;
      const distance = Math.sqrt(dx * dx + dy * dy) / radius;
      if (distance > 1) continue;
      const nearness = distance <= hardness ? 1 : clamp(1 - (distance - hardness) / softness, 0, 1);
      const selected = selectionMask ? selectionMask[index]! / 255 : 1;
      const strength = nearness * nearness * (3 - 2 * nearness) * opacity * selected;
      if (strength <= 0) continue;
      const covered = mask[index]! / 255;
      mask[index] = roundHalfUp((covered + strength * (1 - covered)) * 255);
      hasPainted = true;
    }
  }
  return hasPainted ? { x: left, y: top, width: right - left + 1, height: bottom - top + 1 } : null;
}
