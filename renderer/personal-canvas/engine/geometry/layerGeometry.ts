/*
 * Converts between document points and the local coordinates of a rotated layer, and builds hit
 * tests, turning and corner resizing on that. A layer's x and y are where its local origin, the
 * top left corner, lies in the document, and its rotation turns about that corner. Hence whatever
 * changes rotation or size about another point must work out x and y anew.
 */
import { clamp } from '../../../../shared/clamp.ts';
import type { CanvasPoint, LayerBox } from '../document/PersonalCanvasDocument.ts';

export type LayerCorner = 'nw' | 'ne' | 'sw' | 'se';

/**
 * Corners as fractions of the box; multiplied by width and height they give local points.
 */
const cornerPositions: Record<LayerCorner, CanvasPoint> = {
  nw: { x: 0, y: 0 },
  ne: { x: 1, y: 0 },
  sw: { x: 0, y: 1 },
  se: { x: 1, y: 1 },
};
const cornersInHitOrder = Object.keys(cornerPositions) as LayerCorner[];
const oppositeCorners: Record<LayerCorner, LayerCorner> = { nw: 'se', se: 'nw', ne: 'sw', sw: 'ne' };

/**
 * Positive degrees turn the x axis toward the y axis, clockwise where y points down: (1, 0) by 90
 * gives (0, 1).
 */
export function rotateVector(vector: CanvasPoint, degrees: number): CanvasPoint {
  const angle = (degrees * Math.PI) / 180;
  const cosine = Math.cos(angle);
  const sine = Math.sin(angle);
  return { x: vector.x * cosine - vector.y * sine, y: vector.x * sine + vector.y * cosine };
}

export function layerLocalToDocument(layer: LayerBox, point: CanvasPoint): CanvasPoint {
  const turned = rotateVector(point, layer.rotation);
  return { x: layer.x + turned.x, y: layer.y + turned.y };
}

/**
 * The exact inverse of layerLocalToDocument: it takes the position off first and then turns back.
 */
export function documentToLayerLocal(layer: LayerBox, point: CanvasPoint): CanvasPoint {
  return rotateVector({ x: point.x - layer.x, y: point.y - layer.y }, -layer.rotation);
}

/** Turns the layer about the centre of its box. */
export function setLayerRotation<Layer extends LayerBox>(layer: Layer, degrees: number): Layer {
  const middle = { x: layer.width / 2, y: layer.height / 2 };
  const centre = layerLocalToDocument(layer, middle);
  // Where the centre lies from the origin after the turn; taking it off the old centre gives the
  // new position. A 100 by 50 layer at (0, 0) turned to 90 degrees has its centre at (50, 25) and
  // moves to (75, -25).
  const turned = rotateVector(middle, degrees);
  return { ...layer, rotation: degrees, x: centre.x - turned.x, y: centre.y - turned.y };
}

export function pointInLayer(point: CanvasPoint, layer: LayerBox, tolerance = 0): boolean {
  const reach = Math.max(0, tolerance);
  const { x, y } = documentToLayerLocal(layer, point);
  return x >= -reach && x <= layer.width + reach && y >= -reach && y <= layer.height + reach;
}

export function hitTestLayerCorner(point: CanvasPoint, layer: LayerBox, tolerance: number): LayerCorner | null {
  const reach = Math.max(1, tolerance);
  const isNear = (corner: LayerCorner): boolean => {
    const position = findCorner(layer, corner);
    return Math.hypot(position.x - point.x, position.y - point.y) <= reach;
  };
  // Where several corners are in reach, the first in the order of cornerPositions wins, not the
  // nearest.
  return cornersInHitOrder.find(isNear) ?? null;
}

function findCorner(layer: LayerBox, corner: LayerCorner): CanvasPoint {
  const position = cornerPositions[corner];
  return layerLocalToDocument(layer, { x: position.x * layer.width, y: position.y * layer.height });
}

/** Scales the box evenly by dragging a corner to a point; the opposite corner stays where it is. */
export function resizeRotatedLayerFromCorner(
  layer: LayerBox,
  corner: LayerCorner,
  point: CanvasPoint,
  minimumScale = 0.05,
  maximumScale = 64,
): LayerBox & { scale: number } {
  const anchor = findCorner(layer, oppositeCorners[corner]);
  // Turned back into the layer's axes, so that width and height can be compared with the drag
  // directly.
  const drag = rotateVector({ x: point.x - anchor.x, y: point.y - anchor.y }, -layer.rotation);
  const dragged = cornerPositions[corner];
  // The axis pulled further decides: a 200 by 100 layer dragged to 300 by 120 gets 1.5, not 1.2.
  // Dragging left or up counts as growth for corners on that side; past the anchor on both axes
  // the value is negative and the minimum scale applies.
  const wantedScale = Math.max(
    (dragged.x ? drag.x : -drag.x) / Math.max(1, layer.width),
    (dragged.y ? drag.y : -drag.y) / Math.max(1, layer.height),
  );
  const scale = clamp(wantedScale, minimumScale, maximumScale);
  // Sides stay at least 1 long, so on a tiny layer they can be larger than the returned scale
  // suggests.
  const width = Math.max(1, layer.width * scale);
  const height = Math.max(1, layer.height * scale);
  const fixed = cornerPositions[oppositeCorners[corner]];
  // The way from the new origin to the fixed corner; subtracting it puts that corner back on the
  // anchor.
  const offset = rotateVector({ x: fixed.x * width, y: fixed.y * height }, layer.rotation);
  return { x: anchor.x - offset.x, y: anchor.y - offset.y, width, height, rotation: layer.rotation, scale };
}
