import type {
  ImageLayer,
  PersonalCanvasDocument,
  PersonalCanvasLayer,
  RasterLayer,
} from '../engine/document/PersonalCanvasDocument.ts';
import { pictureCorners, sameCorners } from '../engine/geometry/perspective.ts';
import type { PersonalCanvasRasterEngine } from '../engine/PersonalCanvasRasterEngine.ts';
import { solidAlpha } from './findTopLayers.ts';

/** The painted layers right over a picture: what follows the next picture was painted over that one. */
export function listStrokeLayers({ layers }: PersonalCanvasDocument, pictureId: string): RasterLayer[] {
  const above = layers.slice(layers.findIndex(({ id }) => id === pictureId) + 1);
  const nextPicture = above.findIndex(({ kind }) => kind === 'image');
  return above.slice(0, nextPicture === -1 ? undefined : nextPicture).filter((layer) => layer.kind === 'raster');
}

/** The painted layers that show retouched parts of a picture, and mean nothing without it. */
export function listOwnStrokes(
  document: PersonalCanvasDocument,
  engine: PersonalCanvasRasterEngine,
  picture: PersonalCanvasLayer,
): string[] {
  if (picture.kind !== 'image') return [];
  return listStrokeLayers(document, picture.id)
    .filter((layer) => !engine.missingTiles.has(layer.id) && liesOn(picture, layer, document, engine))
    .map(({ id }) => id);
}

/** A brush reaches beyond the edge of what it retouches, so most of the strokes is enough; a soft shadow says nothing. */
function liesOn(
  picture: ImageLayer,
  { id, carried }: RasterLayer,
  document: PersonalCanvasDocument,
  engine: PersonalCanvasRasterEngine,
): boolean {
  if (carried) return sameCorners(carried.to, pictureCorners(picture));
  const strokes = engine.getRaster(id)?.data;
  const below = engine.renderLayer(document, picture)?.data;
  if (!strokes || !below) return false;
  let balance = 0;
  for (let alpha = 3; alpha < strokes.length; alpha += 4) {
    if (!strokes[alpha]) continue;
    if (below[alpha]! >= solidAlpha) balance += 1;
    else if (below[alpha] === 0) balance -= 1;
  }
  return balance > 0;
}
