/*
 * Builds a selection mask with one byte for each pixel, 255 where selected and 0 elsewhere. The
 * pixel under the point gives the reference colour, and `colorDistance` decides against a
 * threshold which others match; they are then taken from the whole raster or by spreading from the
 * seed through its neighbours.
 */
import { clamp } from '../shared/clamp.ts';
import type { CoverageMask } from '../renderer/personal-canvas/engine/pixels/CoverageMask.ts';
import type { CanvasPoint } from '../renderer/personal-canvas/engine/document/PersonalCanvasDocument.ts';
import { assertRaster, type RasterImage } from '../renderer/personal-canvas/engine/pixels/RasterImage.ts';

type Bytes = ArrayLike<number>;

/** How different the pixel at a byte offset looks from a colour, alpha included. */
export function colorDistance(data: Bytes, offset: number, colour: Bytes): number {
  const red = data[offset]! - colour[0]!;
  const green = data[offset + 1]! - colour[1]!;
  const blue = data[offset + 2]! - colour[2]!;
  const alpha = data[offset + 3]! - colour[3]!;
  return Math.sqrt(0.3 * red * red + 0.59 * green * green + 0.11 * blue * blue + 0.35 * alpha * alpha);
}

/** Selects the pixels that look like the one at the point: those connected to it, or all of them. */
export function magicWandMask(
  raster: RasterImage,
  point: CanvasPoint,
  { tolerance = 24, contiguous = true }: { tolerance?: number; contiguous?: boolean } = {},
): CoverageMask {
  assertRaster(raster);
  const { width, height, data } = raster;
  // A point outside the raster counts as the nearest edge pixel.
  const seed = clamp(Math.floor(point.y), 0, height - 1) * width + clamp(Math.floor(point.x), 0, width - 1);
  const colour = data.slice(seed * 4, seed * 4 + 4);
  // The default 24 gives 68.4: among opaque pixels a grey 68 levels away matches and one 69 away
  // does not.
  const threshold = clamp(tolerance, 0, 100) * 2.85;
  const matches = (pixel: number): boolean => colorDistance(data, pixel * 4, colour) <= threshold;
  const mask = new Uint8Array(width * height);
  if (!contiguous) return mask.map((_, pixel) => (matches(pixel) ? 255 : 0));

  // `visited` admits a pixel once, so the queue cannot overflow.
  const queue = new Uint32Array(width * height);
  const visited = new Uint8Array(width * height);
  let tail = 0;
  const visit = (pixel: number): void => {
    if (visited[pixel]) return;
    visited[pixel] = 1;
    queue[tail] = pixel;
    tail += 1;
  };
  visit(seed);
  for (let head = 0; head < tail; head += 1) {
    const pixel = queue[head]!;
    if (!matches(pixel)) continue;
    mask[pixel] = 255;
    // Keeps the spread from wrapping: at width 4, pixel 4 has x 0, and pixel 3 ends the row above.
    const x = pixel % width;
    if (x > 0) visit(pixel - 1);
    if (x < width - 1) visit(pixel + 1);
    if (pixel >= width) visit(pixel - width);
    if (pixel < width * (height - 1)) visit(pixel + width);
  }
  return mask;
}
