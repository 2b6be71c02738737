/*
 * Goes over the full-size grid of a layer that was stored as tiles, and puts a new raster wherever
 * the engine has content but no stored tile overlaps the place.
 */
import { defaultTileSize, listGridTiles } from '../engine/geometry/listGridTiles.ts';
import type { RasterLayer } from '../engine/document/PersonalCanvasDocument.ts';
import type { PersonalCanvasRasterEngine } from '../engine/PersonalCanvasRasterEngine.ts';
import { createRaster } from '../engine/pixels/RasterImage.ts';
import { wholeRect } from '../engine/pixels/rasterRegions.ts';
import { rectsOverlap } from '../engine/geometry/rects.ts';

/** On the proxy, tiles reach a little over their edges; scaled up again, that would show where nothing was painted. */
export function clearUnstoredPlaces(
  engine: PersonalCanvasRasterEngine,
  { id, imagePath, tiles = [] }: RasterLayer,
): void {
  // A layer with an image path, or with no stored tiles to compare with, is left alone.
  if (imagePath || tiles.length === 0) return;
  const { width, height } = engine.fullResolution;
  for (const place of listGridTiles(wholeRect(engine.fullResolution), defaultTileSize, width, height)) {
    const isStored = tiles.some((tile) => rectsOverlap(tile, place));
    // Places where the engine has nothing are skipped, so no needless tiles are made.
    if (isStored || engine.getFullResolutionLayerTiles(id, defaultTileSize, place).length === 0) continue;
    engine.setFullResolutionTile(id, place, createRaster(place.width, place.height));
  }
}
