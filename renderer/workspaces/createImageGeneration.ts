import type { ImageGenerationCapability } from '../../shared/domesticImageModels.ts';
import type { GenerationProgress, ImageGenerationJob, ProductShotRequest } from '../../shared/records/generation.ts';
import type { ImportedImage } from '../../shared/records/images.ts';
import type { ManagedImageQuote } from '../../shared/records/models.ts';
import type { FailureEntry, GenerationConfirmMode, Loadable } from '../app-shell/AppState.ts';
import type { Notices } from '../app-shell/createNotices.ts';
import type { StatusRefresh } from '../app-shell/createStatusRefresh.ts';
import { errorMessage } from '../app-shell/errorMessage.ts';
import type { PageContext } from '../app-shell/PageContext.ts';
import { uiTexts } from '../app-shell/uiTexts.ts';
import type { ImageInputs } from './createImageInputs.ts';
import type { RatioAdaptation } from './createRatioAdaptation.ts';
import type { ResultExports } from './createResultExports.ts';
import {
  buildImageGenerationRequest,
  deriveImageWorkspace,
  findActiveImage,
  isPromptRequired,
} from './deriveImageWorkspace.ts';
import {
  capabilityAfterProductImageAdded,
  capabilityInputKind,
  generationCapabilityOrder,
  resolveCapabilityForOutputCount,
} from './generationModes.ts';
import { hasActiveItems, removeItem, restoreItemStatus, returnItemToDraft } from './generationQueue.ts';
import { ensureNotBlocked, type ImageGenerationBlockReason } from './imageGenerationBlockReason.ts';
import {
  appendImageQueueItems,
  attachImageQueueJobId,
  clearFinishedImageQueueItems,
  createImageQueueItem,
  findNextQueuedImageItem,
  finishImageQueueItem,
  promoteReadyImageDrafts,
  replaceImageQueueItemSnapshot,
  retryImageQueueItem,
  startImageQueueItem,
  updateImageQueueItemPrompt,
  validateImageQueueItem,
} from './imageQueue.ts';
import { failedPresetIds, jobErrorKey } from './jobRecords.ts';
import type { GenerationQueueStatus, ImageQueueItem, ImageQueueSnapshot } from './queueRecords.ts';

export const imagePromptFieldId = 'image-prompt';

const outcomeTexts: Record<string, string> = {
  completed: uiTexts.generationComplete,
  canceled: uiTexts.canceled,
  failed: uiTexts.generationFailed,
};

export const imageJobOutcomeText = ({ status }: Pick<ImageGenerationJob, 'status'>): string =>
  outcomeTexts[status] ?? uiTexts.generationPartial;

export type ImageGeneration = ReturnType<typeof createImageGeneration>;

