/*
 * Turns a canvas edit into a priced request, and runs it once the user confirms. Preparing takes a
 * snapshot, saves the project, encodes the pictures and asks for a price; the answer waits in the
 * store as `pendingAiQuote`. Confirming uses up that quote, marks the run in `runningAiEdit` and
 * hands the result to the task list. Since the user can open another picture during the waits, the
 * source key taken at the start is compared again before a quote or a result is accepted.
 */
import { errorMessage } from '../../../utils/errorMessage.ts';
import type { EditorCore } from '../createEditor.ts';
import { findSourceKey } from '../createSourceLoading.ts';
import type { EditorState } from '../EditorState.ts';
import { isEditorIdle } from '../isEditorIdle.ts';
import { listMissingLayers, quoteLayerNames } from '../listMissingLayers.ts';
import { getAiEditOperation } from './aiEditOperations.ts';
import type { createAiTaskList } from './createAiTaskList.ts';
import { encodeAiEditPictures } from './encodeAiEditPictures.ts';
import { nearestAiEditAspectRatio } from './nearestAiEditAspectRatio.ts';
import type { PendingAiEditQuote } from './PendingAiEditQuote.ts';
import { type AiEditInput, AiEditRefusal, prepareAiEditInput } from './prepareAiEditInput.ts';

