/*
 * Carries out what the user chooses for a listed AI edit: remove it, cancel it, lay its result on
 * the canvas, export it or look at it. The actions that call the host or change the document go
 * through `actOnTask`, which holds the lock `busyAiTaskId` and turns errors into messages. Placing
 * loads the picture, gives it to the raster engine, adds the layer and then waits for the save.
 * Preview and prompt copying need no lock and share `previewedAiTask`.
 */
import type { CanvasAiEditTask } from '../../../../shared/records/canvas.ts';
import { errorMessage } from '../../../utils/errorMessage.ts';
import { createImageLayer } from '../../engine/document/personalCanvasLayers.ts';
import { createCanvas, encodeCanvas } from '../canvasPictures.ts';
import type { EditorCore } from '../createEditor.ts';
import type { PersonalCanvasExportRequest } from '../editorProps.ts';
import { listOwnStrokes } from '../listStrokeLayers.ts';
import { loadOverlayImage } from '../loadOverlayImage.ts';
import { getAiEditOperation } from './aiEditOperations.ts';
import type { createAiTaskList } from './createAiTaskList.ts';
import { findPlaceBelowTexts } from './findPlaceBelowTexts.ts';
import { findReplaceableTarget } from './findReplaceableTarget.ts';
import { fitRectToAspect } from './fitRectToAspect.ts';

/** What the user does with an AI edit and its result. A result stays listed until it is deleted. */
export function createAiTaskActions(
  { store, dispatch, saving, showEditorToast, tellOutcome }: EditorCore,
  { dropTask }: ReturnType<typeof createAiTaskList>,
) {
  /** One action at a time, so that no press is taken twice. */
  async function actOnTask({ requestId }: CanvasAiEditTask, fallback: string, action: () => Promise<void>) {
    // The lock covers the whole list: while one task is busy, a press on another one is dropped
    // without a message.
    if (store.get().busyAiTaskId) return;
    store.set({ busyAiTaskId: requestId });
    try {
      await action();
    } catch (error) {
      // The error ends here, so the returned promise resolves after a failure too.
      tellOutcome(errorMessage(error, fallback), 'error');
    } finally {
      store.set({ busyAiTaskId: null });
    }
  }

  const dismissAiTask = (task: CanvasAiEditTask): Promise<void> =>
    actOnTask(task, '暂时无法移除任务提示。', async () => {
      // The host confirms first; if that fails, the task stays in the list and can be dismissed
      // later.
      await store.get().props.onAcknowledgeAiEditTask(task.requestId);
      dropTask(task.requestId);
    });

  const cancelAiTask = (task: CanvasAiEditTask): Promise<void> =>
    actOnTask(task, '暂时无法取消画布 AI。', async () => {
      // The list is not touched here. A new status reaches it through the subscription or the next
      // poll.
      await store.get().props.onCancelAiEdit(task.requestId);
      showEditorToast('已提交取消请求；若结果已生成，仍会保留供领取。');
    });

  /** Lays the result where the picture that was sent came from, on top of it or in its place. */
  const placeAiResultOnCanvas = (task: CanvasAiEditTask, replace: boolean): Promise<void> =>
    actOnTask(task, 'AI 结果加入画布失败。', async () => {
      const { result, attachment, operation } = task;
      const { rasterEngine } = store.get();
      if (!result || !attachment || !rasterEngine) return;
      const picture = await loadOverlayImage(result.imagePath);
      if (store.get().rasterEngine !== rasterEngine) return; // another picture was opened meanwhile
      // Looked up after the picture has loaded, since the layer may have been deleted or locked
      // during the wait. The error below comes before the document is changed.
      const target = findReplaceableTarget(store.get().document, task);
      if (replace && !target) throw new Error('原目标图片已经不存在，无法替换；可以改用“加入画布”。');
      const { width, height } = result.dimensions;
      // The crop gives the place, the result gives the proportions. A result of 1000 × 1000 for a
      // crop of 1500 × 1000 at 0, 0 becomes a layer of 1000 × 1000 at x 250, so nothing is
      // stretched.
      const layer = createImageLayer(result.imagePath, width, height, {
        name: `AI · ${getAiEditOperation(operation).label}`,
        ...fitRectToAspect(attachment.crop, width, height),
      });
      // Must come before `findPlaceBelowTexts`, which may render this layer to see what would hide
      // it.
      rasterEngine.setImageSource(layer.id, picture);
      const { document, aiTasks } = store.get();
      const index = findPlaceBelowTexts(document, attachment, layer, rasterEngine, aiTasks);
      // Strokes that belong to the replaced picture go with it; otherwise they would lie on the
      // result without their picture.
      const replacedIds = replace && target ? [target.id, ...listOwnStrokes(document, rasterEngine, target)] : [];
      // Adding and removing travel in one action, so there is no state between them with both
      // pictures or neither. An undefined index means the top.
      dispatch({ type: 'layer/add', layer, index, replacedIds });
      // A failed save does not take the layer back: it stays on the canvas, and the message asks
      // the user to save by hand.
      if (!(await saving.flushPendingSaves())) {
        throw new Error('AI 结果已加入当前画布，但自动保存失败，请手动保存后再离开。');
      }
      const outcome = replace ? 'AI 结果已替换目标图片。' : 'AI 结果已作为完整图片加入画布。';
      // Warns when the result has to be enlarged noticeably. A layer 2000 wide needs more than
      // 1800 pixels: a result of 1900 passes, one of 1024 brings the warning.
      if (width > 0.9 * layer.width) showEditorToast(outcome, 'success');
      else showEditorToast(`${outcome}它只有 ${width} × ${height}，放大后会比原图模糊；可以撤销。`, 'warning');
    });

  const exportAiResult = (task: CanvasAiEditTask, target: 'file' | 'gallery'): Promise<void> =>
    actOnTask(task, 'AI 结果操作失败。', async () => {
      // Project and document are read before the picture is encoded, so the request carries the
      // canvas as it was at the press.
      const { props, document, currentProjectId: projectId } = store.get();
      const request = { projectId, document, ...(await encodeResult(task)) };
      await (target === 'gallery' ? props.onSaveAsNewImage(request) : props.onExport(request));
      tellOutcome(target === 'gallery' ? 'AI 结果已加入个人图库。' : 'AI 结果已导出。', 'success');
    });

  function openAiResultPreview(task: CanvasAiEditTask): void {
    store.set({ previewedAiTask: task, previewZoom: 1 });
  }

  async function copyPreviewPrompt(): Promise<void> {
    const prompt = readTaskPrompt(store.get().previewedAiTask);
    if (!prompt) return;
    try {
      // The browser can refuse clipboard access, hence the advice to select the text by hand.
      await navigator.clipboard.writeText(prompt);
      showEditorToast('提示词已复制。', 'success');
    } catch {
      showEditorToast('复制失败，请手动选择提示词。', 'warning');
    }
  }

  return {
    dismissAiTask,
    cancelAiTask,
    placeAiResultOnCanvas,
    exportAiResult,
    openAiResultPreview,
    copyPreviewPrompt,
  };
}

