import type { CanvasRect, PersonalCanvasDocument } from '../../engine/document/PersonalCanvasDocument.ts';
import { scaleRect } from '../../engine/geometry/rects.ts';

/** The styles that lay an element over a rect of the document. */
export function placeOnArtboard(rect: CanvasRect, document: PersonalCanvasDocument) {
  const { proxyWidth, proxyHeight } = document;
  const {
    x: left,
    y: top,
    width,
    height,
  } = scaleRect(rect, proxyWidth / document.width, proxyHeight / document.height);
  return { left, top, width, height };
}
