/*
 * Runs the paid extension of a picture from the list of models through the quote to the order, and
 * keeps the resulting tasks in the store by picture and ratio. requestAiOutpaintQuote puts a quote
 * in the store and opens the dialog; confirmAiOutpaint is the step that turns this quote into a
 * task. Two counters number the readings of models and of quotes, so that an answer is dropped
 * when something newer has begun. start ties the model list to the picture, ratio, mode and user,
 * and a change of these also discards an open quote.
 */
import { matchesAspectRatio } from '../../../shared/aspectRatio.ts';
import { modelKey } from '../../../shared/imageModelChoices.ts';
import type {
  AiRatioAdaptationModelOption,
  AiRatioAdaptationTask,
  ImportedImage,
} from '../../../shared/records/images.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import type { PageCore } from '../../page/createPageCore.ts';
import { deriveImageWorkspace, findActiveImage, isOutpaintActive } from '../deriveImageWorkspace.ts';
import { ratioAdaptationKey } from '../../works/workspaceValues.ts';

/** Lets a model extend pictures to the wanted ratio, which costs extra: nothing is ordered before its price is confirmed. */
export function createOutpaintOrders({ store, bridge, notices: { showToast } }: PageCore) {
  // Each reading remembers its number and compares it after waiting; a different number means that
  // its answer is out of date.
  let modelReading = 0;
  let quoteReading = 0;

  const keepTask = (task: AiRatioAdaptationTask): void => {
    // The key comes from the task, not from what is set up now. If the user moves to another
    // picture before the answer arrives, the task is still filed under the one it was ordered for.
    const key = ratioAdaptationKey(task.sourceImagePath, task.targetAspectRatio, 'ai-outpaint');
    store.set(({ outpaintTasks }) => ({ outpaintTasks: { ...outpaintTasks, [key]: task } }));
  };
  // Replaces the error alone, so the listed models stay available.
  const setModelsError = (error: string): void =>
    store.set(({ outpaintModels }) => ({ outpaintModels: { ...outpaintModels, error } }));

  /** Also one that is still being asked for: it would be for something else than what is set up now. */
  function dropQuote(): void {
    // Raising the number makes a pending quote stop at its next comparison. Its finally block then
    // skips the busy flag as well, which is why the flag is cleared here.
    quoteReading += 1;
    store.set({ isOutpaintConfirmOpen: false, outpaintQuote: null, isOutpaintBusy: false });
  }

  /** For when something else is set up, or asked for anew: neither the price nor the failure is about that. */
  function forgetQuote(): void {
    dropQuote();
    setModelsError('');
  }

  function selectOutpaintModel(key: string): void {
    // The quote was for the model chosen before, so it has to go together with the change.
    store.set({ outpaintModelKey: key });
    forgetQuote();
  }

  // Prefers the model with the given key, then a recommended one, then the first; an empty list
  // gives undefined. A choice that the new ratio does not support is thus replaced without an
  // error.
  const pickModel = (
    models: readonly AiRatioAdaptationModelOption[],
    key: string,
  ): AiRatioAdaptationModelOption | undefined =>
    models.find((model) => modelKey(model) === key) ?? models.find(({ recommended }) => recommended) ?? models[0];

  async function loadOutpaintModels(): Promise<void> {
    // Counted up even when nothing will be loaded, so that switching the mode off also outdates a
    // list still on its way.
    const reading = (modelReading += 1);
    const isCurrent = (): boolean => reading === modelReading;
    const { session, ratioAdaptationMode, imageAspectRatio: ratio } = store.get();
    dropQuote();
    const isWanted = session !== null && ratioAdaptationMode === 'ai-outpaint' && findActiveImage(store.get());
    // The old list is emptied before the new one is asked for, since its models were offered for
    // the previous ratio.
    store.set({ outpaintModels: { value: [], isLoading: Boolean(isWanted), error: '' } });
    if (!isWanted) return;
    try {
      const value = await bridge.listAiRatioAdaptationModels(ratio);
      if (!isCurrent()) return;
      const error = value.length > 0 ? '' : `当前没有支持 ${ratio} 的 AI 扩图模型。`;
      // The key is read after the wait, so a model chosen in the meantime is respected.
      const chosen = pickModel(value, store.get().outpaintModelKey);
      store.set({
        outpaintModels: { value, isLoading: false, error },
        outpaintModelKey: chosen ? modelKey(chosen) : '',
      });
    } catch (error) {
      const message = errorMessage(error, '无法读取 AI 扩图模型。');
      // A failure of an outdated reading stays silent, as it would overwrite the newer list.
      if (isCurrent()) store.set({ outpaintModels: { value: [], isLoading: false, error: message } });
    }
  }

  /** Whether a generation from this picture would need a paid outpaint that nobody has ordered yet. */
  function needsAiOutpaintConfirmation(image: ImportedImage | undefined): boolean {
    const { ratioAdaptationMode, imageAspectRatio: ratio, ratioAdaptedImages } = store.get();
    const { isTextMode } = deriveImageWorkspace(store.get());
    // No paid step is needed without a picture, in text mode, in another mode, or when the
    // original fits already: a 1000 × 1000 picture for 1:1 ends here.
    if (!image || isTextMode || ratioAdaptationMode !== 'ai-outpaint' || matchesAspectRatio(image.dimensions, ratio)) {
      return false;
    }
    const adapted = ratioAdaptedImages[ratioAdaptationKey(image.sourceImagePath, ratio, 'ai-outpaint')];
    // A stored result is measured too, because an extension can miss the ratio and would then not
    // serve.
    return !adapted || !matchesAspectRatio(adapted.dimensions, ratio);
  }

  /** Asks for the price and opens the dialog. Nothing is ordered before the user confirms. */
  async function requestAiOutpaintQuote(
    image: ImportedImage | undefined = findActiveImage(store.get()),
  ): Promise<void> {
    const { imageAspectRatio: ratio, outpaintTasks } = store.get();
    if (!image) return showToast('请先添加商品图。', 'warn');
    if (matchesAspectRatio(image.dimensions, ratio)) return showToast(`原图已严格符合 ${ratio}，无需 AI 扩图。`);
    // Tasks and adapted pictures share this key, so a result can be found again after the user has
    // been elsewhere.
    const key = ratioAdaptationKey(image.sourceImagePath, ratio, 'ai-outpaint');
    const task = outpaintTasks[key];
    if (isOutpaintActive(task)) return showToast('当前图片的 AI 扩图任务正在运行，请等待完成。');
    // What was cut off goes on by itself, and would be paid beside a new order. What was stopped is wished no more.
    if (task?.status === 'failed' && task.recoverable && !task.isRefused && !task.isStopOpen) return retryTask(task);
    // A finished task is put back into use without a new order. Its picture is stored before the
    // ratio is tested, so a mismatch is reported but the picture remains until it is undone.
    if (task?.status === 'completed' && task.derivative) {
      const { derivative } = task;
      store.set(({ ratioAdaptedImages }) => ({ ratioAdaptedImages: { ...ratioAdaptedImages, [key]: derivative } }));
      const mismatch = '这次 AI 扩图未严格匹配目标比例，请撤销后改用免费本地延展。';
      return matchesAspectRatio(derivative.dimensions, ratio)
        ? showToast('已恢复此前完成的 AI 扩图派生图。', 'success')
        : showToast(task.warning ?? mismatch, 'error');
    }
    forgetQuote();
    // Has to be read after forgetQuote, which raises the number. If it goes from 4 to 5 there, a
    // value taken earlier would be 4 and the request would reject its own answer.
    const reading = quoteReading;
    store.set({ isOutpaintBusy: true });
    try {
      // The list in the store is used when the paid mode is chosen and it has entries; otherwise
      // the models are fetched for this ratio.
      let models = store.get().ratioAdaptationMode === 'ai-outpaint' ? store.get().outpaintModels.value : [];
      if (models.length === 0) {
        models = await bridge.listAiRatioAdaptationModels(ratio);
        if (reading !== quoteReading) return; // they would stand for another ratio
        store.set({ outpaintModels: { value: models, isLoading: false, error: '' } });
      }
      const model = pickModel(models, store.get().outpaintModelKey);
      // Thrown so that the catch below shows it in both places, like a failed call.
      if (!model) throw new Error(`当前没有支持 ${ratio} 的 AI 扩图模型。`);
      const { providerId, modelId } = model;
      store.set({ outpaintModelKey: modelKey(model) });
      const quote = await bridge.quoteAiRatioAdaptation({
        sourceImagePath: image.sourceImagePath,
        targetAspectRatio: ratio,
        providerId,
        modelId,
      });
      // The user may have changed the picture, ratio or model during the wait, and the price would
      // then belong to something else.
      if (reading !== quoteReading) return;
      store.set({ outpaintQuote: quote, isOutpaintConfirmOpen: true });
      showToast(`AI 扩图报价为 ${quote.estimatedPoints} 积分；确认前不会创建任务或扣费。`);
    } catch (error) {
      if (reading !== quoteReading) return;
      const message = errorMessage(error, '无法获取 AI 扩图报价。');
      setModelsError(message);
      showToast(message, 'error');
    } finally {
      // A newer request may have set the flag for itself, so an outdated one must leave it alone.
      if (reading === quoteReading) store.set({ isOutpaintBusy: false });
    }
  }

  async function confirmAiOutpaint(): Promise<void> {
    const quote = store.get().outpaintQuote;
    // The busy flag stops a second click from sending the same confirmation twice.
    if (!quote || store.get().isOutpaintBusy) return;
    // The points the user saw go along with the order, so it is tied to that price.
    const { quoteId, confirmationToken, estimatedPoints: expectedPoints } = quote;
    store.set({ isOutpaintBusy: true });
    try {
      keepTask(await bridge.confirmAiRatioAdaptation({ quoteId, confirmationToken, expectedPoints }));
      showToast('AI 扩图任务已创建，完成后会自动用于本次生成。', 'success');
    } catch (error) {
      showToast(errorMessage(error, 'AI 扩图任务创建失败。'), 'error');
    } finally {
      // The quote is dropped after a failure too, so another attempt starts with a new price. This
      // also closes the dialog and ends the busy state.
      dropQuote();
    }
  }

  function cancelOutpaintConfirm(): void {
    // Once the confirmation is being sent, closing would hide an order that can no longer be
    // withdrawn here.
    if (!store.get().isOutpaintBusy) dropQuote();
  }

  async function retryAiOutpaintTask(): Promise<void> {
    // The task is the one for what is set up now; without one, nothing happens.
    const { task } = deriveImageWorkspace(store.get()).ratio;
    if (task) await retryTask(task);
  }

  async function retryTask({ id }: AiRatioAdaptationTask): Promise<void> {
    try {
      // Goes by the id of the existing task and asks for no new quote. The answer replaces the
      // stored task.
      keepTask(await bridge.retryAiRatioAdaptation(id));
      showToast('正在重试 AI 扩图任务。');
    } catch (error) {
      showToast(errorMessage(error, 'AI 扩图任务重试失败。'), 'error');
    }
  }

  async function cancelAiOutpaintTask(): Promise<void> {
    const { task } = deriveImageWorkspace(store.get()).ratio;
    if (!task) return;
    try {
      const updated = await bridge.cancelAiRatioAdaptation(task.id);
      keepTask(updated);
      // The answer may still show another status when the cancelling is not finished, and the
      // message then speaks of a submitted request.
      showToast(updated.status === 'canceled' ? 'AI 扩图任务已取消。' : '已提交取消请求。', 'warn');
    } catch (error) {
      showToast(errorMessage(error, '无法取消 AI 扩图任务。'), 'error');
    }
  }

  function start(): () => void {
    // These four values decide which models can be offered. The function returned by watch is
    // handed on, so the caller can end the watching.
    return store.watch(
      (state) => [
        findActiveImage(state)?.sourceImagePath,
        state.imageAspectRatio,
        state.ratioAdaptationMode,
        state.session?.userId,
      ],
      () => void loadOutpaintModels(),
    );
  }

  return {
    forgetQuote,
    selectOutpaintModel,
    needsAiOutpaintConfirmation,
    requestAiOutpaintQuote,
    confirmAiOutpaint,
    cancelOutpaintConfirm,
    retryAiOutpaintTask,
    cancelAiOutpaintTask,
    start,
  };
}
