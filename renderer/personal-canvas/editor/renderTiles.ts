import type { CanvasRect, PersonalCanvasDocument } from '../engine/document/PersonalCanvasDocument.ts';
import type { DocumentRenderer } from '../engine/DocumentRenderer.ts';
import { type DrawnTile, drawTiles, pause } from './drawTiles.ts';

/** A window that is minimised may not hear that new letters have come. */
const longestFontWait = 3000;

/** A region of the picture at full size. The user may paint while it is drawn: give it a snapshot. */
export async function* renderTiles(
  engine: DocumentRenderer,
  document: PersonalCanvasDocument,
  region: CanvasRect,
): AsyncGenerator<DrawnTile> {
  engine.renderComposite(document); // asks for letters that no text has shown yet
  await Promise.race([globalThis.document.fonts.ready, pause(longestFontWait)]);
  yield* drawTiles(region, (tile) => engine.renderFullResolutionRegion(document, tile));
}
