import { defaultImageAdjustments } from '../../engine/adjustments/defaultImageAdjustments.ts';
import { isSameContent, writeContent } from '../../engine/document/documentText.ts';
import type {
  AdjustmentLayer,
  ImageAdjustments,
  PersonalCanvasDocument,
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
  if (!target || !rasterEngine) return target;
  const place = layers.indexOf(target);
  const isSeen =
    !layers.slice(place).some(({ kind, visible }) => kind === 'image' && visible) ||
    listSeenPictures(document, rasterEngine).some((index) => index >= 0 && index < place);
  return isSeen ? target : null;
}

/** The edge of a selection is often softened only once its adjustment is seen. */
const isSameArea = (a: PersonalCanvasSelection | null, b: PersonalCanvasSelection): boolean =>
  a !== null && isSameContent(writeContent({ ...a, feather: 0 }), writeContent({ ...b, feather: 0 }));

/** Narrow edges beside a picture don't count. */
const shares = Array.from({ length: 25 }, (_, index) => 0.1 + index / 30);

/** The places in the stack of the pictures that are seen all over the shown part; -1 where there is none. */
function listSeenPictures(document: PersonalCanvasDocument, engine: DocumentRenderer): number[] {
  const { cropRect, width, height } = document;
  const shown = effectiveCropRect(cropRect, width, height);
  const points = shares.flatMap((right) =>
    shares.map((down) => ({ x: shown.x + right * shown.width, y: shown.y + down * shown.height })),
  );
  // What is painted on a picture belongs to it.
  const layers = document.layers.map((layer) => (layer.role === 'repair' ? { ...layer, visible: false } : layer));
  return findTopLayers({ ...document, layers }, engine, points);
}

export function createAdjustments({ store, dispatch, layers: { findPaintIndex } }: EditorCore) {
  /** Adjusts the selection, or the whole picture; the layer for it is made when it is first needed. */
  function setAdjustmentValue(key: keyof ImageAdjustments, value: number): void {
    const { id: layerId } = findAdjustmentTarget(store.get()) ?? addAdjustmentLayer();
    const mergeKey = `adjustment-${layerId}-${key}`;
    dispatch({ type: 'layer/set-adjustments', layerId, adjustments: { [key]: value }, mergeKey });
    store.set({ activeTool: 'adjust' });
  }

  function addAdjustmentLayer(): AdjustmentLayer {
    const { selection } = store.get().document;
    const layer = createAdjustmentLayer(selection ? '局部调整' : '全局调整', selection);
    dispatch({ type: 'layer/add', layer, ...(!selection && { index: findPlaceForAll() }) });
    return layer;
  }

  /** Above the picture that fills the view, but below what lies on it; without one above all but the texts. */
  function findPlaceForAll(): number {
    const { document, rasterEngine } = store.get();
    const lowest = rasterEngine ? Math.min(...listSeenPictures(document, rasterEngine)) : -1;
    if (lowest >= 0) return findPaintIndex(lowest);
    return document.layers.findLastIndex(({ kind }) => kind !== 'text') + 1;
  }

  function resetAdjustments(): void {
    const layer = findAdjustmentTarget(store.get());
    if (!layer) return;
    dispatch({ type: 'layer/set-adjustments', layerId: layer.id, adjustments: { ...defaultImageAdjustments } });
    store.set({ activeTool: 'adjust' });
  }

  return { setAdjustmentValue, resetAdjustments };
}
