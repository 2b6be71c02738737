import { defaultTileSize, listGridTiles } from '../engine/listGridTiles.ts';
import type { RasterLayer, StoredLayerTile } from '../engine/PersonalCanvasDocument.ts';
import type { PersonalCanvasRasterEngine } from '../engine/PersonalCanvasRasterEngine.ts';
import { createRaster } from '../engine/RasterImage.ts';
import { readRasterRegion, wholeRect } from '../engine/rasterRegions.ts';
import { rectsOverlap } from '../engine/rects.ts';
import { decodeImageToRaster } from './canvasPictures.ts';

/** Gives the engine the stored full-size pixels of a layer. */
export async function loadLayerTiles(engine: PersonalCanvasRasterEngine, layer: RasterLayer): Promise<void> {
  engine.clearFullResolutionTiles(layer.id);
  if (layer.tiles?.length) {
    for (const tile of layer.tiles) {
      engine.setFullResolutionTile(layer.id, tile, await decodeImageToRaster(tile.imagePath));
    }
    if (!layer.imagePath) clearUnstoredPlaces(engine, layer.id, layer.tiles);
  } else if (layer.imagePath && layer.role !== 'original') {
    const raster = await decodeImageToRaster(layer.imagePath);
    const { width, height } = engine.fullResolution;
    if (raster.width !== width || raster.height !== height) return;
    for (const tile of listGridTiles(wholeRect(raster), defaultTileSize, width, height)) {
      engine.setFullResolutionTile(layer.id, tile, readRasterRegion(raster, tile));
    }
  }
}

/** On the proxy, tiles reach a little over their edges; scaled up again, that would show where nothing was painted. */
function clearUnstoredPlaces(
  engine: PersonalCanvasRasterEngine,
  layerId: string,
  tiles: readonly StoredLayerTile[],
): void {
  const { width, height } = engine.fullResolution;
  for (const place of listGridTiles(wholeRect(engine.fullResolution), defaultTileSize, width, height)) {
    const isStored = tiles.some((tile) => rectsOverlap(tile, place));
    if (isStored || engine.getFullResolutionLayerTiles(layerId, defaultTileSize, place).length === 0) continue;
    engine.setFullResolutionTile(layerId, place, createRaster(place.width, place.height));
  }
}
