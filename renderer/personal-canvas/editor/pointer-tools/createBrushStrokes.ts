import { errorMessage } from '../../../utils/errorMessage.ts';
import { brushSizeToProxy } from '../../engine/geometry/editorView.ts';
import type { CanvasPoint, CanvasRect } from '../../engine/document/PersonalCanvasDocument.ts';
import { PersonalCanvasOperationCancelledError } from '../../engine/pixels/PixelOperationHooks.ts';
import type { EditorCore } from '../createEditor.ts';
import { selectionToProxyMask } from '../selectionToProxyMask.ts';
import type { BrushTool } from './CanvasPointerOperation.ts';
import { type Tint, tintCoverage } from './tintCoverage.ts';

const tints: Record<BrushTool, Tint> = {
  'smart-eraser': { colour: [255, 110, 120], maxAlpha: 105 },
  clone: { colour: [141, 119, 255], maxAlpha: 105 },
};

/** What the smart eraser and the clone stamp paint. */
export function createBrushStrokes({ store, dispatch, elements, artboard, layers, showEditorToast }: EditorCore) {
  /** Begins to paint; false when the press did something else. */
  function startBrushStroke(tool: BrushTool, point: CanvasPoint, isSampling: boolean): boolean {
    const { rasterEngine, document, cloneSampleAnchor, cloneSamplingArmed, brushOptions, smartFillOptions } =
      store.get();
    if (!rasterEngine) return false;
    if (tool === 'clone' && (isSampling || cloneSamplingArmed || !cloneSampleAnchor)) {
      store.set({ cloneSampleAnchor: point, cloneSourcePoint: point, cloneSamplingArmed: false });
      showEditorToast('已取样。现在在需要覆盖的位置涂抹。', 'success');
      return false;
    }
    if (rasterEngine.isProcessingStroke()) {
      showEditorToast('上一次涂抹还在处理，请稍候。', 'warning');
      return false;
    }
    try {
      const layer = layers.currentEditableRaster();
      if (!layer) return false;
      rasterEngine.beginStroke(layer.id, point, {
        tool,
        source: rasterEngine.renderComposite(document),
        size: Math.max(1, brushSizeToProxy(brushOptions.size, document.width, document.proxyWidth)),
        hardness: brushOptions.hardness,
        opacity: brushOptions.opacity,
        selectionMask: selectionToProxyMask(document.selection, document),
        ...(cloneSampleAnchor && { sampleAnchor: cloneSampleAnchor }),
        ...(tool === 'smart-eraser' && {
          smartFillMode: smartFillOptions.mode,
          patchRadius: smartFillOptions.patchRadius,
        }),
      });
      drawStrokePreview(tool, rasterEngine.getActiveStrokeDirtyRect());
      return true;
    } catch (error) {
      rasterEngine.cancelStroke();
      showEditorToast(errorMessage(error, '无法开始本次修复。'), 'error');
      return false;
    }
  }

  function drawStrokePreview(tool: BrushTool, dirtyRect: CanvasRect | null | undefined): void {
    const mask = store.get().rasterEngine?.getActiveStrokeMask();
    if (mask && dirtyRect) tintCoverage(elements.interaction, mask, dirtyRect, tints[tool]);
  }

  function continueBrushStroke(tool: BrushTool, point: CanvasPoint): void {
    drawStrokePreview(tool, store.get().rasterEngine?.continueStroke(point));
  }

  function cancelBrushStroke(): void {
    store.get().rasterEngine?.cancelStroke();
    artboard.clearStrokePreview();
  }

  function finishBrushStroke(tool: BrushTool): Promise<void> {
    const pendingStroke = computeStroke(tool).finally(() => store.set({ pendingStroke: null }));
    store.set({ pendingStroke });
    return pendingStroke;
  }

  /** Puts the stroke into its layer. The smart eraser's fill takes a while, and can be cancelled. */
  async function computeStroke(tool: BrushTool): Promise<void> {
    const { rasterEngine: engine, document } = store.get();
    if (!engine) return;
    try {
      const command = tool === 'clone' ? engine.endStroke(document) : await fillStroke();
      if (!command) return;
      if (store.get().rasterEngine !== engine) return; // another picture was opened meanwhile
      if (!layers.findLayer(command.patch.layerId)) {
        engine.applyHistoryCommand(command, 'undo'); // its layer was deleted meanwhile
        return;
      }
      dispatch({ type: 'history/commit', command });
      if (tool === 'smart-eraser') showEditorToast('智能填充已完成。', 'success');
    } catch (error) {
      engine.cancelStroke();
      if (!(error instanceof PersonalCanvasOperationCancelledError)) {
        showEditorToast(describeStrokeFailure(error), 'error');
      }
    } finally {
      artboard.clearStrokePreview();
    }
  }

  async function fillStroke() {
    const { rasterEngine, document, pixelWorker, smartFillOptions } = store.get();
    const isSmooth = smartFillOptions.mode === 'smooth';
    const showProgress = (label: string, progress: number): void =>
      store.set({ processingState: { label: isSmooth ? '正在平滑扩散背景…' : label, progress } });
    store.set({ smartFillCancelRequested: false });
    showProgress('正在分析并匹配周围纹理…', 0);
    try {
      return await rasterEngine!.endStrokeAsync(document, {
        worker: pixelWorker,
        isCancelled: () => store.get().smartFillCancelRequested,
        onProgress: (done) =>
          showProgress(done < 0.35 ? '正在分析周围纹理…' : '正在匹配并补全纹理…', Math.round(done * 100)),
      });
    } finally {
      store.set({ processingState: null });
    }
  }

  function cancelSmartFill(): void {
    const { rasterEngine } = store.get();
    store.set({ smartFillCancelRequested: true, processingState: null });
    rasterEngine?.cancelPendingStroke();
    cancelBrushStroke();
    showEditorToast('已取消智能填充。');
  }

  return {
    startBrushStroke,
    continueBrushStroke,
    cancelBrushStroke,
    finishBrushStroke,
    cancelSmartFill,
  };
}

function describeStrokeFailure(error: unknown): string {
  const message = errorMessage(error, '本次修复失败。');
  return /limit|pixels/.test(message)
    ? '区域过大。智能橡皮单次最多处理 100 万像素且不超过全图 25%，请拆分处理。'
    : message;
}
