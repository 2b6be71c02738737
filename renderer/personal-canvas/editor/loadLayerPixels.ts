import { mapWithLimit } from '../../../shared/mapWithLimit.ts';
import type { PersonalCanvasLayer, RasterLayer, StoredLayerTile } from '../engine/document/PersonalCanvasDocument.ts';
import type { PersonalCanvasRasterEngine } from '../engine/PersonalCanvasRasterEngine.ts';
import { tilesAtOnce } from '../project/loadLayerRasterAtProxy.ts';
import { loadPicture } from './canvasPictures.ts';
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
    const picture = await loadOverlayImage(layer.sourcePath).catch(() => null);
    if (picture) engine.setImageSource(layer.id, picture);
  }
  if (layer.kind !== 'raster') return;
  try {
    await loadRaster(engine, layer, onLoadLayerRaster);
  } catch {
    const { tiles = [] } = layer;
    const missing = await findMissingTiles(tiles);
    const readable = tiles.filter((tile) => !missing.includes(tile));
    await loadRaster(engine, { ...layer, imagePath: undefined, tiles: readable }, onLoadLayerRaster);
    engine.missingTiles.set(layer.id, missing);
  }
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
  const reads = await mapWithLimit(tiles, tilesAtOnce, async ({ imagePath }) => (await loadPicture(imagePath)).close());
  return tiles.filter((_, index) => reads[index]!.status === 'rejected');
}
