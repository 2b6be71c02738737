import { clamp } from '../../../../shared/clamp.ts';
import type { CanvasPoint, CanvasSize } from '../document/PersonalCanvasDocument.ts';

export const minBrushSize = 4;
export const maxBrushSize = 75;
export const minEditorZoom = 0.05;
export const maxEditorZoom = 8;

/** Where the pointer is in the pixels of a raster that an element on the screen shows. */
export function clientToRasterPoint(
  pointer: CanvasPoint,
  elementBox: CanvasSize & { left: number; top: number },
  rasterSize: CanvasSize,
): CanvasPoint {
  const map = (distance: number, shown: number, pixels: number): number =>
    clamp((distance / Math.max(Number.EPSILON, shown)) * pixels, 0, Math.max(0, pixels - 1));
  return {
    x: map(pointer.x - elementBox.left, elementBox.width, rasterSize.width),
    y: map(pointer.y - elementBox.top, elementBox.height, rasterSize.height),
  };
}

export function brushSizeToProxy(size: number, documentWidth: number, proxyWidth: number): number {
  return (clamp(size, minBrushSize, maxBrushSize) * proxyWidth) / Math.max(1, documentWidth);
}

/** The pan that keeps the point under the pointer in place; a pan is measured from the viewport's centre. */
export function zoomAroundPoint(
  pan: CanvasPoint,
  oldZoom: number,
  newZoom: number,
  pointer: CanvasPoint,
  viewportSize: CanvasSize,
): CanvasPoint {
  const before = clampZoom(oldZoom);
  const after = clampZoom(newZoom);
  const move = (position: number, offset: number, viewport: number): number => {
    const distance = position - viewport / 2;
    return distance - ((distance - offset) / before) * after;
  };
  return { x: move(pointer.x, pan.x, viewportSize.width), y: move(pointer.y, pan.y, viewportSize.height) };
}

export const clampZoom = (zoom: number): number => clamp(zoom, minEditorZoom, maxEditorZoom);

/** For an artboard whose top left corner is laid out at the viewport's centre. */
export function artboardTransform(artboardSize: CanvasSize, zoom: number, pan: CanvasPoint): string {
  const x = pan.x - (artboardSize.width * zoom) / 2;
  const y = pan.y - (artboardSize.height * zoom) / 2;
  return `translate(${x}px, ${y}px) scale(${zoom})`;
}
