/*
 * Measures wrapped text on a throwaway canvas, so that the text layer tools can set a height
 * before anything is drawn.
 */
import { textFontString, textLineHeight, withFallbackFonts, wrapTextLines } from '../../engine/layers/drawTextLayer.ts';
import type { TextLayer } from '../../engine/document/PersonalCanvasDocument.ts';

const smallest = 12;

/** The height that the layer's wrapped text takes, its outline and shadow included. */
export function measureTextLayerHeight(layer: TextLayer): number {
  const { fontSize, strokeWidth, shadowBlur, text, width } = layer;
  const context = globalThis.document?.createElement('canvas').getContext('2d');
  // Without a canvas context nothing can be wrapped, so one line is assumed.
  if (!context) return Math.max(smallest, Math.ceil(fontSize * textLineHeight));
  context.font = textFontString(withFallbackFonts(layer));
  const lines = wrapTextLines(context, text, width).length;
  // Both sides count: an outline of 2 and a blur of 5 add 14.
  const margins = Math.max(0, strokeWidth) * 2 + Math.max(0, shadowBlur) * 2;
  return Math.max(smallest, Math.ceil(lines * fontSize * textLineHeight + margins));
}
