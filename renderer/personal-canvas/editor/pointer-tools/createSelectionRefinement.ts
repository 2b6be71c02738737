/*
 * Refines the edge of the current selection against the rendered picture. The selection is sampled
 * into a proxy-sized mask, refined in the pixel worker or, where there is none, on the page, then
 * traced back into a selection and recorded as a change. The processing state in the store both
 * shows the progress and keeps a second run from starting, so it is set before the work and
 * cleared whatever comes of it.
 */
import { errorMessage } from '../../../utils/errorMessage.ts';
import { refineSelectionEdge } from '../../engine/selections/refineSelectionEdge.ts';
import type { PersonalCanvasDocument } from '../../engine/document/PersonalCanvasDocument.ts';
import type { CoverageMask } from '../../engine/pixels/CoverageMask.ts';
import type { PersonalCanvasSelection } from '../../engine/selections/PersonalCanvasSelection.ts';
import { rasterizeSelection } from '../../engine/selections/rasterizeSelection.ts';
import { traceMask } from '../../engine/selections/traceMask.ts';
import type { EditorCore } from '../createEditor.ts';
import { refineInWorker } from './refineInWorker.ts';

export function createSelectionRefinement({ store, selectionTrail, showEditorToast }: EditorCore) {
  /** Moves the edge of the selection onto the edge of the product in it. */
  async function runRefineSelection(): Promise<void> {
    const { document, rasterEngine, pixelWorker, processingState, selectionToolOptions } = store.get();
    const { selection, proxyWidth, proxyHeight } = document;
    if (!rasterEngine || processingState) return;
    if (!selection) {
      showEditorToast('请先创建选区，再优化边缘。', 'warning');
      return;
    }
    const mask = sampleInside(selection, document);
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
        // Half done shows as 48 and all done as 96, which leaves the last steps for tracing the
        // mask.
        onProgress: (done: number) => showProgress(Math.round(done * 96)),
      };
      const refined = pixelWorker
        ? await refineInWorker(pixelWorker, picture, mask, options)
        : refineSelectionEdge(picture, mask, options);
      if (store.get().rasterEngine !== rasterEngine) return; // another picture was opened meanwhile
      // The mask was sampled with a feather of 0, so the old selection's feather is handed on
      // here.
      const found = traceMask(refined, { width: proxyWidth, height: proxyHeight }, document, selection.feather);
      selectionTrail.changeSelection({ type: 'selection/set', selection: found });
      showEditorToast('已根据商品与背景颜色优化选区边缘，可继续用选区画笔微调。', 'success');
    } catch (error) {
      showEditorToast(errorMessage(error, '选区边缘优化失败。'), 'error');
    } finally {
      store.set({ processingState: null });
    }
  }

  return { runRefineSelection };
}

/**
 * The proxy pixels whose centres are selected: with all that the selection touches, it would grow each time. It comes
 * without its soft edge, which is laid on again at the end.
 */
function sampleInside(
  selection: PersonalCanvasSelection,
  { width, height, proxyWidth, proxyHeight }: PersonalCanvasDocument,
): CoverageMask {
  // Drawn at document size first, so that each proxy pixel can look up the one document pixel at
  // its centre.
  const inside = rasterizeSelection({ ...selection, feather: 0 }, width, height);
  const mask = new Uint8Array(proxyWidth * proxyHeight);
  for (let y = 0; y < proxyHeight; y += 1) {
    // With 3000 rows shown as 1000, proxy row 0 reads from 0.5 * 3 = 1.5, thus row 1, the middle
    // of rows 0 to 2. Multiplied by the width, it is the index where that row starts.
    const row = Math.floor(((y + 0.5) * height) / proxyHeight) * width;
    for (let x = 0; x < proxyWidth; x += 1) {
      mask[y * proxyWidth + x] = inside[row + Math.floor(((x + 0.5) * width) / proxyWidth)]!;
    }
  }
  return mask;
}
