/*
 * Chooses which layers go into a layered file and pairs each with a raster of the file's size; no
 * layer is drawn here yet. The limits are checked after the choice but before a raster is made, so
 * a file that is too large fails before it takes that memory.
 */
import { isOriginalLayer } from '../../engine/document/layerEdits.ts';
import type {
  CanvasSize,
  PersonalCanvasDocument,
  PersonalCanvasLayer,
} from '../../engine/document/PersonalCanvasDocument.ts';
import type { DocumentRenderer } from '../../engine/DocumentRenderer.ts';
import { hasCustomAdjustments } from '../../engine/layers/psdLayers.ts';
import { createRaster } from '../../engine/pixels/RasterImage.ts';
import { wholeRect } from '../../engine/pixels/rasterRegions.ts';
import { assertPsdLimits, fitsPsd } from './assertPsdLimits.ts';
import { countPsdPictures, type PsdLayer } from './writePersonalCanvasPsd.ts';

/** A file that is too large with the original goes without it, if that is put aside. */
export function createPsdLayers(
  engine: DocumentRenderer,
  document: PersonalCanvasDocument,
  { width, height }: CanvasSize,
  useCompositePreview: boolean,
): (PsdLayer & { layer: PersonalCanvasLayer })[] {
  const layers = document.layers.map((layer) => ({ layer, isEmpty: isEmptyLayer(engine, document, layer) }));
  // Only a hidden original is dropped. A visible one stays in this list too, so a file that is too
  // large with it is refused below.
  const withoutOriginal = layers.filter(({ layer }) => layer.visible || !isOriginalLayer(layer));
  const written = fitsPsd(width, height, countPsdPictures(layers), useCompositePreview) ? layers : withoutOriginal;
  assertPsdLimits(width, height, countPsdPictures(written), useCompositePreview);
  // The empty layers share this one raster, so it must not be drawn into; each other layer gets
  // its own.
  const nothing = createRaster(width, height);
  return written.map(({ layer, isEmpty }) => {
    const { visible, opacity, blendMode } = layer;
    const name = layer.kind === 'adjustment' ? `${layer.name}（栅格快照）` : layer.name;
    const raster = isEmpty ? nothing : createRaster(width, height);
    return { layer, name, visible, opacity, blendMode, isEmpty, raster };
  });
}

function isEmptyLayer(engine: DocumentRenderer, document: PersonalCanvasDocument, layer: PersonalCanvasLayer): boolean {
  if (layer.kind === 'adjustment') return !hasCustomAdjustments(layer.adjustments);
  // The original, and kinds other than raster and adjustment, count as filled without a look at
  // their pixels.
  return layer.kind === 'raster' && !isOriginalLayer(layer) && !engine.mayHaveContent(layer.id, wholeRect(document));
}
