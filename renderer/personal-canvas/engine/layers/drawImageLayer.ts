/*
 * Draws a picture layer on a canvas, either flat or warped onto four corners. A flat one needs
 * only the canvas's own move, turn and mirror. A canvas transform cannot bend a picture in
 * perspective, so a warped one is cut into a grid of triangles, each drawn with its own transform
 * and clip. `listMeshTriangles` pairs source and target triangles and drops those outside the
 * region; `drawMesh` draws the rest. Both take mapping functions, so other callers can warp
 * between any two shapes.
 */
import type { CanvasPoint, CanvasRect, CanvasSize, ImageLayer } from '../document/PersonalCanvasDocument.ts';
import { perspectiveMapPoint } from '../geometry/perspective.ts';

/**
 * Order matters: a corner of the source belongs to the corner with the same index in the target.
 */
type Triangle = readonly [CanvasPoint, CanvasPoint, CanvasPoint];

/**
 * Cells along each side, so 200 triangles in all. Within each the picture is stretched evenly, so
 * more cells follow the perspective more closely but cost more draws.
 */
const meshSize = 10;

/** Draws in document coordinates; the region spares parts of a warped picture that cannot be seen in it. */
export function drawImageLayer(
  context: CanvasRenderingContext2D,
  layer: ImageLayer,
  image: CanvasImageSource,
  region?: CanvasRect,
): void {
  if (layer.perspective) {
    drawPerspectiveImage(context, layer, image, region);
    return;
  }
  context.save();
  context.translate(layer.x, layer.y);
  // The origin is already at the layer's corner, so the picture turns about that corner and not
  // about its middle.
  context.rotate((layer.rotation * Math.PI) / 180);
  if (layer.flipX || layer.flipY) {
    // Mirroring throws the picture to the other side of the origin; this shift brings it back. At
    // a width of 200, the left edge lands at 200 and the right edge at 0.
    context.translate(layer.flipX ? layer.width : 0, layer.flipY ? layer.height : 0);
    context.scale(layer.flipX ? -1 : 1, layer.flipY ? -1 : 1);
  }
  context.drawImage(image, 0, 0, Math.max(1, layer.width), Math.max(1, layer.height));
  context.restore();
}

/** Stretches the picture onto its four corners as a mesh of triangles. */
export function drawPerspectiveImage(
  context: CanvasRenderingContext2D,
  layer: ImageLayer,
  image: CanvasImageSource,
  region?: CanvasRect,
): void {
  const { perspective, flipX, flipY } = layer;
  if (!perspective) return;
  const width = Math.max(1, layer.width);
  const height = Math.max(1, layer.height);
  // Points are measured in the picture stretched to the layer's size. Flipping swaps the source
  // side and leaves the corners alone: with `flipX` and a width of 200, u = 0.1 reads from x =
  // 180.
  const findSource = (u: number, v: number): CanvasPoint => ({
    x: (flipX ? 1 - u : u) * width,
    y: (flipY ? 1 - v : v) * height,
  });
  drawMesh(context, image, { width, height }, findSource, (u, v) => perspectiveMapPoint(perspective, u, v), region);
}

/** Where a point of the unit square lies. */
export type MapPoint = (u: number, v: number) => CanvasPoint;

/** Draws the picture so that its points at the source come to lie at the target. */
export function drawMesh(
  context: CanvasRenderingContext2D,
  image: CanvasImageSource,
  { width, height }: CanvasSize,
  findSource: MapPoint,
  findTarget: MapPoint,
  region?: CanvasRect,
): void {
  context.save();
  // Soft edges of neighbours add up to a full pixel; drawn over each other they would leave a faint mesh.
  context.globalCompositeOperation = 'lighter';
  for (const { source, target } of listMeshTriangles(findSource, findTarget, region)) {
    // The region has already been tested against the targets; this drops triangles whose source
    // lies beside the picture, as happens when it is only a part of a layer.
    if (!triangleTouchesRegion(source, { x: 0, y: 0, width, height })) continue;
    drawImageTriangle(context, image, width, height, source, target);
  }
  context.restore();
}

