import type { CanvasRect, ImageLayer } from '../engine/document/PersonalCanvasDocument.ts';
import { layerCorners } from '../engine/geometry/perspective.ts';

/** Turning leaves tiny errors, which would add an empty line of pixels to a picture that stands upright again. */
const withoutTurningError = (value: number): number => Math.round(value * 1e6) / 1e6;

/** The whole document pixels around the layer as it is drawn, also those outside the document. */
export function imageLayerBounds(layer: ImageLayer): CanvasRect {
  const corners = Object.values(layer.perspective ?? layerCorners(layer));
  const xs = corners.map((corner) => withoutTurningError(corner.x));
  const ys = corners.map((corner) => withoutTurningError(corner.y));
  const x = Math.floor(Math.min(...xs));
  const y = Math.floor(Math.min(...ys));
  return {
    x,
    y,
    width: Math.max(1, Math.ceil(Math.max(...xs)) - x),
    height: Math.max(1, Math.ceil(Math.max(...ys)) - y),
  };
}
