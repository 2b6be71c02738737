import { effectiveCropRect } from '../engine/geometry/cropGeometry.ts';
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

/** Narrow edges beside a picture don't count. */
const shares = Array.from({ length: 25 }, (_, index) => 0.1 + index / 30);

/** Whether any picture below this place in the stack is seen, or nothing lies over them. */
export function isSeenFromAbove(document: PersonalCanvasDocument, engine: DocumentRenderer, place: number): boolean {
  const { layers, cropRect, width, height } = document;
  if (!layers.slice(place).some(({ kind, visible }) => kind === 'image' && visible)) return true;
  const shown = effectiveCropRect(cropRect, width, height);
  const points = shares.flatMap((right) =>
    shares.map((down) => ({ x: shown.x + right * shown.width, y: shown.y + down * shown.height })),
  );
  return findTopPictures(document, engine, points).some((index) => index >= 0 && index < place);
}
