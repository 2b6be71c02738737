import { isOriginalLayer } from '../engine/document/layerEdits.ts';
import type { CanvasPoint, PersonalCanvasLayer } from '../engine/document/PersonalCanvasDocument.ts';
import { coversPoint } from '../engine/geometry/perspective.ts';
import { readAlpha } from '../engine/pixels/rasterRegions.ts';
import type { EditorContext } from './EditorContext.ts';

/** Which layer a press means. */
export function createLayerPicking({ store }: Pick<EditorContext, 'store'>) {
  /** Whether a press at a document point means this text or picture: not where the picture is clear, or a faint shadow. */
  function isPressed(layer: PersonalCanvasLayer, point: CanvasPoint): boolean {
    if (layer.kind === 'raster' || layer.kind === 'adjustment') return false;
    const { document, rasterEngine } = store.get();
    const tolerance = findTolerance();
    const drawn = layer.kind === 'image' ? rasterEngine?.renderLayer(document, layer) : null;
    if (!drawn) return coversPoint(layer, point, tolerance);
    const strongest = readAlpha(drawn, document.width, point, document.width + document.height);
    return readAlpha(drawn, document.width, point, tolerance) > strongest / 4;
  }

  /** What lies under a document point, else the topmost layer that changes the picture as a whole. */
  function hitTestLayer(point: CanvasPoint): PersonalCanvasLayer | null {
    const shown = store.get().document.layers.filter(({ visible }) => visible);
    const isBehind = (layer: PersonalCanvasLayer): boolean =>
      layer.kind === 'adjustment' || (layer.kind === 'raster' && !isOriginalLayer(layer));
    return shown.findLast((layer) => isPressed(layer, point)) ?? shown.findLast(isBehind) ?? null;
  }

  /** Twelve pixels of the screen in document pixels: how near a press must come to a handle or an edge. */
  function findTolerance(): number {
    const { document, zoom } = store.get();
    return (12 * document.width) / Math.max(0.01, document.proxyWidth * zoom);
  }

  return { isPressed, hitTestLayer, findTolerance };
}
