import type { CanvasRect, PersonalCanvasDocument } from '../engine/document/PersonalCanvasDocument.ts';
import type { DocumentRenderer } from '../engine/DocumentRenderer.ts';
import { defaultTileSize, listGridTiles } from '../engine/geometry/listGridTiles.ts';
import type { RasterImage } from '../engine/pixels/RasterImage.ts';

/** A tile with wide soft edges takes as long as dozens of plain ones. */
const longestWork = 30;
/** A window that is minimised may not hear that new letters have come. */
const longestFontWait = 3000;

interface RenderedTile {
  /** In the document. */
  tile: CanvasRect;
  pixels: RasterImage;
  /** The fraction of the tiles that are drawn with this one. */
  progress: number;
}

/**
 * A region of the picture at full size, drawn tile by tile with pauses in which the page answers. The user may paint
 * meanwhile: give it a snapshot.
 */
export async function* renderTiles(
  engine: DocumentRenderer,
  document: PersonalCanvasDocument,
  { x, y, width, height }: CanvasRect,
): AsyncGenerator<RenderedTile> {
  engine.renderComposite(document); // asks for letters that no text has shown yet
  await Promise.race([globalThis.document.fonts.ready, pause(longestFontWait)]);
  const places = listGridTiles({ x: 0, y: 0, width, height }, defaultTileSize, width, height);
  let workStart = performance.now();
  for (const [index, place] of places.entries()) {
    const tile = { ...place, x: x + place.x, y: y + place.y };
    const pixels = engine.renderFullResolutionRegion(document, tile);
    yield { tile, pixels, progress: (index + 1) / places.length };
    if (performance.now() - workStart <= longestWork) continue;
    await pause();
    workStart = performance.now();
  }
}

/** Not a frame: a window that is minimised gets none, and the work would wait for it. */
const pause = (milliseconds = 0): Promise<void> => new Promise((resolve) => setTimeout(resolve, milliseconds));
