import type { CanvasPoint, PersonalCanvasDocument } from '../engine/document/PersonalCanvasDocument.ts';
import type { DocumentRenderer } from '../engine/DocumentRenderer.ts';
import { readAlpha } from '../engine/pixels/rasterRegions.ts';

/** From this alpha on more is seen of a layer than of what lies below it. */
export const solidAlpha = 128;

/**
 * For each document point the index of the picture or painted layer that is seen there, or somewhere within reach; -1
 * for none.
 */
export function findTopLayers(
  document: PersonalCanvasDocument,
  engine: DocumentRenderer,
  points: readonly CanvasPoint[],
  reach = 0,
): number[] {
  const { layers, width } = document;
  const drawn = layers.map((layer) =>
    layer.visible && (layer.kind === 'image' || layer.kind === 'raster') ? engine.renderLayer(document, layer) : null,
  );
  return points.map((point) =>
    drawn.findLastIndex(
      (raster, index) => raster && readAlpha(raster, width, point, reach) * layers[index]!.opacity >= solidAlpha,
    ),
  );
}
