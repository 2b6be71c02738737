import { errorMessage } from '../../../utils/errorMessage.ts';
import { maskToPixelSelection } from '../../engine/selections/maskToPixelSelection.ts';
import { refineSelectionEdge } from '../../engine/selections/refineSelectionEdge.ts';
import type { EditorCore } from '../createEditor.ts';
import { selectionToProxyMask } from '../selectionToProxyMask.ts';
import { refineInWorker } from './refineInWorker.ts';

export function createSelectionRefinement({ store, dispatch, showEditorToast }: EditorCore) {
  /** Moves the edge of the selection onto the edge of the product in it. */
  async function runRefineSelection(): Promise<void> {
    const { document, rasterEngine, pixelWorker, processingState, selectionToolOptions } = store.get();
    const { selection, width, height, proxyWidth, proxyHeight } = document;
    if (!rasterEngine || processingState) return;
    // Without its soft edge, which is laid on again at the end.
    const mask = selectionToProxyMask(selection && { ...selection, feather: 0 }, document);
    if (!selection || !mask) {
      showEditorToast('请先创建选区，再优化边缘。', 'warning');
      return;
    }
    const showProgress = (progress: number): void =>
      store.set({ processingState: { label: '正在分析商品与背景边缘…', progress } });
    showProgress(4);
    try {
      const picture = rasterEngine.renderComposite(document);
      const options = {
        radius: selectionToolOptions.edgeRadius,
        strength: 0.82,
        smoothRadius: selectionToolOptions.edgeSmooth,
        contrast: selectionToolOptions.edgeContrast / 100,
        onProgress: (done: number) => showProgress(Math.round(done * 96)),
      };
      const refined = pixelWorker
        ? await refineInWorker(pixelWorker, picture, mask, options)
        : refineSelectionEdge(picture, mask, options);
      // The faint outside of the smoothed edge would make the selection larger each time.
      const inside = refined.map((covered) => (covered < 128 ? 0 : 255));
      const found = maskToPixelSelection(inside, proxyWidth, proxyHeight, width, height, selection.feather);
      dispatch({ type: 'selection/set', selection: found.selection });
      showEditorToast('已根据商品与背景颜色优化选区边缘，可继续用选区画笔微调。', 'success');
    } catch (error) {
      showEditorToast(errorMessage(error, '选区边缘优化失败。'), 'error');
    } finally {
      store.set({ processingState: null });
    }
  }

  return { runRefineSelection };
}