export function listMeshTriangles(findSource: MapPoint, findTarget: MapPoint, region?: CanvasRect) {
  const triangles: { source: Triangle; target: Triangle }[] = [];
  for (let row = 0; row < meshSize; row += 1) {
    for (let column = 0; column < meshSize; column += 1) {
      // Both maps get the same cell, which is what pairs the corners.
      const from = findCellCorners(column, row, findSource);
      const to = findCellCorners(column, row, findTarget);
      // Corners 0, 1, 2 and 0, 2, 3 share the diagonal from 0 to 2 and together cover the cell
      // once.
      for (const [second, third] of [
        [1, 2],
        [2, 3],
      ] as const) {
        const target: Triangle = [to[0], to[second], to[third]];
        if (triangleTouchesRegion(target, region)) {
          triangles.push({ source: [from[0], from[second], from[third]], target });
        }
      }
    }
  }
  return triangles;
}

/** Clockwise from the top left. */
function findCellCorners(
  column: number,
  row: number,
  map: (u: number, v: number) => CanvasPoint,
): [CanvasPoint, CanvasPoint, CanvasPoint, CanvasPoint] {
  // Column 3 runs from 0.3 to 0.4, and column 4 starts from that same quotient, so neighbours meet
  // without a gap.
  const [left, right] = [column / meshSize, (column + 1) / meshSize];
  const [top, bottom] = [row / meshSize, (row + 1) / meshSize];
  return [map(left, top), map(right, top), map(right, bottom), map(left, bottom)];
}

export function triangleTouchesRegion(triangle: Triangle, region?: CanvasRect): boolean {
  if (!region) return true;
  const xs = triangle.map(({ x }) => x);
  const ys = triangle.map(({ y }) => y);
  // Compares bounding boxes, edges included. A slanted triangle may pass though only its box
  // touches, which costs a draw but loses nothing.
  return (
    Math.max(...xs) >= region.x &&
    Math.min(...xs) <= region.x + region.width &&
    Math.max(...ys) >= region.y &&
    Math.min(...ys) <= region.y + region.height
  );
}

/** Draws the part of the picture under the source triangle so that it fills the destination triangle. */
export function drawImageTriangle(
  context: CanvasRenderingContext2D,
  image: CanvasImageSource,
  width: number,
  height: number,
  source: Triangle,
  destination: Triangle,
): void {
  const e1 = subtract(source[1], source[0]);
  const e2 = subtract(source[2], source[0]);
  const f1 = subtract(destination[1], destination[0]);
  const f2 = subtract(destination[2], destination[0]);
  const determinant = e1.x * e2.y - e1.y * e2.x;
  // The source triangle has next to no area, and the divisions below would blow up.
  if (Math.abs(determinant) < 1e-8) return;
  // Solves for the matrix that turns the source edges into the destination edges. Source (10,20),
  // (20,20), (20,30) onto (5,5), (25,5), (25,35) has determinant 100 and gives m11 = 2, m22 = 3
  // and zero for the others.
  const m11 = (f1.x * e2.y - f2.x * e1.y) / determinant;
  const m12 = (f2.x * e1.x - f1.x * e2.x) / determinant;
  const m21 = (f1.y * e2.y - f2.y * e1.y) / determinant;
  const m22 = (f2.y * e1.x - f1.y * e2.x) / determinant;
  // Clips only ever shrink, so each triangle needs its own save and restore or the next would be
  // cut by this one.
  context.save();
  context.beginPath();
  context.moveTo(destination[0].x, destination[0].y);
  context.lineTo(destination[1].x, destination[1].y);
  context.lineTo(destination[2].x, destination[2].y);
  context.closePath();
  context.clip();
  // Comes after the clip, whose path is in destination coordinates. It multiplies onto the
  // caller's transform instead of replacing it. The last two values pin the first corner: in the
  // example 5 - 2 * 10 = -15 and 5 - 3 * 20 = -55.
  context.transform(
    m11,
    m21,
    m12,
    m22,
    destination[0].x - m11 * source[0].x - m12 * source[0].y,
    destination[0].y - m21 * source[0].x - m22 * source[0].y,
  );
  context.drawImage(image, 0, 0, width, height);
  context.restore();
}

const subtract = (a: CanvasPoint, b: CanvasPoint): CanvasPoint => ({ x: a.x - b.x, y: a.y - b.y });
