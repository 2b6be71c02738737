import type { CanvasRect, CarriedPlace, PerspectiveCorners } from '../document/PersonalCanvasDocument.ts';
import { offsetPerspective, perspectiveMapPoint } from '../geometry/perspective.ts';
import { drawMesh, listMeshTriangles, type MapPoint } from './drawImageLayer.ts';

/** Draws one part of a painted layer where the picture under it has taken it. */
export function drawCarriedStrokes(
  context: CanvasRenderingContext2D,
  { from, to }: CarriedPlace,
  strokes: CanvasImageSource,
  part: CanvasRect,
  region: CanvasRect,
): void {
  const start = offsetPerspective(from, -part.x, -part.y);
  drawMesh(context, strokes, part, mapOnto(start), mapOnto(to), region);
}

/** What of a painted layer shows in a region once it was taken along. */
export function findCarriedPart({ from, to }: CarriedPlace, region: CanvasRect): CanvasRect | null {
  const points = listMeshTriangles(mapOnto(from), mapOnto(to), region).flatMap(({ source }) => source);
  if (points.length === 0) return null;
  const xs = points.map(({ x }) => x);
  const ys = points.map(({ y }) => y);
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  return { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y };
}

const mapOnto =
  (corners: PerspectiveCorners): MapPoint =>
  (u, v) =>
    perspectiveMapPoint(corners, u, v);
