/*
 * Loads the pixels of image and raster layers into the engine and records which tiles couldn't be
 * read. A raster layer is first loaded whole; if that fails, its tiles are tested and the readable
 * ones are loaded alone. The record in missingTiles is what listMissingLayers reports and what a
 * later search starts from, so that only the missing tiles need to be read again.
 */
import { mapWithLimit } from '../../../shared/mapWithLimit.ts';
import type { PersonalCanvasLayer, RasterLayer, StoredLayerTile } from '../engine/document/PersonalCanvasDocument.ts';
import type { PersonalCanvasRasterEngine } from '../engine/PersonalCanvasRasterEngine.ts';
import { tilesAtOnce } from '../project/loadLayerRasterAtProxy.ts';
import { decodeImageToRaster, loadPicture } from './canvasPictures.ts';
import { clearUnstoredPlaces } from './clearUnstoredPlaces.ts';
import type { PersonalCanvasEditorProps } from './editorProps.ts';
import { loadLayerTiles } from './loadLayerTiles.ts';
import { loadOverlayImage } from './loadOverlayImage.ts';

type LoadLayerRaster = PersonalCanvasEditorProps['onLoadLayerRaster'];

/** Gives the engine what can be read of a layer now: a file may still be on its way from another computer. */
export async function loadLayerPixels(
  engine: PersonalCanvasRasterEngine,
  layer: PersonalCanvasLayer,
  onLoadLayerRaster: LoadLayerRaster,
): Promise<void> {
  if (layer.kind === 'image') {
    // A failed read leaves the layer without a source, which is itself the sign that it is
    // missing.
    const picture = await loadOverlayImage(layer.sourcePath).catch(() => null);
    if (picture) engine.setImageSource(layer.id, picture);
  }
  if (layer.kind !== 'raster') return;
  try {
    await loadRaster(engine, layer, onLoadLayerRaster);
    engine.missingTiles.delete(layer.id);
  } catch {
    const { tiles = [] } = layer;
    const missing = await findMissingTiles(tiles);
    const readable = tiles.filter((tile) => !missing.includes(tile));
    // Without imagePath, loadLayerTiles can't fall back to the single file when no tile is
    // readable. If this second load fails too, the error reaches the caller.
    await loadRaster(engine, { ...layer, imagePath: undefined, tiles: readable }, onLoadLayerRaster);
    // An empty list still marks the layer as missing; loadMissingPixels then loads the whole layer
    // again instead of single tiles.
    engine.missingTiles.set(layer.id, missing);
  }
}

/** Looks once more for what was missing; what has been painted elsewhere in the layer stays. */
export async function loadMissingPixels(
  engine: PersonalCanvasRasterEngine,
  layer: PersonalCanvasLayer,
  onLoadLayerRaster: LoadLayerRaster,
): Promise<void> {
  const tiles = engine.missingTiles.get(layer.id) ?? [];
  if (layer.kind !== 'raster' || tiles.length === 0) return loadLayerPixels(engine, layer, onLoadLayerRaster);
  const reads = await mapWithLimit(tiles, tilesAtOnce, async (tile) => {
    engine.setFullResolutionTile(layer.id, tile, await decodeImageToRaster(tile.imagePath));
    // The tile fills only the full-size pixels, so its region of the proxy has to be brought up to
    // date as well.
    engine.syncProxyFromFullResolutionRegion(layer.id, tile);
  });
  // Results stand in the order of the tiles, so the index leads from a failed read back to its
  // tile.
  const missing = tiles.filter((_, index) => reads[index]!.status === 'rejected');
  if (missing.length > 0) engine.missingTiles.set(layer.id, missing);
  else engine.missingTiles.delete(layer.id);
  clearUnstoredPlaces(engine, layer);
}

async function loadRaster(
  engine: PersonalCanvasRasterEngine,
  layer: RasterLayer,
  onLoadLayerRaster: LoadLayerRaster,
): Promise<void> {
  const raster = await onLoadLayerRaster(layer, engine.proxy.width, engine.proxy.height);
  if (raster) engine.setRaster(layer.id, raster, true);
  else engine.createEmptyRaster(layer.id);
  await loadLayerTiles(engine, layer);
  clearUnstoredPlaces(engine, layer);
}

async function findMissingTiles(tiles: readonly StoredLayerTile[]): Promise<StoredLayerTile[]> {
  // Only whether the file can be read matters here, so the picture is closed at once to free its
  // memory.
  const reads = await mapWithLimit(tiles, tilesAtOnce, async ({ imagePath }) => (await loadPicture(imagePath)).close());
  return tiles.filter((_, index) => reads[index]!.status === 'rejected');
}
