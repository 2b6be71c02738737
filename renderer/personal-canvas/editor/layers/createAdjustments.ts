import { defaultImageAdjustments } from '../../engine/adjustments/defaultImageAdjustments.ts';
import { isSameContent, writeContent } from '../../engine/document/documentText.ts';
import type {
  AdjustmentLayer,
  ImageAdjustments,
  PersonalCanvasDocument,
  PersonalCanvasLayer,
} from '../../engine/document/PersonalCanvasDocument.ts';
import { effectiveCropRect } from '../../engine/geometry/cropGeometry.ts';
import type { DocumentRenderer } from '../../engine/DocumentRenderer.ts';
import { createAdjustmentLayer } from '../../engine/document/personalCanvasLayers.ts';
import type { PersonalCanvasSelection } from '../../engine/selections/PersonalCanvasSelection.ts';
import { activeLayerOf } from '../activeLayerOf.ts';
import type { EditorCore } from '../createEditor.ts';
import type { EditorState } from '../EditorState.ts';
import { findTopLayers } from '../findTopLayers.ts';

/** The topmost layer that adjusts exactly this selection, or everything when there is none. */
export function findAdjustmentLayerFor(
  { layers }: PersonalCanvasDocument,
  selection: PersonalCanvasSelection | null,
): AdjustmentLayer | null {
  const wanted = selection && writeContent(selection);
  const isFor = (layer: AdjustmentLayer): boolean => {
    if (!wanted) return layer.role === 'global';
    return layer.role === 'local' && layer.selection !== null && isSameContent(writeContent(layer.selection), wanted);
  };
  return layers.filter((layer) => layer.kind === 'adjustment').findLast(isFor) ?? null;
}

/**
 * The layer that the sliders show and change; null while there is none for the selection, or none that is seen: the
 * result of an AI edit lies over everything that was adjusted before.
 */
export function findAdjustmentTarget({ document, rasterEngine }: EditorState): AdjustmentLayer | null {
  const { selection, layers } = document;
  const active = activeLayerOf(document);
  const isFitting = active?.kind === 'adjustment' && (!selection || isSameArea(active.selection, selection));
  const target = isFitting ? active : findAdjustmentLayerFor(document, selection);
  if (!target) return null;
  return rasterEngine && isHidden(layers.indexOf(target), document, rasterEngine) ? null : target;
}

/** The edge of a selection is often softened only once its adjustment is seen. */
const isSameArea = (a: PersonalCanvasSelection | null, b: PersonalCanvasSelection): boolean =>
  a !== null && isSameContent(writeContent({ ...a, feather: 0 }), writeContent({ ...b, feather: 0 }));

/** Narrow edges beside a picture don't count. */
const shares = Array.from({ length: 25 }, (_, index) => 0.1 + index / 30);

/** Whether pictures lie above this place in the stack, and none below it is seen. */
function isHidden(place: number, document: PersonalCanvasDocument, engine: DocumentRenderer): boolean {
  const { layers, cropRect, width, height } = document;
  const below = layers.slice(0, place).filter(isPicture);
  const above = layers.slice(place).filter(isPicture);
  if (above.length === 0) return false;
  const shown = effectiveCropRect(cropRect, width, height);
  const points = shares.flatMap((right) =>
    shares.map((down) => ({ x: shown.x + right * shown.width, y: shown.y + down * shown.height })),
  );
  const seen = findTopLayers({ ...document, layers: [...below, ...above] }, engine, points);
  return !seen.some((index) => index >= 0 && index < below.length);
}

const isPicture = (layer: PersonalCanvasLayer): boolean =>
  layer.visible && (layer.kind === 'image' || (layer.kind === 'raster' && layer.role !== 'repair'));

export function createAdjustments({ store, dispatch }: EditorCore) {
  /** Adjusts the selection, or the whole picture; the layer for it is made when it is first needed. */
  function setAdjustmentValue(key: keyof ImageAdjustments, value: number): void {
    const { id: layerId } = findAdjustmentTarget(store.get()) ?? addAdjustmentLayer();
    const mergeKey = `adjustment-${layerId}-${key}`;
    dispatch({ type: 'layer/set-adjustments', layerId, adjustments: { [key]: value }, mergeKey });
    store.set({ activeTool: 'adjust' });
  }

  function addAdjustmentLayer(): AdjustmentLayer {
    const { selection, layers } = store.get().document;
    const layer = createAdjustmentLayer(selection ? '局部调整' : '全局调整', selection);
    const belowTexts = layers.findLastIndex(({ kind }) => kind !== 'text') + 1;
    dispatch({ type: 'layer/add', layer, ...(!selection && { index: belowTexts }) });
    return layer;
  }

  function resetAdjustments(): void {
    const layer = findAdjustmentTarget(store.get());
    if (!layer) return;
    dispatch({ type: 'layer/set-adjustments', layerId: layer.id, adjustments: { ...defaultImageAdjustments } });
    store.set({ activeTool: 'adjust' });
  }

  return { setAdjustmentValue, resetAdjustments };
}
