import type {
  CanvasPoint,
  ImageLayer,
  PersonalCanvasDocument,
  PersonalCanvasLayer,
  RasterLayer,
} from '../engine/document/PersonalCanvasDocument.ts';
import type { DocumentRenderer } from '../engine/DocumentRenderer.ts';
import { readAlpha } from '../engine/pixels/rasterRegions.ts';

/** From this alpha on more is seen of a picture than of what lies below it. */
export const solidAlpha = 128;

/** Layers that are painted on belong to the picture below them. */
const isPicture = (layer: PersonalCanvasLayer): layer is ImageLayer | RasterLayer =>
  layer.kind === 'image' || (layer.kind === 'raster' && layer.role !== 'repair');

/** For each document point the index of the picture that is seen there, or somewhere within reach; -1 for none. */
export function findTopPictures(
  document: PersonalCanvasDocument,
  engine: DocumentRenderer,
  points: readonly CanvasPoint[],
  reach = 0,
): number[] {
  const drawn = document.layers.map((layer) =>
    layer.visible && isPicture(layer) ? engine.renderLayer(document, layer) : null,
  );
  return points.map((point) =>
    drawn.findLastIndex(
      (raster, index) =>
        raster && readAlpha(raster, document.width, point, reach) * document.layers[index]!.opacity >= solidAlpha,
    ),
  );
}
