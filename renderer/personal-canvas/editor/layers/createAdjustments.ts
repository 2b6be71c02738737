import { defaultImageAdjustments } from '../../engine/adjustments/defaultImageAdjustments.ts';
import { isSameContent, writeContent } from '../../engine/document/documentText.ts';
import type {
  AdjustmentLayer,
  ImageAdjustments,
  PersonalCanvasDocument,
} from '../../engine/document/PersonalCanvasDocument.ts';
import { createAdjustmentLayer } from '../../engine/document/personalCanvasLayers.ts';
import type { PersonalCanvasSelection } from '../../engine/selections/PersonalCanvasSelection.ts';
import { activeLayerOf } from '../activeLayerOf.ts';
import type { EditorCore } from '../createEditor.ts';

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

/** The layer that the sliders show and change; null while there is none for the selection. */
export function findAdjustmentTarget(document: PersonalCanvasDocument): AdjustmentLayer | null {
  const { selection } = document;
  const active = activeLayerOf(document);
  if (active?.kind === 'adjustment' && (!selection || active.role === 'local')) return active;
  return findAdjustmentLayerFor(document, selection);
}

export function createAdjustments({ store, dispatch }: EditorCore) {
  /** Adjusts the selection, or the whole picture; the layer for it is made when it is first needed. */
  function setAdjustmentValue(key: keyof ImageAdjustments, value: number): void {
    const { id: layerId } = findAdjustmentTarget(store.get().document) ?? addAdjustmentLayer();
    const mergeKey = `adjustment-${layerId}-${key}`;
    dispatch({ type: 'layer/set-adjustments', layerId, adjustments: { [key]: value }, mergeKey });
    store.set({ activeTool: 'adjust' });
  }

  function addAdjustmentLayer(): AdjustmentLayer {
    const { selection } = store.get().document;
    const layer = createAdjustmentLayer(selection ? '局部调整' : '全局调整', selection);
    dispatch({ type: 'layer/add', layer });
    return layer;
  }

  function resetAdjustments(): void {
    const layer = findAdjustmentTarget(store.get().document);
    if (!layer) return;
    dispatch({ type: 'layer/set-adjustments', layerId: layer.id, adjustments: { ...defaultImageAdjustments } });
    store.set({ activeTool: 'adjust' });
  }

  return { setAdjustmentValue, resetAdjustments };
}
