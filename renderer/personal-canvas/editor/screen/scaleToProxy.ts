/*
 * Converts a rect from document to proxy pixels, with a factor for each axis: 4000 to 1000 gives
 * 0.25.
 */
import type { CanvasRect, PersonalCanvasDocument } from '../../engine/PersonalCanvasDocument.ts';
import { scaleRect } from '../../engine/rects.ts';

export const scaleToProxy = (rect: CanvasRect, document: PersonalCanvasDocument): CanvasRect =>
  scaleRect(rect, document.proxyWidth / document.width, document.proxyHeight / document.height);
