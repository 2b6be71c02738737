/*
 * Brings a product picture to the aspect ratio wanted for a generation, by a free local extension
 * or by an outpaint task that is ordered after a quote. Adapted copies and tasks lie in the store
 * under a key made from source path, ratio and mode, so a change of settings leaves the other
 * copies in place. The paid way goes from model list to quote, confirmation and task.
 * prepareRatioAdaptation is the gate before sending: it returns the original or a fitting copy,
 * makes a free copy if needed, and throws when an outpaint is not ready. The model list follows
 * the settings once start has been called.
 */
import { modelKey } from '../../shared/imageModelChoices.ts';
import { matchesAspectRatio } from '../../shared/aspectRatio.ts';
import type { ImageGenerationCapability } from '../../shared/domesticImageModels.ts';
import type {
  AiRatioAdaptationModelOption,
  AiRatioAdaptationTask,
  ImportedImage,
} from '../../shared/records/images.ts';
import type { Notices } from '../app-shell/createNotices.ts';
import { errorMessage } from '../app-shell/errorMessage.ts';
import type { PageContext } from '../app-shell/PageContext.ts';
import { deriveImageWorkspace, findActiveImage, isOutpaintActive } from './deriveImageWorkspace.ts';
import { capabilityInputKind } from './generationModes.ts';
import type { RatioAdaptationMode } from './queueRecords.ts';
import { extendImageToAspectRatio, loadSourceImageElement } from './ratioExtension.ts';
import { readImageUrl } from './readImageUrl.ts';
import { ratioAdaptationKey } from './workspaceValues.ts';

const modeNotices: Record<RatioAdaptationMode, string> = {
  'ai-outpaint': 'AI 扩图会在执行前显示额外积分报价并要求确认。',
  'local-background': '已选择免费本地背景延展，生成前会保留主体并补齐目标画布。',
  none: '已关闭生成前比例适配，将把原始商品图直接发送给所选模型。',
};

export type RatioAdaptation = ReturnType<typeof createRatioAdaptation>;

