/*
 * Handles the four corners of a layer, whether they follow from its rotated box or were set freely
 * as a perspective. Stored perspective corners are document points and take the place of the box,
 * so its position and rotation no longer count for outline or hit tests. The functions find
 * corners, outlines and hits from these points, and perspectiveMapPoint carries the unit square
 * onto them. Corners are not changed in place; moving or cloning makes new points.
 */
import { layerLocalToDocument, pointInLayer } from './layerGeometry.ts';
import type {
  CanvasPoint,
  CanvasRect,
  ImageLayer,
  LayerBox,
  PerspectiveCorners,
  TextLayer,
} from '../document/PersonalCanvasDocument.ts';

export type PerspectiveCornerKey = keyof PerspectiveCorners;

/**
 * Runs around the outline, and decides which corner pickPerspectiveCorner prefers when two are
 * equally near.
 */
export const perspectiveCornerKeys: PerspectiveCornerKey[] = ['topLeft', 'topRight', 'bottomRight', 'bottomLeft'];

/** The document point of a point in the layer's own, unturned coordinates. */
export const rotatedLayerPoint = (layer: LayerBox, localX: number, localY: number): CanvasPoint =>
  layerLocalToDocument(layer, { x: localX, y: localY });

/**
 * Computed from the box alone; a perspective on the layer is ignored here, so callers check for
 * one first.
 */
export const layerCorners = (layer: LayerBox): PerspectiveCorners => ({
  topLeft: rotatedLayerPoint(layer, 0, 0),
  topRight: rotatedLayerPoint(layer, layer.width, 0),
  bottomRight: rotatedLayerPoint(layer, layer.width, layer.height),
  bottomLeft: rotatedLayerPoint(layer, 0, layer.height),
});

/** The box around a layer as it is drawn, turned or warped. */
export function findOutline(layer: LayerBox & { perspective?: PerspectiveCorners }): CanvasRect {
  // The order of the corners does not matter, as only the smallest and largest coordinates are
  // used.
  const corners = Object.values(layer.perspective ?? layerCorners(layer));
  const xs = corners.map(({ x }) => x);
  const ys = corners.map(({ y }) => y);
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  return { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y };
}

/** Where the corners of the picture itself lie, which a flip exchanges. */
export function pictureCorners(layer: ImageLayer): PerspectiveCorners {
  const { topLeft, topRight, bottomRight, bottomLeft } = layer.perspective ?? layerCorners(layer);
  const [left, right] = [
    { top: topLeft, bottom: bottomLeft },
    { top: topRight, bottom: bottomRight },
  ];
  // A horizontal flip exchanges the sides and the vertical one then exchanges top and bottom
  // within each. With flipX alone, the picture's top left lies at the layer's top right corner.
  const [first, last] = layer.flipX ? [right, left] : [left, right];
  return layer.flipY
    ? { topLeft: first.bottom, topRight: last.bottom, bottomRight: last.top, bottomLeft: first.top }
    : { topLeft: first.top, topRight: last.top, bottomRight: last.bottom, bottomLeft: first.bottom };
}

/**
 * Compares distances with a small allowance, as corners that went through rotation differ by
 * rounding.
 */
export const sameCorners = (a: PerspectiveCorners, b: PerspectiveCorners): boolean =>
  perspectiveCornerKeys.every((key) => Math.hypot(a[key].x - b[key].x, a[key].y - b[key].y) < 0.01);

/**
 * Shifting by zero builds new point objects, so the copy shares none with its source; undefined
 * stays undefined.
 */
export const clonePerspective = (corners?: PerspectiveCorners): PerspectiveCorners | undefined =>
  corners && offsetPerspective(corners, 0, 0);

export function offsetPerspective(corners: PerspectiveCorners, dx: number, dy: number): PerspectiveCorners {
  const move = ({ x, y }: CanvasPoint): CanvasPoint => ({ x: x + dx, y: y + dy });
  return {
    topLeft: move(corners.topLeft),
    topRight: move(corners.topRight),
    bottomRight: move(corners.bottomRight),
    bottomLeft: move(corners.bottomLeft),
  };
}

