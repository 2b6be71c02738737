/*
 * Rectangle arithmetic on plain values, with edges counted as part of a rectangle.
 */
import type { CanvasPoint, CanvasRect } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';

/**
 * The corners may come in any order: (10, 50) and (4, 20) give x 4, y 20, width 6, height 30.
 */
export const rectFromPoints = (a: CanvasPoint, b: CanvasPoint): CanvasRect => ({
  x: Math.min(a.x, b.x),
  y: Math.min(a.y, b.y),
  width: Math.abs(a.x - b.x),
  height: Math.abs(a.y - b.y),
});

/** Rectangles that only touch intersect, too. */
export const rectsIntersect = (a: CanvasRect, b: CanvasRect): boolean =>
  a.x <= b.x + b.width && a.x + a.width >= b.x && a.y <= b.y + b.height && a.y + a.height >= b.y;

/**
 * A rectangle contains itself, too.
 */
export const containsRect = (outer: CanvasRect, { x, y, width, height }: CanvasRect): boolean =>
  outer.x <= x && outer.y <= y && outer.x + outer.width >= x + width && outer.y + outer.height >= y + height;
