import { clamp } from '../../../../shared/clamp.ts';
import type { CanvasRect, CanvasSize } from '../document/PersonalCanvasDocument.ts';

/** The rect in whole pixels inside the image, at least `minimum` a side where the image is that large. */
export function normalizeRect(rect: CanvasRect, width: number, height: number, minimum = 1): CanvasRect {
  const [x, spanX] = normalizeSpan(rect.x, rect.width, width, minimum);
  const [y, spanY] = normalizeSpan(rect.y, rect.height, height, minimum);
  return { x, y, width: spanX, height: spanY };
}

/** Rounds the length rather than both ends, so that a square stays square; an end on a whole pixel stays put. */
function normalizeSpan(start: number, length: number, size: number, minimum: number): [number, number] {
  const limit = Math.max(1, Math.round(size));
  const from = clamp(start, 0, limit);
  const to = clamp(start + length, from, limit);
  const span = clamp(Math.round(to - from), Math.min(minimum, limit), limit);
  const first = Number.isInteger(from) ? from : Math.round(to) - span;
  return [clamp(first, 0, limit - span), span];
}

export function sameRect(a: CanvasRect | null, b: CanvasRect | null): boolean {
  if (!a || !b) return a === b;
  return a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;
}

/** The whole pixels that the rect touches inside the image; may be empty. */
export function clampRect(rect: CanvasRect, width: number, height: number): CanvasRect {
  const x = clamp(Math.floor(rect.x), 0, width);
  const y = clamp(Math.floor(rect.y), 0, height);
  return {
    x,
    y,
    width: clamp(Math.ceil(rect.x + rect.width), x, width) - x,
    height: clamp(Math.ceil(rect.y + rect.height), y, height) - y,
  };
}

export function growRect(rect: CanvasRect, margin: number, width: number, height: number): CanvasRect {
  return clampRect(
    { x: rect.x - margin, y: rect.y - margin, width: rect.width + 2 * margin, height: rect.height + 2 * margin },
    width,
    height,
  );
}

export const unionClampedRect = (a: CanvasRect, b: CanvasRect, width: number, height: number): CanvasRect =>
  clampRect(unionRects(a, b)!, width, height);

/** The rect around both; one that is missing counts as empty. */
export function unionRects(a: CanvasRect | null, b: CanvasRect | null): CanvasRect | null {
  if (!a) return b && { ...b };
  if (!b) return { ...a };
  const x = Math.min(a.x, b.x);
  const y = Math.min(a.y, b.y);
  return {
    x,
    y,
    width: Math.max(a.x + a.width, b.x + b.width) - x,
    height: Math.max(a.y + a.height, b.y + b.height) - y,
  };
}

/** The common part of two rects that overlap. */
export function intersectRects(a: CanvasRect, b: CanvasRect): CanvasRect {
  const x = Math.max(a.x, b.x);
  const y = Math.max(a.y, b.y);
  return {
    x,
    y,
    width: Math.min(a.x + a.width, b.x + b.width) - x,
    height: Math.min(a.y + a.height, b.y + b.height) - y,
  };
}

/** How far a rect that is moved right and down has to go altogether to stay inside the image. */
export const findWayInside = (
  { x, y, width, height }: CanvasRect,
  image: CanvasSize,
  move = 0,
): [right: number, down: number] => [
  clamp(x + move, 0, Math.max(0, image.width - width)) - x,
  clamp(y + move, 0, Math.max(0, image.height - height)) - y,
];

export const isEmptyRect = (rect: CanvasRect): boolean => rect.width <= 0 || rect.height <= 0;

export const containsRect = (outer: CanvasRect, inner: CanvasRect): boolean =>
  inner.x >= outer.x &&
  inner.y >= outer.y &&
  inner.x + inner.width <= outer.x + outer.width &&
  inner.y + inner.height <= outer.y + outer.height;

export const rectsOverlap = (a: CanvasRect, b: CanvasRect): boolean =>
  a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;

export const scaleRect = (rect: CanvasRect, scaleX: number, scaleY: number): CanvasRect => ({
  x: rect.x * scaleX,
  y: rect.y * scaleY,
  width: rect.width * scaleX,
  height: rect.height * scaleY,
});