/** What the user asked for, without what was added for the model. */
export function readTaskPrompt(task: CanvasAiEditTask | null): string {
  // An `overallPrompt` that is absent, blank or not a string falls back to the full prompt of the
  // task; without a task the answer is an empty string, which `copyPreviewPrompt` takes as nothing
  // to copy.
  const overall = task?.attachment?.['overallPrompt'];
  return (typeof overall === 'string' && overall.trim()) || (task?.prompt.trim() ?? '');
}

/**
 * Draws the result on a canvas of its natural size and encodes that, so the export is a PNG
 * whatever format the stored picture has. Errors are shown by `actOnTask`.
 */
async function encodeResult({
  requestId,
  operation,
  result,
}: CanvasAiEditTask): Promise<Pick<PersonalCanvasExportRequest, 'title' | 'blob' | 'format' | 'fileName'>> {
  if (!result) throw new Error('当前任务没有可用结果。');
  const picture = await loadOverlayImage(result.imagePath);
  const canvas = createCanvas(picture.naturalWidth, picture.naturalHeight);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('无法读取 AI 结果。');
  context.drawImage(picture, 0, 0);
  const title = `AI-${getAiEditOperation(operation).label}`;
  const blob = await encodeCanvas(canvas, 'png');
  // The start of the request id keeps apart the files of several edits with the same operation.
  return { title, blob, format: 'png', fileName: `${title}-${requestId.slice(0, 8)}.png` };
}