/** Orders paid edits: nothing is ordered before the user has seen the price and agreed to it. */
export function createAiEdits(
  { store, saving, showEditorToast }: EditorCore,
  { addCompletedTask }: ReturnType<typeof createAiTaskList>,
) {
  async function prepareAiEditQuote(): Promise<void> {
    const state = store.get();
    const { document, rasterEngine, annotationDraft } = state;
    if (!rasterEngine || annotationDraft || !isEditorIdle(state)) return;
    // A quote or a failure that arrives after another picture was opened belongs to the former
    // one, so neither is shown.
    const isCurrent = (): boolean => findSourceKey(store.get().props) === findSourceKey(state.props);
    const missing = listMissingLayers(state);
    store.set({ aiQuoting: true });
    try {
      // The snapshot is taken in the same step as the state was read, before the first wait, so
      // document and pixels belong to the same moment even if the user goes on drawing.
      const input = await prepareAiEditInput(document, rasterEngine.takeSnapshot(document), state);
      // Missing layers matter here just when they are part of what is sent; with a single picture
      // as input, a missing layer elsewhere is not reported.
      const lacking = missing.filter((layer) => input.layers.includes(layer));
      const pendingAiQuote = { ...(await requestQuote(state, input)), missingLayers: quoteLayerNames(lacking) };
      if (isCurrent()) store.set({ pendingAiQuote });
    } catch (error) {
      const tone = error instanceof AiEditRefusal ? 'warning' : 'error';
      if (isCurrent()) showEditorToast(errorMessage(error, '画布 AI 准备失败。'), tone);
    } finally {
      if (isCurrent()) store.set({ aiQuoting: false });
    }
  }

  // Works from two states: the settings come from `state` as it was when the quote was asked for,
  // while the project id is read from the store after saving, so that an id set by the save is
  // already there. A failed save, a missing id or an unsupported ratio throws before the pictures
  // are encoded and a price is requested; `prepareAiEditQuote` shows the message.
  async function requestQuote(
    state: EditorState,
    input: AiEditInput,
  ): Promise<Omit<PendingAiEditQuote, 'missingLayers'>> {
    const { raster, rect, maskMode, operation, annotations, prompt, selection, targetLayerId } = input;
    if (!(await saving.savePersonalCanvas('auto'))) throw new Error('请先成功保存当前修图项目，再使用画布 AI。');
    const { currentProjectId: projectId, props } = store.get();
    if (!projectId) throw new Error('当前修图项目尚未建立，无法创建 AI 任务。');
    const aspectRatio = nearestAiEditAspectRatio(raster.width, raster.height);
    if (!aspectRatio) {
      throw new Error('当前裁剪比例不受 GPT Image 2 支持，请先用裁剪工具选择 1:1、4:5、3:2、4:3 或 16:9 等常用比例。');
    }
    const pictures = await encodeAiEditPictures(input);
    // The reference count is 0 or 1, because `drawReferenceBoard` joins the references on one
    // sheet: three notes with a picture each still count as 1.
    const quote = await props.onQuoteAiEdit({
      projectId,
      operation,
      quality: state.aiQuality,
      aspectRatio,
      maskMode,
      referenceImageCount: pictures.referenceBlob ? 1 : 0,
    });
    // Holds what the run will need, so confirming encodes nothing again. The undo stack is kept by
    // reference as a mark of the canvas state that was priced.
    return {
      quote,
      prompt,
      ...pictures,
      attachment: {
        documentRevision: state.document.revision,
        sourceImagePath: input.sourcePath ?? state.props.source.imagePath,
        crop: rect,
        selection,
        maskMode,
        inputScope: state.aiInputScope,
        targetLayerId,
        overallPrompt: state.overallPrompt.trim(),
        annotations: annotations.map(({ text, rect: region, referenceImage }) => ({
          text,
          rect: region,
          ...(referenceImage?.title && { referenceImageName: referenceImage.title }),
        })),
      },
      sourceKey: findSourceKey(state.props),
      undoStack: state.undoStack,
    };
  }

  /** Leaves the price unanswered; it expires by itself. */
  const discardAiEditQuote = (): void => store.set({ pendingAiQuote: null });

  // Runs the pending quote, if there is one and no other run is under way. Failures end in a toast
  // and are not thrown on to the caller.
  async function runConfirmedAiEdit(): Promise<void> {
    const { pendingAiQuote: pending, undoStack, runningAiEdit, props } = store.get();
    if (!pending || runningAiEdit) return;
    discardAiEditQuote(); // before anything else, so that no second press orders again
    // Compared by identity: another stack means that the canvas was changed after pricing. The
    // quote is already gone by then, so the user has to ask for a new one.
    if (undoStack !== pending.undoStack) {
      showEditorToast('报价后画布内容已变化，请重新获取报价。', 'warning');
      return;
    }
    // What is taken off here serves the editor alone; the rest is the request that goes to
    // `onRunAiEdit`.
    const { sourceKey, sentSize: _size, undoStack: _steps, missingLayers: _missing, ...request } = pending;
    const { quoteId: requestId, operation } = request.quote;
    // Set before the wait, so that `cancelRunningAiEdit` has an id to cancel and a further
    // confirmation is turned away.
    store.set({ runningAiEdit: { requestId, label: getAiEditOperation(operation).label, canceling: false } });
    try {
      const result = await props.onRunAiEdit(request);
      // Throwing skips `addCompletedTask`, which would otherwise put the result among the tasks of
      // the picture that is open now.
      if (findSourceKey(store.get().props) !== sourceKey) {
        throw new Error('AI 完成前画布源图已切换，结果已保留在生成历史中，没有自动覆盖当前项目。');
      }
      addCompletedTask(request, result);
      showEditorToast(`生成完成，已加入右侧结果列表；实际扣除 ${result.chargedPoints} 积分。`, 'success');
    } catch (error) {
      // A canceled run also ends as an error here. The task list tells the two apart: a task with
      // this id and the status 'canceled' gets a neutral toast.
      const isCanceled = store.get().aiTasks.some((task) => task.requestId === requestId && task.status === 'canceled');
      showEditorToast(errorMessage(error, '画布 AI 编辑失败。'), isCanceled ? 'neutral' : 'error');
    } finally {
      store.set({ runningAiEdit: null });
    }
  }

  // Asks for the cancellation and no more. `runningAiEdit` stays set until the call in
  // `runConfirmedAiEdit` settles, and a result may still come.
  async function cancelRunningAiEdit(): Promise<void> {
    const { runningAiEdit: running, props } = store.get();
    if (!running || running.canceling) return;
    // Updates whatever is in the store at that moment: if the run has ended meanwhile, null stays
    // null and no finished run comes back.
    const mark = (canceling: boolean): void =>
      store.set(({ runningAiEdit }) => ({ runningAiEdit: runningAiEdit && { ...runningAiEdit, canceling } }));
    mark(true);
    try {
      await props.onCancelAiEdit(running.requestId);
      showEditorToast('已提交取消请求，已成功生成的结果仍会按现有规则结算。');
    } catch (error) {
      // Takes the mark back, so that the user can try to cancel again.
      mark(false);
      showEditorToast(errorMessage(error, '暂时无法取消画布 AI。'), 'error');
    }
  }

  return { prepareAiEditQuote, discardAiEditQuote, runConfirmedAiEdit, cancelRunningAiEdit };
}
