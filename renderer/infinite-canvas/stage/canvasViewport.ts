import { clamp } from '../../../shared/clamp.ts';
import {
  type CanvasPoint,
  type CanvasRect,
  type CanvasSize,
  getInfiniteCanvasNodeLayoutFootprint,
  infiniteCanvasMaximumZoom,
  infiniteCanvasMinimumZoom,
} from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { type CanvasViewport, originalViewport } from '../CanvasState.ts';
import { getInfiniteNodeCardSize } from '../nodes/getInfiniteNodeCardSize.ts';

/** What the minimap shows. Nodes may lie outside of it. */
export const canvasWorldSize: CanvasSize = { width: 9000, height: 6000 };

const largestFitZoom = 1.15;

export const clampZoom = (zoom: number): number => clamp(zoom, infiniteCanvasMinimumZoom, infiniteCanvasMaximumZoom);

/** Keeps lines and text sharp. */
export function snapToDevicePixel(length: number): number {
  const ratio = globalThis.devicePixelRatio || 1;
  return Math.round(length * ratio) / ratio;
}

/** What lies at a point of the stage. */
export const toWorld = ({ panX, panY, zoom }: CanvasViewport, { x, y }: CanvasPoint): CanvasPoint => ({
  x: (x - panX) / zoom,
  y: (y - panY) / zoom,
});

/** The view in which a point of the world lies at a point of the stage. */
export const placeInView = (world: CanvasPoint, { x, y }: CanvasPoint, zoom: number): CanvasViewport => ({
  panX: snapToDevicePixel(x - world.x * zoom),
  panY: snapToDevicePixel(y - world.y * zoom),
  zoom,
});

export const findCentre = ({ width, height }: CanvasSize): CanvasPoint => ({ x: width / 2, y: height / 2 });

/** The room that all nodes take up, results that are still to come included. The list must not be empty. */
export function nodesBoundingRect(nodes: readonly WorkflowNode[]): CanvasRect {
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const node of nodes) {
    const card = getInfiniteNodeCardSize(node);
    const footprint = getInfiniteCanvasNodeLayoutFootprint(node);
    left = Math.min(left, node.x);
    top = Math.min(top, node.y);
    right = Math.max(right, node.x + Math.max(card.width, footprint.width));
    bottom = Math.max(bottom, node.y + Math.max(card.height, footprint.height));
  }
  return { x: left, y: top, width: right - left, height: bottom - top };
}

/** Shows all nodes with a margin around them. */
export function fitInfiniteCanvasView(nodes: readonly WorkflowNode[], stage: CanvasSize): CanvasViewport {
  if (nodes.length === 0 || stage.width <= 0 || stage.height <= 0) return originalViewport;
  const { x, y, width, height } = nodesBoundingRect(nodes);
  const room = (length: number): number => length - clamp(0.16 * length, 24, 180);
  const zoom = clamp(
    Math.min(room(stage.width) / Math.max(1, width), room(stage.height) / Math.max(1, height)),
    infiniteCanvasMinimumZoom,
    largestFitZoom,
  );
  return placeInView({ x: x + width / 2, y: y + height / 2 }, findCentre(stage), zoom);
}

/** A stored view as it can be shown. */
export function normalizeCanvasViewport(
  stored: unknown,
  nodes: readonly WorkflowNode[],
  stage: CanvasSize,
): CanvasViewport {
  const known = (stored ?? {}) as Partial<Record<keyof CanvasViewport, unknown>>;
  const [panX, panY] = [Number(known.panX) || 0, Number(known.panY) || 0];
  const zoom = clampZoom(Number(known.zoom) || 1);
  // Older versions stored how far the world had moved the other way: then nothing is in sight.
  const isReversed =
    panX >= 0 &&
    panY >= 0 &&
    nodes.some(({ x, y }) => x > stage.width || y > stage.height) &&
    !nodes.some(({ x, y }) => x * zoom + panX < stage.width && y * zoom + panY < stage.height);
  const sign = isReversed ? -1 : 1;
  return { panX: snapToDevicePixel(panX * sign) || 0, panY: snapToDevicePixel(panY * sign) || 0, zoom };
}

/** What the stage shows of the world, in per cent. */
export function minimapViewportRect(
  { panX, panY, zoom }: CanvasViewport,
  stage: CanvasSize,
): { left: number; top: number; width: number; height: number } {
  const share = (length: number, world: number): number => (length / zoom / world) * 100;
  const size = (length: number, world: number): number => clamp(length > 0 ? share(length, world) : 18, 8, 100);
  return {
    left: clamp(share(-panX, canvasWorldSize.width), 0, 100) || 0,
    top: clamp(share(-panY, canvasWorldSize.height), 0, 100) || 0,
    width: size(stage.width, canvasWorldSize.width),
    height: size(stage.height, canvasWorldSize.height),
  };
}