/** Turns the image workspace into queue entries and runs them one by one. */
export function createImageGeneration(
  { store, bridge, epochs }: PageContext,
  { showToast, showTaskNotification, tickContinuousGenerationReminder, notifyImageJobOutcome }: Notices,
  { refreshStatus, refreshInBackground }: StatusRefresh,
  { loadImageQueueSnapshot, loadJobParameters }: ImageInputs,
  { needsAiOutpaintConfirmation, requestAiOutpaintQuote, prepareRatioAdaptation }: RatioAdaptation,
  { autoExportImageJob }: ResultExports,
) {
  /** From the start of a generation until its call returns: all reports in between belong to it. */
  let isRunning = false;
  /** The entry that is being generated; none during a retry. */
  let runningItemId: string | null = null;
  /** What the edited entry was before its editing began. */
  let statusBeforeEdit: GenerationQueueStatus = 'draft';
  let quoteReading = 0;

  /** May start the next entry at once, which says so: what else is to be said comes before. */
  const changeQueue = (change: (queue: ImageQueueItem[]) => ImageQueueItem[]): void =>
    store.set(({ imageQueue }) => ({ imageQueue: change(imageQueue) }));

  function showBlockedReason({ code, message }: ImageGenerationBlockReason): void {
    showToast(message, 'warn');
    if (code !== 'prompt_missing') return;
    store.set({ configPanel: null });
    requestAnimationFrame(() => document.getElementById(imagePromptFieldId)?.focus());
  }

  function buildImageQueueSnapshot(
    image: ImportedImage | undefined = findActiveImage(store.get()),
    capabilityOverride?: ImageGenerationCapability,
  ): ImageQueueSnapshot {
    const state = store.get();
    const facts = deriveImageWorkspace(state);
    const capability = facts.isCapabilityDriven ? (capabilityOverride ?? state.imageCapability) : undefined;
    const kind = capability && capabilityInputKind(capability);
    return {
      sourceImage: kind === 'text' ? null : (image ?? null),
      referenceImages: kind === 'multi_ref' ? state.referenceImages : [],
      request: buildImageGenerationRequest(state, image, capability),
      ratioAdaptationMode: kind === 'text' ? 'none' : state.ratioAdaptationMode,
      promptRequired: isPromptRequired(state, capability),
      modelDisplayName: facts.displayName,
      qualityDisplayName: facts.qualityName,
      estimatedCostCents: facts.singleCost,
    };
  }

  /** Adds what is set up as a new entry, or saves it into the entry being edited. Answers whether that was possible. */
  function enqueueImageConfiguration(status: 'draft' | 'queued', openDialog = status === 'draft'): boolean {
    const { editedImageItemId, imageQueue } = store.get();
    const isRequeued = editedImageItemId !== null && statusBeforeEdit === 'queued';
    const image = findActiveImage(store.get());
    if (status === 'queued' || isRequeued) {
      if (!ensureNotBlocked(deriveImageWorkspace(store.get()).blockReason, showBlockedReason)) return false;
      if (needsAiOutpaintConfirmation(image)) {
        void requestAiOutpaintQuote(image);
        return false;
      }
    }
    const snapshot = buildImageQueueSnapshot(image);
    if (editedImageItemId) {
      const newStatus = isRequeued ? 'queued' : status;
      const isEditable = imageQueue.some(
        ({ id, status: current }) => id === editedImageItemId && current !== 'running',
      );
      if (!isEditable) showToast('该队列项已开始运行或已被移除，本次修改没有保存。', 'warn');
      else if (newStatus === 'queued') showToast('队列项目的独立参数已更新，并已恢复排队。', 'success');
      else showToast('队列项目的独立参数已保存。', 'success');
      store.set({ editedImageItemId: null });
      changeQueue((queue) => replaceImageQueueItemSnapshot(queue, editedImageItemId, snapshot, newStatus));
    } else {
      const isBusy = store.get().isGeneratingImages || hasActiveItems(imageQueue);
      if (status === 'draft') showToast('当前配置已暂存；可以继续准备下一项，最后再统一开始。', 'success');
      else if (isBusy) showToast('当前配置已加入队列，会在前面的任务完成后自动生成。', 'success');
      else showToast('当前配置已加入队列，正在开始生成。', 'success');
      changeQueue((queue) => appendImageQueueItems(queue, [createImageQueueItem(snapshot, { status })]));
    }
    if (openDialog) store.set({ isImageQueueOpen: true });
    return true;
  }

  function prepareMultiProductBatch(): void {
    const state = store.get();
    const { batchBlockReason, isTextMode } = deriveImageWorkspace(state);
    if (!ensureNotBlocked(batchBlockReason, showBlockedReason) || state.importedImages.length === 0) return;
    if (state.ratioAdaptationMode === 'ai-outpaint' && !isTextMode) {
      const next = state.importedImages.find(needsAiOutpaintConfirmation);
      if (next) {
        store.set({ activeImagePath: next.sourceImagePath });
        showToast('全部排队前需逐张确认 AI 扩图报价；正在准备下一张待适配商品图。', 'warn');
        void requestAiOutpaintQuote(next);
        return;
      }
    }
    addDrafts(state.importedImages.map((image) => buildImageQueueSnapshot(image)));
    store.set({ isImageQueueOpen: true });
    showToast(`已准备 ${state.importedImages.length} 个独立项目；可以逐项编辑提示词和参数，再统一开始。`, 'success');
  }

  const addDrafts = (snapshots: ImageQueueSnapshot[]): void =>
    changeQueue((queue) =>
      appendImageQueueItems(
        queue,
        snapshots.map((snapshot) => createImageQueueItem(snapshot)),
      ),
    );

  /** Asks first when the user's settings want it. */
  function requestConfirmed(mode: GenerationConfirmMode, run: () => void): void {
    if (store.get().preferences.generation.confirmBeforeGeneration) store.set({ imageConfirmMode: mode });
    else run();
  }

  function requestImageGeneration(): void {
    const { blockReason } = deriveImageWorkspace(store.get());
    if (!ensureNotBlocked(blockReason, showBlockedReason)) return;
    requestConfirmed('single_product', () => enqueueImageConfiguration('queued'));
  }

  function requestMultiProductBatch(): void {
    const { batchBlockReason } = deriveImageWorkspace(store.get());
    if (!ensureNotBlocked(batchBlockReason, showBlockedReason)) return;
    requestConfirmed('multi_product_batch', prepareMultiProductBatch);
  }

  function confirmImageGeneration(): void {
    const { imageConfirmMode } = store.get();
    store.set({ imageConfirmMode: null });
    if (imageConfirmMode === 'single_product') enqueueImageConfiguration('queued');
    if (imageConfirmMode === 'multi_product_batch') prepareMultiProductBatch();
  }

  async function addImageQueueDrafts(): Promise<void> {
    showToast('请选择要加入队列的商品图…');
    try {
      const images = await bridge.selectImages();
      if (images.length === 0) return showToast('已取消添加图片任务。');
      const { imageCapability, imageOutputCount, ratioAdaptationMode } = store.get();
      const capability =
        capabilityAfterProductImageAdded(imageCapability, imageOutputCount, generationCapabilityOrder) ??
        imageCapability;
      const isOutpaintMode = ratioAdaptationMode === 'ai-outpaint';
      addDrafts(
        images.map((image) => {
          const snapshot = buildImageQueueSnapshot(image, capability);
          return isOutpaintMode ? { ...snapshot, ratioAdaptationMode: 'none' as const } : snapshot;
        }),
      );
      if (isOutpaintMode) {
        const hint = '新图片暂不自动使用 AI 扩图；如需要，请逐项打开工作台确认报价。';
        showToast(`已添加 ${images.length} 个图片草稿。${hint}`, 'warn');
      } else {
        showToast(`已直接添加 ${images.length} 个图片草稿；每项提示词和参数彼此独立。`, 'success');
      }
    } catch (error) {
      showToast(errorMessage(error, '添加图片任务失败。'), 'warn');
    }
  }

  function addTextToImageDraft(): void {
    const { imageOutputCount } = store.get();
    const capability = deriveImageWorkspace(store.get()).isCapabilityDriven
      ? resolveCapabilityForOutputCount('text_to_image_single', imageOutputCount, generationCapabilityOrder)
      : null;
    if (!capability) return showToast('当前模型不支持文生图，请先在主界面切换模型。', 'warn');
    const snapshot = buildImageQueueSnapshot(undefined, capability);
    const { referenceImagePaths: _none, ...request } = snapshot.request;
    addDrafts([
      {
        ...snapshot,
        sourceImage: null,
        referenceImages: [],
        ratioAdaptationMode: 'none',
        promptRequired: true,
        request: { ...request, sourceImagePath: '', productBrief: '' },
      },
    ]);
    showToast('已新建文生图草稿；请直接在本项填写提示词。', 'success');
  }

  /** The entry being edited waits: it would run with what it was before. */
  function startImageDrafts(): void {
    const { imageQueue, editedImageItemId } = store.get();
    const drafts = imageQueue.filter(({ id, status }) => status === 'draft' && id !== editedImageItemId);
    const problems = drafts.flatMap((item) => validateImageQueueItem(item) ?? []);
    const started = drafts.length - problems.length;
    if (started === 0) {
      return showToast(problems[0] ? `请先完善草稿：${problems[0]}` : '没有可以开始的队列草稿。', 'warn');
    }
    const left = problems.length;
    showToast(
      left > 0 ? `已开始 ${started} 项；另有 ${left} 个草稿等待补全。` : `已开始 ${started} 个待生成项目。`,
      'success',
    );
    changeQueue((queue) => {
      const promoted = promoteReadyImageDrafts(queue);
      return promoted.map((item, index) => (item.id === editedImageItemId ? queue[index]! : item));
    });
  }

  /** Gives the entry being edited its former status back; answers whether there was one. */
  function leaveEditedItem(): boolean {
    const { editedImageItemId } = store.get();
    if (!editedImageItemId) return false;
    changeQueue((queue) => restoreItemStatus(queue, editedImageItemId, statusBeforeEdit));
    store.set({ editedImageItemId: null });
    return true;
  }

  function editImageQueueItem(id: string): void {
    const item = store.get().imageQueue.find((candidate) => candidate.id === id);
    if (!item || item.status === 'running' || id === runningItemId) return;
    if (id !== store.get().editedImageItemId) {
      leaveEditedItem();
      statusBeforeEdit = item.status;
    }
    changeQueue((queue) => returnItemToDraft(queue, id));
    loadImageQueueSnapshot(item.snapshot);
    store.set({ editedImageItemId: id, isImageQueueOpen: false });
    showToast('已把该队列项的全部参数载入编辑区；修改后请保存队列项。', 'success');
  }

  function cancelImageQueueEdit(): void {
    if (leaveEditedItem()) showToast('已退出队列参数编辑；原队列快照保持不变。');
  }

  function removeImageQueueItem(id: string): void {
    changeQueue((queue) => removeItem(queue, id));
    if (store.get().editedImageItemId === id) store.set({ editedImageItemId: null });
  }

  function retryQueueItem(id: string): void {
    showToast('该项目已重新加入队列。', 'success');
    changeQueue((queue) => retryImageQueueItem(queue, id));
  }

  const changeQueueItemPrompt = (id: string, prompt: string): void =>
    changeQueue((queue) => updateImageQueueItemPrompt(queue, id, prompt));
  const clearFinishedItems = (): void => changeQueue(clearFinishedImageQueueItems);

  /** Shows a finished job on the page: its pictures in front, its failures as cards. */
  function mergeJob(job: ImageGenerationJob): void {
    const failures: FailureEntry[] = job.errors.map((error, index) => ({ key: jobErrorKey(job, index), job, error }));
    const keys = new Set(failures.map(({ key }) => key));
    store.set(({ imageResults, imageFailures }) => ({
      activeImageJob: job,
      imageResults: [...job.results, ...imageResults],
      imageFailures: [...failures, ...imageFailures.filter(({ key }) => !keys.has(key))],
    }));
  }

  async function runImageQueueItem({ id, snapshot }: ImageQueueItem): Promise<void> {
    const { request, sourceImage, ratioAdaptationMode } = snapshot;
    const epoch = epochs.session;
    try {
      const image = await prepareRatioAdaptation(
        sourceImage,
        request.aspectRatio,
        ratioAdaptationMode,
        request.generationCapability,
      );
      const isTextMode = request.generationCapability?.startsWith('text_to_image') ?? false;
      tickContinuousGenerationReminder();
      const job = (await bridge.generateProductShots({
        ...request,
        sourceImagePath: isTextMode ? '' : (image?.sourceImagePath ?? request.sourceImagePath),
      })) as ImageGenerationJob;
      if (epoch !== epochs.session) return; // the page belongs to somebody else now
      mergeJob(job);
      await autoExportImageJob(job);
      notifyImageJobOutcome(job);
      await refreshStatus().catch(() => undefined);
      const isPlainStatus = job.status === 'canceled' || job.status === 'failed' || job.status === 'partial';
      const status = isPlainStatus ? job.status : 'completed';
      const reasons = job.errors.map(({ message }) => message).filter(Boolean);
      const failure = reasons.join('；') || uiTexts.generationFailed;
      changeQueue((queue) =>
        finishImageQueueItem(queue, id, {
          status,
          jobId: job.id,
          resultCount: job.results.length,
          errorMessage: status === 'failed' ? failure : undefined,
        }),
      );
      if (status === 'completed') showToast(`队列项目已完成，生成 ${job.results.length} 张图片。`, 'success');
      else showToast(imageJobOutcomeText(job), 'warn');
    } catch (error) {
      if (epoch !== epochs.session) return;
      const message = errorMessage(error, uiTexts.generationFailed);
      changeQueue((queue) => finishImageQueueItem(queue, id, { status: 'failed', errorMessage: message }));
      showToast(`队列项目失败：${message}；下一项会继续执行。`, 'warn');
      const noticeId = `image:queue:${id}:failed:${Date.now()}`;
      showTaskNotification('failureOrPartial', noticeId, '排队图片生成失败', message);
      refreshInBackground();
    }
  }

  /** One generation at a time; the end of each is the start of the next. */
  async function runAlone(itemId: string | null, generate: () => Promise<void>): Promise<void> {
    const userId = store.get().session?.userId;
    isRunning = true;
    runningItemId = itemId;
    store.set({ isGeneratingImages: true, currentImageJobId: null, templateProgress: {} });
    try {
      await generate();
    } finally {
      isRunning = false;
      runningItemId = null;
      if (store.get().session?.userId === userId) store.set({ isGeneratingImages: false, currentImageJobId: null });
      runQueue();
    }
  }

  function runQueue(): void {
    const { session, isGeneratingImages, imageQueue } = store.get();
    const item = findNextQueuedImageItem(imageQueue);
    if (!session || isGeneratingImages || isRunning || !item) return;
    const problem = validateImageQueueItem(item);
    if (problem) {
      showToast(`队列项目未提交：${problem}`, 'warn');
      changeQueue((queue) => finishImageQueueItem(queue, item.id, { status: 'failed', errorMessage: problem }));
      return;
    }
    void runAlone(item.id, () => {
      changeQueue((queue) => startImageQueueItem(queue, item.id));
      showToast(`正在生成队列第 ${imageQueue.indexOf(item) + 1} 项…`);
      return runImageQueueItem(item);
    });
  }

  async function retryFailedTemplates(job: ImageGenerationJob | null): Promise<void> {
    const presetIds = failedPresetIds(job);
    if (!job || presetIds.length === 0) return showToast(uiTexts.noFailedPresets);
    if (isRunning) return showToast(uiTexts.canceling); // it was cancelled and has not stopped yet
    loadJobParameters(job);
    await runAlone(null, () => runRetry({ ...job.request, presetIds }));
  }

  async function runRetry({ idempotencyKey: _key, ...request }: ProductShotRequest): Promise<void> {
    const epoch = epochs.session;
    showToast(uiTexts.retryingFailed);
    tickContinuousGenerationReminder();
    try {
      const job = (await bridge.generateProductShots(request)) as ImageGenerationJob;
      if (epoch !== epochs.session) return;
      mergeJob(job);
      await refreshStatus();
      showToast(imageJobOutcomeText(job));
      notifyImageJobOutcome(job);
    } catch (error) {
      if (epoch !== epochs.session) return;
      const message = errorMessage(error, uiTexts.generationFailed);
      showToast(message, 'warn');
      showTaskNotification('failureOrPartial', `image:retry:failed:${Date.now()}`, '图片重试未完成', message);
      refreshInBackground();
    }
  }

  function markRunningItemCanceled(jobId: string): void {
    const id = runningItemId;
    if (id) changeQueue((queue) => finishImageQueueItem(queue, id, { status: 'canceled', jobId }));
    else store.set({ isGeneratingImages: false });
  }

  async function cancelImageGeneration(): Promise<void> {
    const jobId = store.get().currentImageJobId;
    if (!jobId) return;
    showToast(uiTexts.canceling);
    try {
      await bridge.cancelProductJob(jobId);
    } catch {
      return; // the generation goes on, and its own end will be told
    }
    if (store.get().currentImageJobId !== jobId) return; // it has ended meanwhile, and another may have begun
    markRunningItemCanceled(jobId);
    await refreshStatus();
    showToast(uiTexts.canceled);
  }

  /** A report of the generation that this page is waiting for. */
  function handleLiveProgress(progress: GenerationProgress): void {
    const { jobId, presetId, status } = progress;
    const id = runningItemId;
    store.set(({ templateProgress, imageQueue }) => ({
      currentImageJobId: jobId,
      templateProgress: { ...templateProgress, [presetId]: progress },
      imageQueue: id ? attachImageQueueJobId(imageQueue, id, jobId) : imageQueue,
    }));
    if (status !== 'canceled') return;
    markRunningItemCanceled(jobId);
    showToast(uiTexts.canceled);
  }

  async function loadDomesticQuote(): Promise<void> {
    const reading = (quoteReading += 1);
    const state = store.get();
    const { domesticModel, isServerManaged, sizePresetId, inputImageCount } = deriveImageWorkspace(state);
    const keep = (change: Partial<Loadable<ManagedImageQuote | null>>): void => {
      const quote = { value: null, isLoading: false, error: '', ...change };
      if (reading === quoteReading) store.set({ domesticQuote: quote });
    };
    if (!state.session || !isServerManaged || !domesticModel?.enabled) return keep({});
    keep({ isLoading: true });
    const wanted = state.exportFormat === 'png' ? 'png' : 'jpeg';
    const outputFormat = domesticModel.generatedFormats.includes(wanted)
      ? wanted
      : domesticModel.defaultParams.outputFormat;
    try {
      const value = await bridge.quoteDomesticImageJob({
        modelId: domesticModel.id,
        capability: state.imageCapability,
        prompt: '',
        aspectRatio: state.imageAspectRatio,
        sizePresetId: sizePresetId ?? '',
        outputFormat,
        outputCount: state.imageOutputCount,
        inputImageCount,
      });
      keep({ value });
    } catch (error) {
      keep({ error: errorMessage(error, '暂时无法获取服务端积分报价。') });
    }
  }

  function recordResultDimensions(path: string, width: number, height: number): void {
    const measure = <Job extends { results: readonly { imagePath?: string }[] } | null>(job: Job): Job =>
      job?.results.some(({ imagePath }) => imagePath === path) ? { ...job, results: measureResults(job.results) } : job;
    const measureResults = <Result extends { imagePath?: string }>(results: readonly Result[]): Result[] =>
      results.map((result) => (result.imagePath === path ? { ...result, dimensions: { width, height } } : result));
    store.set(({ imageResults, activeImageJob, historyJobs }) => ({
      imageResults: measureResults(imageResults),
      activeImageJob: measure(activeImageJob),
      historyJobs: historyJobs.map((job) => (job.mediaType === 'video' ? job : measure(job))),
    }));
  }

  function start(): () => void {
    const stopRunning = store.watch(
      ({ session, isGeneratingImages, imageQueue }) => [session?.userId, isGeneratingImages, imageQueue],
      runQueue,
    );
    const stopQuoting = store.watch(
      (state) => {
        const { domesticModel, sizePresetId, inputImageCount } = deriveImageWorkspace(state);
        const { imageCapability, imageAspectRatio, exportFormat, imageOutputCount, session } = state;
        return [
          session?.userId,
          domesticModel,
          sizePresetId,
          inputImageCount,
          imageCapability,
          imageAspectRatio,
          exportFormat,
          imageOutputCount,
        ];
      },
      () => void loadDomesticQuote(),
    );
    return () => {
      stopRunning();
      stopQuoting();
    };
  }

  return {
    showBlockedReason,
    requestImageGeneration,
    requestMultiProductBatch,
    confirmImageGeneration,
    cancelImageConfirm: () => store.set({ imageConfirmMode: null }),
    enqueueImageConfiguration,
    addImageQueueDrafts,
    addTextToImageDraft,
    startImageDrafts,
    editImageQueueItem,
    cancelImageQueueEdit,
    removeImageQueueItem,
    retryQueueItem,
    changeQueueItemPrompt,
    clearFinishedItems,
    retryFailedTemplates,
    cancelImageGeneration,
    handleLiveProgress,
    recordResultDimensions,
    start,
  };
}