/** Fits product pictures to the wanted ratio before a generation: free by the page, or paid by a model after a quote. */
export function createRatioAdaptation({ store, bridge }: PageContext, { showToast }: Notices) {
  /** Where the focus goes back to when the price dialog closes. */
  let opener: HTMLElement | null = null;
  // Both counters work alike: a request remembers the number it started with, and its answer
  // counts just as long as that number is still the latest.
  let modelReading = 0;
  let quoteReading = 0;

  // The merge happens inside the updater, on the record as it is at that moment, so copies that
  // finish close together don't overwrite each other.
  const keepAdapted = (key: string, image: ImportedImage): void =>
    store.set(({ ratioAdaptedImages }) => ({ ratioAdaptedImages: { ...ratioAdaptedImages, [key]: image } }));
  // The key comes from the task's own picture and ratio, not from the settings, which may have
  // changed while the bridge was answering.
  const keepTask = (task: AiRatioAdaptationTask): void => {
    const key = ratioAdaptationKey(task.sourceImagePath, task.targetAspectRatio, 'ai-outpaint');
    store.set(({ outpaintTasks }) => ({ outpaintTasks: { ...outpaintTasks, [key]: task } }));
  };
  const setModelsError = (error: string): void =>
    store.set(({ outpaintModels }) => ({ outpaintModels: { ...outpaintModels, error } }));

  /** Also one that is still being asked for: it would be for something else than what is set up now. */
  function dropQuote(): void {
    // Raising the number makes a running request stale. Such a request no longer touches the busy
    // flag, so the flag has to be cleared here.
    quoteReading += 1;
    store.set({ isOutpaintConfirmOpen: false, outpaintQuote: null, isOutpaintBusy: false });
  }

  function closeOutpaintConfirm(): void {
    dropQuote();
    const element = opener;
    opener = null;
    // The focus moves in a later task, so that the page can first react to the closed dialog. The
    // element is held in a local constant because opener is already cleared by then.
    setTimeout(() => element?.focus());
  }

  function setRatioAdaptationMode(mode: RatioAdaptationMode): void {
    store.set({ ratioAdaptationMode: mode });
    dropQuote();
    setModelsError('');
    showToast(modeNotices[mode]);
  }

  // A quote is made for one model, so another choice makes it void.
  function selectOutpaintModel(key: string): void {
    store.set({ outpaintModelKey: key });
    dropQuote();
    setModelsError('');
  }

  // The user's choice comes first, then a recommended model, then the first of the list. If the
  // chosen key is gone from a list of A and B, with B recommended, the result is B. An empty list
  // gives undefined.
  const pickModel = (
    models: readonly AiRatioAdaptationModelOption[],
    key: string,
  ): AiRatioAdaptationModelOption | undefined =>
    models.find((model) => modelKey(model) === key) ?? models.find(({ recommended }) => recommended) ?? models[0];

  async function loadOutpaintModels(): Promise<void> {
    // The number goes up before the early return below, so an answer for earlier settings is
    // dropped even when no new list is wanted.
    const reading = (modelReading += 1);
    const isCurrent = (): boolean => reading === modelReading;
    const { session, ratioAdaptationMode, imageAspectRatio: ratio } = store.get();
    dropQuote();
    const isWanted = session !== null && ratioAdaptationMode === 'ai-outpaint' && findActiveImage(store.get());
    // The old list was read for other settings, so it is emptied at once. When nothing is wanted,
    // this also ends the loading state of a request that has just become stale.
    store.set({ outpaintModels: { value: [], isLoading: Boolean(isWanted), error: '' } });
    if (!isWanted) return;
    try {
      const value = await bridge.listAiRatioAdaptationModels(ratio);
      if (!isCurrent()) return;
      const error = value.length > 0 ? '' : `当前没有支持 ${ratio} 的 AI 扩图模型。`;
      // The key is read again after the wait, since the user may have picked another model
      // meanwhile.
      const chosen = pickModel(value, store.get().outpaintModelKey);
      store.set({
        outpaintModels: { value, isLoading: false, error },
        outpaintModelKey: chosen ? modelKey(chosen) : '',
      });
    } catch (error) {
      const message = errorMessage(error, '无法读取 AI 扩图模型。');
      if (isCurrent()) store.set({ outpaintModels: { value: [], isLoading: false, error: message } });
    }
  }

  /** Whether a generation from this picture would need a paid outpaint that nobody has ordered yet. */
  function needsAiOutpaintConfirmation(image: ImportedImage | undefined): boolean {
    const { ratioAdaptationMode, imageAspectRatio: ratio, ratioAdaptedImages } = store.get();
    const { isTextMode } = deriveImageWorkspace(store.get());
    if (!image || isTextMode || ratioAdaptationMode !== 'ai-outpaint' || matchesAspectRatio(image.dimensions, ratio)) {
      return false;
    }
    const adapted = ratioAdaptedImages[ratioAdaptationKey(image.sourceImagePath, ratio, 'ai-outpaint')];
    // A copy that misses the ratio counts as none, in step with prepareRatioAdaptation, which
    // throws in both cases.
    return !adapted || !matchesAspectRatio(adapted.dimensions, ratio);
  }

  /** Asks for the price and opens the dialog. Nothing is ordered before the user confirms. */
  async function requestAiOutpaintQuote(
    image: ImportedImage | undefined = findActiveImage(store.get()),
  ): Promise<void> {
    const { imageAspectRatio: ratio, outpaintTasks } = store.get();
    if (!image) return showToast('请先添加商品图。', 'warn');
    if (matchesAspectRatio(image.dimensions, ratio)) return showToast(`原图已严格符合 ${ratio}，无需 AI 扩图。`);
    const key = ratioAdaptationKey(image.sourceImagePath, ratio, 'ai-outpaint');
    // An earlier task for the same picture and ratio is dealt with before a price is asked for: a
    // running one blocks the request, a recoverable one is retried, and a completed one gives its
    // picture again. Just what is left leads to a new quote.
    const task = outpaintTasks[key];
    if (isOutpaintActive(task)) return showToast('当前图片的 AI 扩图任务正在运行，请等待完成。');
    // What was cut off goes on by itself, and would be paid beside a new order.
    if (task?.status === 'failed' && task.recoverable && !task.isRefused) return retryTask(task);
    if (task?.status === 'completed' && task.derivative) {
      // The copy is stored even if it misses the ratio. The message then says so, and
      // prepareRatioAdaptation will not accept it.
      keepAdapted(key, task.derivative);
      const mismatch = '这次 AI 扩图未严格匹配目标比例，请撤销后改用免费本地延展。';
      return matchesAspectRatio(task.derivative.dimensions, ratio)
        ? showToast('已恢复此前完成的 AI 扩图派生图。', 'success')
        : showToast(task.warning ?? mismatch, 'error');
    }
    // This has to come before the next lines: it raises the number and clears the busy flag.
    // Called later, it would make this very request stale and wipe the flag set for it.
    dropQuote();
    const reading = quoteReading;
    const trigger = document.activeElement;
    store.set({ isOutpaintBusy: true });
    try {
      // The stored list is also empty while it is still loading; the models are then asked for
      // here instead of waiting.
      let models = store.get().ratioAdaptationMode === 'ai-outpaint' ? store.get().outpaintModels.value : [];
      if (models.length === 0) {
        models = await bridge.listAiRatioAdaptationModels(ratio);
        store.set({ outpaintModels: { value: models, isLoading: false, error: '' } });
      }
      const model = pickModel(models, store.get().outpaintModelKey);
      if (!model) throw new Error(`当前没有支持 ${ratio} 的 AI 扩图模型。`);
      const { providerId, modelId } = model;
      store.set({ outpaintModelKey: modelKey(model) });
      const quote = await bridge.quoteAiRatioAdaptation({
        sourceImagePath: image.sourceImagePath,
        targetAspectRatio: ratio,
        providerId,
        modelId,
      });
      if (reading !== quoteReading) return;
      // A trigger that can't be used meanwhile has lost the focus.
      const focused = document.activeElement === document.body ? trigger : document.activeElement;
      opener = focused instanceof HTMLElement ? focused : null;
      store.set({ outpaintQuote: quote, isOutpaintConfirmOpen: true });
      showToast(`AI 扩图报价为 ${quote.estimatedPoints} 积分；确认前不会创建任务或扣费。`);
    } catch (error) {
      if (reading !== quoteReading) return;
      const message = errorMessage(error, '无法获取 AI 扩图报价。');
      setModelsError(message);
      showToast(message, 'error');
    } finally {
      // This runs after the early returns too. The comparison keeps a stale request from clearing
      // the busy flag of a newer one.
      if (reading === quoteReading) store.set({ isOutpaintBusy: false });
    }
  }

  async function confirmAiOutpaint(): Promise<void> {
    const quote = store.get().outpaintQuote;
    // The busy flag also guards against a double order: there is no await between this check and
    // setting the flag, so a second call stops here.
    if (!quote || store.get().isOutpaintBusy) return;
    const { quoteId, confirmationToken, estimatedPoints: expectedPoints } = quote;
    store.set({ isOutpaintBusy: true });
    try {
      // What is stored is the task, not yet an adapted picture.
      keepTask(await bridge.confirmAiRatioAdaptation({ quoteId, confirmationToken, expectedPoints }));
      showToast('AI 扩图任务已创建，完成后会自动用于本次生成。', 'success');
    } catch (error) {
      showToast(errorMessage(error, 'AI 扩图任务创建失败。'), 'error');
    } finally {
      // The dialog closes after a failure as well, and the quote goes with it, so another attempt
      // starts with a new quote.
      closeOutpaintConfirm();
    }
  }

  function cancelOutpaintConfirm(): void {
    // While an order is under way the dialog stays, because closing it would drop the quote and
    // the busy flag in the middle of the order.
    if (!store.get().isOutpaintBusy) closeOutpaintConfirm();
  }

  async function retryAiOutpaintTask(): Promise<void> {
    const { task } = deriveImageWorkspace(store.get()).ratio;
    if (task) await retryTask(task);
  }

  // Failures end in a toast and are not thrown, so callers need no catch of their own.
  async function retryTask({ id }: AiRatioAdaptationTask): Promise<void> {
    try {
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
      // The answer need not be final: with a status other than canceled, the toast says just that
      // the request was handed in.
      showToast(updated.status === 'canceled' ? 'AI 扩图任务已取消。' : '已提交取消请求。', 'warn');
    } catch (error) {
      showToast(errorMessage(error, '无法取消 AI 扩图任务。'), 'error');
    }
  }

  /** The settings can clean extensions away; such a one is made anew. */
  async function isStillThere({ sourceImagePath }: ImportedImage): Promise<boolean> {
    // Any failed load counts as gone, so a file that can't be read as a picture is replaced too.
    return loadSourceImageElement(bridge.toFileUrl(sourceImagePath)).then(
      () => true,
      () => false,
    );
  }

  async function extendBackground(image: ImportedImage, ratio: string): Promise<ImportedImage> {
    const { sourceImagePath, dimensions } = image;
    store.set({ extendedImagePath: sourceImagePath });
    showToast(`正在将商品图免费延展为 ${ratio}，原图会完整保留…`);
    try {
      const source = await readImageUrl(bridge, image);
      // The URL has to last until the extension has read it, so it is released after the work,
      // also when that fails. If readImageUrl itself fails, there is nothing to release, but the
      // outer finally still clears the mark.
      try {
        const dataUrl = await extendImageToAspectRatio({
          sourceUrl: source.url,
          sourceDimensions: dimensions,
          targetAspectRatio: ratio,
        });
        const adapted = await bridge.persistLocalRatioAdaptation({
          sourceImagePath,
          targetAspectRatio: ratio,
          dataUrl,
        });
        keepAdapted(ratioAdaptationKey(sourceImagePath, ratio, 'local-background'), adapted);
        showToast(`商品图已按 ${ratio} 完成免费本地延展。`, 'success');
        return adapted;
      } finally {
        source.release();
      }
    } finally {
      // The mark is cleared just by its owner. If A is being extended and B starts, the field
      // holds B; when A ends it stays B, and when B ends it becomes null.
      store.set(({ extendedImagePath }) => ({
        extendedImagePath: extendedImagePath === sourceImagePath ? null : extendedImagePath,
      }));
    }
  }

  /** The picture to send: the original, or its copy in the wanted ratio. */
  async function prepareRatioAdaptation<Image extends ImportedImage | null | undefined>(
    image: Image,
    ratio: string = store.get().imageAspectRatio,
    mode: RatioAdaptationMode = store.get().ratioAdaptationMode,
    capability: ImageGenerationCapability | undefined = deriveImageWorkspace(store.get()).capability,
  ): Promise<Image | ImportedImage> {
    // Ratio, mode and capability can be passed in, so a picture can be prepared for other settings
    // than those now on the page.
    const isTextMode = capability !== undefined && capabilityInputKind(capability) === 'text';
    if (!image || isTextMode || mode === 'none' || matchesAspectRatio(image.dimensions, ratio)) return image;
    const adapted = store.get().ratioAdaptedImages[ratioAdaptationKey(image.sourceImagePath, ratio, mode)];
    const fits = adapted !== undefined && matchesAspectRatio(adapted.dimensions, ratio);
    // No outpaint is ordered here, as that costs points. Either a fitting copy exists or the
    // caller has to handle the error.
    if (mode === 'ai-outpaint') {
      if (fits) return adapted;
      throw new Error(
        adapted
          ? 'AI 扩图结果未严格匹配目标比例，请撤销后改用免费本地背景延展。'
          : '请先完成并确认当前图片的 AI 扩图，完成后再开始正式生成。',
      );
    }
    // A fitting copy is used again if its file still loads. Making a new one is free, and its
    // errors go on to the caller.
    return fits && (await isStillThere(adapted)) ? adapted : extendBackground(image, ratio);
  }

  async function applyRatioAdaptation(): Promise<void> {
    const image = findActiveImage(store.get());
    if (!image) return showToast('请先添加商品图。', 'warn');
    if (store.get().ratioAdaptationMode === 'ai-outpaint') return requestAiOutpaintQuote(image);
    try {
      // The returned picture isn't needed, because extendBackground has already put it in the
      // store.
      await prepareRatioAdaptation(image);
    } catch (error) {
      showToast(errorMessage(error, '比例适配失败，请稍后重试。'), 'error');
    }
  }

  async function revertRatioAdaptation(): Promise<void> {
    // One snapshot serves the whole method. Settings may change during the wait below, and the key
    // must still name the copy that is being discarded.
    const state = store.get();
    const image = findActiveImage(state);
    const { adaptation, task } = deriveImageWorkspace(state).ratio;
    if (!image || !adaptation) return;
    const mode = state.ratioAdaptationMode;
    const isOutpaint = mode === 'ai-outpaint' && task !== undefined;
    const discard = isOutpaint
      ? bridge.discardAiRatioAdaptation(task.id)
      : bridge.discardLocalRatioAdaptation(adaptation.sourceImagePath);
    // A failed discard doesn't stop the way back to the original: the entry leaves the store
    // anyway, and just the toast differs.
    const isDiscarded = await discard.catch(() => false);
    const key = ratioAdaptationKey(image.sourceImagePath, state.imageAspectRatio, mode);
    // In outpaint mode the task has to go too. A completed task left behind would bring the copy
    // back at the next request for a quote.
    store.set(({ ratioAdaptedImages, outpaintTasks }) => ({
      ratioAdaptedImages: withoutKey(ratioAdaptedImages, key),
      ...(mode === 'ai-outpaint' && { outpaintTasks: withoutKey(outpaintTasks, key) }),
    }));
    showToast(isDiscarded ? '已撤销当前比例适配，原始上传图保持不变。' : '已切回原始上传图。');
  }

  function start(): () => void {
    // The watched values are the path and the user's id, not the objects around them.
    // loadOutpaintModels handles a failed reading itself, so its promise can be left alone.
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
    setRatioAdaptationMode,
    selectOutpaintModel,
    needsAiOutpaintConfirmation,
    requestAiOutpaintQuote,
    confirmAiOutpaint,
    cancelOutpaintConfirm,
    retryAiOutpaintTask,
    cancelAiOutpaintTask,
    prepareRatioAdaptation,
    applyRatioAdaptation,
    revertRatioAdaptation,
    start,
  };
}

function withoutKey<Value>(record: Record<string, Value>, key: string): Record<string, Value> {
  // Makes a copy, so the record that the store still holds is not changed.
  const { [key]: _removed, ...rest } = record;
  return rest;
}
