import type {
  ImageLayer,
  PersonalCanvasDocument,
  PersonalCanvasLayer,
  RasterLayer,
} from '../engine/document/PersonalCanvasDocument.ts';
import { coversPoint, pictureCorners, sameCorners } from '../engine/geometry/perspective.ts';
import type { PersonalCanvasRasterEngine } from '../engine/PersonalCanvasRasterEngine.ts';
import { rasterHasContent } from '../engine/pixels/rasterRegions.ts';

/** The painted layers right over a picture: what follows the next picture was painted over that one. */
export function listStrokeLayers({ layers }: PersonalCanvasDocument, pictureId: string): RasterLayer[] {
  const above = layers.slice(layers.findIndex(({ id }) => id === pictureId) + 1);
  const nextPicture = above.findIndex(({ kind }) => kind === 'image');
  return above.slice(0, nextPicture === -1 ? undefined : nextPicture).filter((layer) => layer.kind === 'raster');
}

/** The painted layers that show nothing but retouched parts of a picture, and mean nothing without it. */
export function listOwnStrokes(
  document: PersonalCanvasDocument,
  engine: PersonalCanvasRasterEngine,
  picture: PersonalCanvasLayer,
): string[] {
  if (picture.kind !== 'image') return [];
  return listStrokeLayers(document, picture.id)
    .filter((layer) => !engine.missingTiles.has(layer.id) && liesWithin(picture, layer, document, engine))
    .map(({ id }) => id);
}

function liesWithin(
  picture: ImageLayer,
  { id, carried }: RasterLayer,
  { width, height }: PersonalCanvasDocument,
  engine: PersonalCanvasRasterEngine,
): boolean {
  if (carried) return sameCorners(carried.to, pictureCorners(picture));
  const raster = engine.getRaster(id);
  if (!raster || !rasterHasContent(raster)) return false;
  const pixelSize = width / raster.width;
  for (let pixel = 0; pixel < raster.width * raster.height; pixel += 1) {
    if (!raster.data[pixel * 4 + 3]) continue;
    const x = (((pixel % raster.width) + 0.5) * width) / raster.width;
    const y = ((Math.floor(pixel / raster.width) + 0.5) * height) / raster.height;
    if (!coversPoint(picture, { x, y }, pixelSize)) return false;
  }
  return true;
}
