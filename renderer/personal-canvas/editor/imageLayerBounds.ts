import type { CanvasRect, ImageLayer } from '../engine/PersonalCanvasDocument.ts';
import { layerCorners } from '../engine/perspective.ts';

/** The whole document pixels around the layer as it is drawn, also those outside the document. */
export function imageLayerBounds(layer: ImageLayer): CanvasRect {
  const corners = Object.values(layer.perspective ?? layerCorners(layer));
  const x = Math.floor(Math.min(...corners.map((corner) => corner.x)));
  const y = Math.floor(Math.min(...corners.map((corner) => corner.y)));
  return {
    x,
    y,
    width: Math.max(1, Math.ceil(Math.max(...corners.map((corner) => corner.x))) - x),
    height: Math.max(1, Math.ceil(Math.max(...corners.map((corner) => corner.y))) - y),
  };
}
