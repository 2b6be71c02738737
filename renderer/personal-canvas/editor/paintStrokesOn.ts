/*
 * Paints the visible stroke layers over an image layer into its picture, changing the picture in
 * place. The work goes tile by tile, and each tile is moved into document coordinates to render
 * the strokes, then back to read and write the picture. Layers are taken from the bottom up, so
 * each is laid on the result of those below it.
 */
import { keepOutline } from '../engine/brushes/strokeEffects.ts';
import type { CanvasPoint, ImageLayer, PersonalCanvasDocument } from '../engine/document/PersonalCanvasDocument.ts';
import { defaultTileSize, listGridTiles } from '../engine/geometry/listGridTiles.ts';
import { intersectRects, isEmptyRect } from '../engine/geometry/rects.ts';
import type { DocumentRenderer } from '../engine/DocumentRenderer.ts';
import { compositeLayers } from '../engine/pixels/compositeLayers.ts';
import type { RasterImage } from '../engine/pixels/RasterImage.ts';
import { rasterHasContent, readRasterRegion, wholeRect, writeRasterRect } from '../engine/pixels/rasterRegions.ts';
import { listStrokeLayers } from './listStrokeLayers.ts';

/** Gives a layer's picture, which begins at a document point, the strokes that were painted right over the layer. */
export function paintStrokesOn(
  picture: RasterImage,
  { x, y }: CanvasPoint,
  layer: ImageLayer,
  document: PersonalCanvasDocument,
  engine: DocumentRenderer,
): void {
  for (const above of listStrokeLayers(document, layer.id)) {
    if (!above.visible) continue;
    for (const tile of listGridTiles(wholeRect(picture), defaultTileSize, picture.width, picture.height)) {
      const place = { ...tile, x: tile.x + x, y: tile.y + y };
      // For a picture that begins at x -50, a tile at 0 lies at -50 in the document; cut to the
      // document it begins at 0, which is 50 in the picture. Carried strokes aren't cut.
      const shown = above.carried ? place : intersectRects(place, wholeRect(document));
      const strokes = isEmptyRect(shown) ? null : engine.renderLayerRegion(document, above, shown);
      if (!strokes) continue;
      const common = { ...shown, x: shown.x - x, y: shown.y - y };
      const image = readRasterRegion(picture, common);
      // Strokes over an empty part of the picture have nothing to lie on.
      if (!rasterHasContent(image)) continue;
      const { opacity, blendMode = 'normal' } = above;
      const painted = compositeLayers([{ image }, { image: strokes, opacity, blendMode }]);
      writeRasterRect(picture, common, keepOutline(painted, image).data);
    }
  }
}
