/*
 * Copies, cuts and inspects rectangular parts of rasters. Reading and writing both come down to
 * pasteRasterRegion, which takes two rects in a shared grid and copies their overlap row by row.
 * The cropping functions adjust their rect first and then read it, while the last functions look
 * only at alpha. Rects used for copying must be in whole pixels, because byte offsets are computed
 * from them.
 */
import { effectiveCropRect } from '../geometry/cropGeometry.ts';
import type { CanvasPoint, CanvasRect, CanvasSize } from '../document/PersonalCanvasDocument.ts';
import type { RasterImage } from './RasterImage.ts';
import { clampRect, intersectRects, isEmptyRect, normalizeRect } from '../geometry/rects.ts';

/** The bytes of a rect that lies inside the raster. */
export function readRasterRect(raster: RasterImage, rect: CanvasRect): Uint8ClampedArray {
  const bytes = new Uint8ClampedArray(rect.width * rect.height * 4);
  // The new buffer takes the place of the rect in the raster's grid; any part outside the raster
  // would stay transparent black.
  pasteRasterRegion({ width: rect.width, height: rect.height, data: bytes }, rect, raster, wholeRect(raster));
  return bytes;
}

export function writeRasterRect(raster: RasterImage, rect: CanvasRect, bytes: Uint8ClampedArray): void {
  // The length must fit the full rect, even if part of it falls outside the raster and is dropped.
  if (bytes.length !== rect.width * rect.height * 4) throw new RangeError('Invalid raster patch length.');
  pasteRasterRegion(raster, wholeRect(raster), { width: rect.width, height: rect.height, data: bytes }, rect);
}

/** Replaces the pixels of the target where the two rects, given in one grid, overlap. */
export function pasteRasterRegion(
  target: RasterImage,
  targetRect: CanvasRect,
  source: RasterImage,
  sourceRect: CanvasRect,
): void {
  const common = intersectRects(targetRect, sourceRect);
  if (isEmptyRect(common)) return;
  for (let y = common.y; y < common.y + common.height; y += 1) {
    // Offsets are relative to the corner of each rect. For a tile 20 wide at (10, 5) in a target
    // 100 wide, the first row goes from byte 0 to byte (5 * 100 + 10) * 4 = 2040.
    const from = ((y - sourceRect.y) * source.width + common.x - sourceRect.x) * 4;
    const to = ((y - targetRect.y) * target.width + common.x - targetRect.x) * 4;
    target.data.set(source.data.subarray(from, from + common.width * 4), to);
  }
}

export const wholeRect = ({ width, height }: CanvasSize): CanvasRect => ({ x: 0, y: 0, width, height });

export function readRasterRegion(raster: RasterImage, rect: CanvasRect): RasterImage {
  return { width: rect.width, height: rect.height, data: readRasterRect(raster, rect) };
}

/**
 * Unlike readRasterRegion, which takes the rect as given, this one passes it through normalizeRect
 * first.
 */
export const cropRasterRect = (raster: RasterImage, rect: CanvasRect): RasterImage =>
  readRasterRegion(raster, normalizeRect(rect, raster.width, raster.height));

/** Cuts a raster of any resolution that shows the whole document. */
export function cropRasterToDocumentRect(
  raster: RasterImage,
  crop: CanvasRect | null,
  documentWidth: number,
  documentHeight: number,
): RasterImage {
  const rect = effectiveCropRect(crop, documentWidth, documentHeight);
  const toColumn = (position: number): number => Math.round((position * raster.width) / documentWidth);
  const toRow = (position: number): number => Math.round((position * raster.height) / documentHeight);
  const x = toColumn(rect.x);
  const y = toRow(rect.y);
  // Rounds both edges and subtracts, so crops that share an edge in the document share it here. At
  // 333 columns for a width of 1000, a crop from 100 to 200 covers columns 33 up to 67, 34 in all.
  // A very thin crop still keeps one.
  const width = Math.max(1, toColumn(rect.x + rect.width) - x);
  const height = Math.max(1, toRow(rect.y + rect.height) - y);
  return cropRasterRect(raster, { x, y, width, height });
}

/** The rect around everything that is not wholly transparent. */
export function findContentRect({ width, height, data }: RasterImage): CanvasRect | null {
  // Starts inside out, so the first visible pixel sets all the sides; bottom stays -1 if there is
  // none.
  let [left, right, top, bottom] = [width, -1, height, -1];
  for (let y = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1) {
      if (!data[(y * width + x) * 4 + 3]) continue;
      if (x < left) left = x;
      if (x > right) right = x;
      if (y < top) top = y;
      bottom = y;
    }
  }
  return bottom < 0 ? null : { x: left, y: top, width: right + 1 - left, height: bottom + 1 - top };
}

/**
 * Stops at the first pixel with any alpha, which is cheaper than findContentRect when the place
 * does not matter.
 */
export function rasterHasContent(raster: RasterImage): boolean {
  for (let offset = 3; offset < raster.data.length; offset += 4) if (raster.data[offset]) return true;
  return false;
}

/** How solid a raster of the document is at a document point or, at most, within reach of it: from 0 to 255. */
export function readAlpha(
  { width, height, data }: RasterImage,
  documentWidth: number,
  { x, y }: CanvasPoint,
  reach: number,
): number {
  // The scale of the width serves both axes, so the raster must have the document's proportions.
  const scale = width / documentWidth;
  // Reach is in document units. At half size, x = 100 with reach 4 starts at column 48 and spans
  // 5; a reach of 0 still spans one pixel.
  const [left, top, side] = [Math.floor((x - reach) * scale), Math.floor((y - reach) * scale), 2 * reach * scale + 1];
  const area = clampRect({ x: left, y: top, width: side, height: side }, width, height);
  let highest = 0;
  // Nothing can exceed 255, so the search ends after the row that reaches it.
  for (let row = area.y; row < area.y + area.height && highest < 255; row += 1) {
    const start = row * width + area.x;
    for (let pixel = start; pixel < start + area.width; pixel += 1) highest = Math.max(highest, data[pixel * 4 + 3]!);
  }
  return highest;
}
