import type { PersonalCanvasLayer } from '../engine/document/PersonalCanvasDocument.ts';
import type { PersonalCanvasRasterEngine } from '../engine/PersonalCanvasRasterEngine.ts';
import { clearUnstoredPlaces } from './clearUnstoredPlaces.ts';
import type { PersonalCanvasEditorProps } from './editorProps.ts';
import { loadLayerTiles } from './loadLayerTiles.ts';
import { loadOverlayImage } from './loadOverlayImage.ts';

/** Gives the engine what the project's files hold of a layer. */
export async function loadLayerPixels(
  engine: PersonalCanvasRasterEngine,
  layer: PersonalCanvasLayer,
  onLoadLayerRaster: PersonalCanvasEditorProps['onLoadLayerRaster'],
): Promise<void> {
  if (layer.kind === 'image') engine.setImageSource(layer.id, await loadOverlayImage(layer.sourcePath));
  if (layer.kind !== 'raster') return;
  const raster = await onLoadLayerRaster(layer, engine.proxy.width, engine.proxy.height);
  if (raster) engine.setRaster(layer.id, raster, true);
  else engine.createEmptyRaster(layer.id);
  await loadLayerTiles(engine, layer);
  clearUnstoredPlaces(engine, layer);
}
