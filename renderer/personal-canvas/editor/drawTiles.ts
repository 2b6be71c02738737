import type { CanvasRect } from '../engine/document/PersonalCanvasDocument.ts';
import { defaultTileSize, listGridTiles } from '../engine/geometry/listGridTiles.ts';
import { createRaster, type RasterImage } from '../engine/pixels/RasterImage.ts';
import { pasteRasterRegion } from '../engine/pixels/rasterRegions.ts';

/** A tile with wide soft edges takes as long as dozens of plain ones. */
const longestWork = 30;

export interface DrawnTile {
  /** Its place, counted like the region's. */
  tile: CanvasRect;
  pixels: RasterImage;
  /** The fraction of the tiles that are drawn with this one. */
  progress: number;
}

/** Draws a large region tile by tile, with pauses in which the page answers. */
export async function* drawTiles(
  { x, y, width, height }: CanvasRect,
  draw: (tile: CanvasRect) => RasterImage,
): AsyncGenerator<DrawnTile> {
  const places = listGridTiles({ x: 0, y: 0, width, height }, defaultTileSize, width, height);
  let workStart = performance.now();
  for (const [index, place] of places.entries()) {
    const tile = { ...place, x: x + place.x, y: y + place.y };
    yield { tile, pixels: draw(tile), progress: (index + 1) / places.length };
    if (performance.now() - workStart <= longestWork) continue;
    await pause();
    workStart = performance.now();
  }
}

/** Puts the tiles of a region together. */
export async function joinTiles(region: CanvasRect, tiles: AsyncIterable<DrawnTile>): Promise<RasterImage> {
  const raster = createRaster(region.width, region.height);
  for await (const { tile, pixels } of tiles) pasteRasterRegion(raster, region, pixels, tile);
  return raster;
}

/** Not a frame: a window that is minimised gets none, and the work would wait for it. */
export const pause = (milliseconds = 0): Promise<void> => new Promise((resolve) => setTimeout(resolve, milliseconds));
