import type { CanvasRect } from '../../engine/document/PersonalCanvasDocument.ts';

/** The largest rect of the ratio width : height in the middle of the given one. */
export function fitRectToAspect(rect: CanvasRect, width: number, height: number): CanvasRect {
  const ratio = width / Math.max(1, height);
  const rectRatio = rect.width / Math.max(1, rect.height);
  if (Math.abs(ratio - rectRatio) < 0.0001) return { ...rect };
  if (ratio > rectRatio) {
    const fitted = rect.width / ratio;
    return { x: rect.x, y: rect.y + (rect.height - fitted) / 2, width: rect.width, height: fitted };
  }
  const fitted = rect.height * ratio;
  return { x: rect.x + (rect.width - fitted) / 2, y: rect.y, width: fitted, height: rect.height };
}
