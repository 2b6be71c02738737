/*
 * Replaces a layer's full-size tiles in the engine with what its files hold. Stored tiles come
 * first; otherwise the single image of a layer other than the original is decoded and cut along
 * the grid.
 */
import { mapWithConcurrency } from '../../../shared/mapWithLimit.ts';
import { defaultTileSize, listGridTiles } from '../engine/geometry/listGridTiles.ts';
import type { RasterLayer, StoredLayerTile } from '../engine/document/PersonalCanvasDocument.ts';
import type { PersonalCanvasRasterEngine } from '../engine/PersonalCanvasRasterEngine.ts';
import { readRasterRegion, wholeRect } from '../engine/pixels/rasterRegions.ts';
import { tilesAtOnce } from '../project/loadLayerRasterAtProxy.ts';
import { decodeImageToRaster } from './canvasPictures.ts';

/** Gives the engine the stored full-size pixels of a layer. */
export async function loadLayerTiles(engine: PersonalCanvasRasterEngine, layer: RasterLayer): Promise<void> {
  // Clearing comes first, so a layer without stored pixels ends with no old tiles.
  engine.clearFullResolutionTiles(layer.id);
  if (layer.tiles?.length) {
    const load = async (tile: StoredLayerTile): Promise<void> =>
      engine.setFullResolutionTile(layer.id, tile, await decodeImageToRaster(tile.imagePath));
    await mapWithConcurrency(layer.tiles, tilesAtOnce, load);
  } else if (layer.imagePath && layer.role !== 'original') {
    const raster = await decodeImageToRaster(layer.imagePath);
    const { width, height } = engine.fullResolution;
    // An image of another size doesn't fit the full-size grid, so the layer is left without tiles.
    if (raster.width !== width || raster.height !== height) return;
    for (const tile of listGridTiles(wholeRect(raster), defaultTileSize, width, height)) {
      engine.setFullResolutionTile(layer.id, tile, readRasterRegion(raster, tile));
    }
  }
}
