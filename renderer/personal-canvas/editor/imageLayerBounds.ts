import type { CanvasRect, ImageLayer } from '../engine/document/PersonalCanvasDocument.ts';
import { findOutline } from '../engine/geometry/perspective.ts';

/** Turning leaves tiny errors, which would add an empty line of pixels to a picture that stands upright again. */
const withoutTurningError = (value: number): number => Math.round(value * 1e6) / 1e6;

/** The whole document pixels around the layer as it is drawn, also those outside the document. */
export function imageLayerBounds(layer: ImageLayer): CanvasRect {
  const outline = findOutline(layer);
  const x = Math.floor(withoutTurningError(outline.x));
  const y = Math.floor(withoutTurningError(outline.y));
  return {
    x,
    y,
    width: Math.max(1, Math.ceil(withoutTurningError(outline.x + outline.width)) - x),
    height: Math.max(1, Math.ceil(withoutTurningError(outline.y + outline.height)) - y),
  };
}