/** The nearest corner within the tolerance. */
export function pickPerspectiveCorner(
  point: CanvasPoint,
  corners: PerspectiveCorners,
  tolerance: number,
): PerspectiveCornerKey | null {
  let picked: PerspectiveCornerKey | null = null;
  let nearest = Infinity;
  for (const key of perspectiveCornerKeys) {
    const distance = Math.hypot(corners[key].x - point.x, corners[key].y - point.y);
    // A corner exactly at the tolerance still counts, and on a tie the earlier key stays.
    if (distance > tolerance || distance >= nearest) continue;
    picked = key;
    nearest = distance;
  }
  return picked;
}

/** Points on an edge count as inside, whichever way the triangle turns. */
export function pointInTriangle(point: CanvasPoint, a: CanvasPoint, b: CanvasPoint, c: CanvasPoint): boolean {
  // A cross product: its sign tells on which side of the line the point lies, and 0 means on the
  // line.
  const side = (from: CanvasPoint, to: CanvasPoint): number =>
    (to.x - from.x) * (point.y - from.y) - (to.y - from.y) * (point.x - from.x);
  const sides = [side(a, b), side(b, c), side(c, a)];
  // Inside, the signs agree, all positive or all negative depending on the direction of the
  // corners. Only a mix of both puts the point outside, and zeros never do.
  return !(sides.some((value) => value < 0) && sides.some((value) => value > 0));
}

/**
 * Splits the shape along the diagonal from top left to bottom right. Both triangles include that
 * diagonal, so there is no gap between them.
 */
export const pointInPerspective = (point: CanvasPoint, corners: PerspectiveCorners): boolean =>
  pointInTriangle(point, corners.topLeft, corners.topRight, corners.bottomRight) ||
  pointInTriangle(point, corners.topLeft, corners.bottomRight, corners.bottomLeft);

/** Whether the layer lies under a point, warped or not. */
export const coversPoint = (layer: TextLayer | ImageLayer, point: CanvasPoint, tolerance: number): boolean =>
  layer.kind === 'image' && layer.perspective
    ? pointInPerspective(point, layer.perspective)
    : pointInLayer(point, layer, tolerance);

/** Where a point of the unit square lands when the square is stretched onto the corners. */
export function perspectiveMapPoint(corners: PerspectiveCorners, u: number, v: number): CanvasPoint {
  // Solves the projective map that takes (0, 0), (1, 0), (1, 1) and (0, 1) to the corners p0 to p3
  // in that order.
  const { topLeft: p0, topRight: p1, bottomRight: p2, bottomLeft: p3 } = corners;
  const dx1 = p1.x - p2.x;
  const dx2 = p3.x - p2.x;
  // How far the corners are from forming a parallelogram. At zero in x and y, g and h vanish, w is
  // 1 and the map is a plain affine one.
  const dx3 = p0.x - p1.x + p2.x - p3.x;
  const dy1 = p1.y - p2.y;
  const dy2 = p3.y - p2.y;
  const dy3 = p0.y - p1.y + p2.y - p3.y;
  const determinant = dx1 * dy2 - dx2 * dy1;
  // The two edges meeting at the bottom right are parallel or have no length, so the division
  // below is impossible; the corners are blended by weight instead, which still meets all four.
  if (Math.abs(determinant) < 1e-8) {
    const blend = (axis: 'x' | 'y'): number =>
      p0[axis] * (1 - u) * (1 - v) + p1[axis] * u * (1 - v) + p2[axis] * u * v + p3[axis] * (1 - u) * v;
    return { x: blend('x'), y: blend('y') };
  }
  const g = (dx3 * dy2 - dx2 * dy3) / determinant;
  const h = (dx1 * dy3 - dx3 * dy1) / determinant;
  // The divisor that foreshortens. For corners (0, 0), (4, 0), (3, 2), (1, 2), g is 0 and h is 1;
  // the middle of the square has w = 1.5 and lands at (2, 1.33), nearer the short side than
  // halfway.
  const w = g * u + h * v + 1;
  // Points here would run off to infinity, so a finite corner is returned, as a copy that callers
  // may change.
  if (Math.abs(w) < 1e-8) return { ...p2 };
  const map = (axis: 'x' | 'y'): number =>
    ((p1[axis] - p0[axis] + g * p1[axis]) * u + (p3[axis] - p0[axis] + h * p3[axis]) * v + p0[axis]) / w;
  return { x: map('x'), y: map('y') };
}
