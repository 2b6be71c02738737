/*
 * Lays the visible stroke layers that belong to an image layer onto a piece of its picture,
 * changing that piece in place. Full-size tiles are moved into the picture's coordinates, cut to
 * the part they share with it, composited and written back.
 */
import { keepOutline } from '../../engine/brushes/strokeEffects.ts';
import type { CanvasPoint, ImageLayer, PersonalCanvasDocument } from '../../engine/document/PersonalCanvasDocument.ts';
import { intersectRects, isEmptyRect } from '../../engine/geometry/rects.ts';
import type { PersonalCanvasRasterEngine } from '../../engine/PersonalCanvasRasterEngine.ts';
import { compositeLayers } from '../../engine/pixels/compositeLayers.ts';
import type { RasterImage } from '../../engine/pixels/RasterImage.ts';
import { rasterHasContent, readRasterRegion, wholeRect, writeRasterRect } from '../../engine/pixels/rasterRegions.ts';
import { listStrokeLayers } from '../listStrokeLayers.ts';

/** Gives a layer's picture, which begins at a document point, the strokes that were painted right over the layer. */
export function paintStrokesOn(
  picture: RasterImage,
  { x, y }: CanvasPoint,
  layer: ImageLayer,
  document: PersonalCanvasDocument,
  engine: PersonalCanvasRasterEngine,
): void {
  for (const above of listStrokeLayers(document, layer.id)) {
    if (!above.visible) continue;
    const { x: movedX, y: movedY } = above.offset ?? { x: 0, y: 0 };
    for (const tile of engine.getFullResolutionLayerTiles(above.id)) {
      // With the picture at x 300, a tile at 256 and an offset of 10.4, place.x is 256 + 10 - 300
      // = -34, so its strokes are read from column 34.
      const place = { ...tile, x: tile.x + Math.round(movedX) - x, y: tile.y + Math.round(movedY) - y };
      const common = intersectRects(place, wholeRect(picture));
      // Read anew for each tile, so that it holds the strokes of the layers before. Where the
      // picture is empty, nothing is painted.
      const image = isEmptyRect(common) ? null : readRasterRegion(picture, common);
      if (!image || !rasterHasContent(image)) continue;
      const strokes = readRasterRegion(tile.image, { ...common, x: common.x - place.x, y: common.y - place.y });
      const { opacity, blendMode = 'normal' } = above;
      const painted = compositeLayers([{ image }, { image: strokes, opacity, blendMode }]);
      writeRasterRect(picture, common, keepOutline(painted, image).data);
    }
  }
}
