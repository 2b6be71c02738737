import type { GenerationProgress, ImageGenerationJob, ProductShotRequest } from '../../shared/records/generation.ts';
import type { FailureEntry } from '../page/AppState.ts';
import type { PageCore } from '../page/createPageCore.ts';
import { uiTexts } from '../ui/uiTexts.ts';
import { combineStops } from '../utils/combineStops.ts';
import { createId } from '../utils/createId.ts';
import { errorMessage } from '../utils/errorMessage.ts';
import { findOrderedJob } from '../works/generationQueue.ts';
import { failedPresetIds, isActiveJob, isStoppingJob, jobErrorKey } from '../works/jobRecords.ts';
import type { ImageQueueItem } from '../works/queueRecords.ts';
import { createDomesticQuoteWatch } from './confirmation/createDomesticQuoteWatch.ts';
import type { ImageInputs } from './createImageInputs.ts';
import { createRetryRequest } from './createRetryRequest.ts';
import { createImageQueueActions } from './queue/createImageQueueActions.ts';
import { failedCancelNotice } from './queue/createQueueEditing.ts';
import { createQueueRunner, readJobOutcome } from './queue/createQueueRunner.ts';
import { attachImageQueueJobId, imageEditingLeft } from './queue/imageQueue.ts';
import { imageQueueKind } from './queue/queueKinds.ts';
import type { RatioAdaptation } from './ratio-adaptation/createRatioAdaptation.ts';
import type { ResultExports } from './results/createResultExports.ts';

const retryKeyStart = 'image-retry-';

const outcomeTexts: Record<string, string> = {
  completed: uiTexts.generationComplete,
  canceled: uiTexts.canceled,
  failed: uiTexts.generationFailed,
};

export const imageJobOutcomeText = ({ status }: { status: string }): string =>
  outcomeTexts[status] ?? uiTexts.generationPartial;

export type ImageGeneration = ReturnType<typeof createImageGeneration>;

/** Runs the entries of the image queue one by one, and shows what comes of them. */
export function createImageGeneration(
  core: PageCore,
  imageInputs: ImageInputs,
  ratioAdaptation: RatioAdaptation,
  { autoExportImageJob }: ResultExports,
) {
  const { store, bridge, notices } = core;
  const { refreshQuietly, loadHistory } = core.status;
  const { showToast, notifyImageJobOutcome } = notices;
  const runner = createQueueRunner<ImageQueueItem, ImageGenerationJob>(core, imageQueueKind, {
    isGenerating: ({ isGeneratingImages }) => isGeneratingImages,
    describeRun: (key, jobId) => ({
      isGeneratingImages: key !== null,
      currentImageJobId: jobId ?? null,
      ...(key && { templateProgress: {} }),
    }),
    prepareRequest,
    generate: bridge.generateProductShots,
    showWorks,
    showAsLast: (job) => store.set({ activeImageJob: job, currentImageJobId: null }), // nothing is left to cancel
    exportWorks: autoExportImageJob,
    notifyOutcome: notifyImageJobOutcome,
    describeOutcome: (outcome) =>
      outcome.status === 'completed'
        ? [`队列项目已完成，生成 ${outcome.resultCount} 张图片。`, 'success']
        : [imageJobOutcomeText(outcome), 'warn'],
    describeFailure: (message, itemId) => ({
      text: `队列项目失败：${message.replace(/。$/, '')}；下一项会继续执行。`,
      noticeId: `image:queue:${itemId}:failed:${Date.now()}`,
      title: '排队图片生成失败',
    }),
    texts: { failed: uiTexts.generationFailed, refused: '队列项目未提交', started: '正在生成队列' },
  });
  const { runAlone, placeOrder, tellFailure, finishRun, changeQueue, getOrder } = runner;
  const isHeld = (itemId: string): boolean => getOrder()?.itemId === itemId;
  const quoteWatch = createDomesticQuoteWatch(core);
  const queueActions = createImageQueueActions(core, imageInputs, ratioAdaptation, isHeld, quoteWatch.load);

  async function prepareRequest({ snapshot }: ImageQueueItem): Promise<ProductShotRequest> {
    const { request, sourceImage, ratioAdaptationMode } = snapshot;
    const { aspectRatio, generationCapability } = request;
    const image = await ratioAdaptation.prepareRatioAdaptation(
      sourceImage,
      aspectRatio,
      ratioAdaptationMode,
      generationCapability,
    );
    const isTextMode = generationCapability?.startsWith('text_to_image') ?? false;
    return {
      ...request,
      sourceImagePath: isTextMode ? '' : (image?.sourceImagePath ?? request.sourceImagePath),
      ...(image?.derivative && { sourceDerivative: image.derivative }),
    };
  }

  /** Shows what a job has brought: its pictures in front, its failures as cards. */
  function showWorks(job: ImageGenerationJob): void {
    const failures: FailureEntry[] = job.errors.map((error, index) => ({ key: jobErrorKey(job, index), job, error }));
    const keys = new Set(failures.map(({ key }) => key));
    const paths = new Set(job.results.map(({ imagePath }) => imagePath));
    store.set(({ imageResults, imageFailures }) => ({
      imageResults: [...job.results, ...imageResults.filter(({ imagePath }) => !paths.has(imagePath))],
      imageFailures: [...failures, ...imageFailures.filter(({ key }) => !keys.has(key))],
    }));
  }

  /** What is being made anew must not be ordered yet again: neither from its old card nor as the last job. */
  function forgetFailures(jobId: string): void {
    store.set(({ activeImageJob, imageFailures }) => ({
      activeImageJob: activeImageJob?.id === jobId ? null : activeImageJob,
      imageFailures: imageFailures.filter(({ job }) => job.id !== jobId),
    }));
  }

  /** What a job lacks is being made anew, from its card. */
  function isBeingRetried(jobId: string | undefined): boolean {
    const { imageFailures, historyJobs } = store.get();
    const key = imageFailures.find(({ job }) => job.id === jobId)?.retryKey;
    if (!key) return false;
    const retry = findOrderedJob(historyJobs, key);
    return key === getOrder()?.key || (retry !== undefined && isActiveJob(retry));
  }

  function retryQueueItem(id: string): void {
    const readJobId = () => store.get().imageQueue.find((item) => item.id === id)?.jobId;
    const failedJobId = readJobId();
    if (isBeingRetried(failedJobId)) return showToast(uiTexts.retryingFailed);
    queueActions.retryQueueItem(id);
    if (failedJobId && readJobId() !== failedJobId) forgetFailures(failedJobId);
  }

  const nameRetry = (failed: ImageGenerationJob, retryKey?: string): void =>
    store.set(({ imageFailures }) => ({
      imageFailures: imageFailures.map((entry) => (entry.job.id === failed.id ? { ...entry, retryKey } : entry)),
    }));

  /** What a retry has brought takes the place of the failures, unless it was stopped: then it may still come. */
  function takeRetry(failed: ImageGenerationJob, retry: ImageGenerationJob): void {
    if (isActiveJob(retry)) return;
    if (readJobOutcome(retry, '').status === 'canceled') nameRetry(failed);
    else forgetFailures(failed.id);
    showWorks(retry);
  }

  /** Of a retry that was cut off. Each change asks for the next. */
  function takeLateRetry(): void {
    const { imageFailures, historyJobs } = store.get();
    for (const { job: failed, retryKey } of imageFailures) {
      const retry = retryKey && retryKey !== getOrder()?.key && findOrderedJob(historyJobs, retryKey);
      if (retry && !isActiveJob(retry)) return takeRetry(failed, retry as ImageGenerationJob);
    }
  }

  /** A retry that was cut off and is asked for again is the same wish. */
  async function retryFailedTemplates(job: ImageGenerationJob | null): Promise<void> {
    if (!job || failedPresetIds(job).length === 0) return showToast(uiTexts.noFailedPresets);
    const { imageFailures, historyJobs } = store.get();
    const known = imageFailures.find((entry) => entry.job.id === job.id);
    const key = known?.retryKey ?? `${retryKeyStart}${createId()}`;
    const retry = findOrderedJob(historyJobs, key);
    // It was cancelled and has not stopped yet.
    if (getOrder() || (retry && isStoppingJob(retry))) return showToast(uiTexts.canceling);
    nameRetry(job, key);
    await runAlone({ key }, (isCurrent) => runRetry(job, key, isCurrent));
  }

  async function runRetry(failed: ImageGenerationJob, idempotencyKey: string, isCurrent: () => boolean): Promise<void> {
    const { imageOutputCount, editedImageItem } = store.get();
    imageInputs.loadJobParameters(failed);
    // A retry orders only what was missing, which is no setting of the user's.
    if (failed.request.idempotencyKey?.startsWith(retryKeyStart)) store.set({ imageOutputCount });
    showToast(editedImageItem ? `${uiTexts.retryingFailed}。${imageEditingLeft}` : uiTexts.retryingFailed);
    try {
      const job = await placeOrder({ ...createRetryRequest(failed), idempotencyKey }, isCurrent);
      if (!job) return;
      takeRetry(failed, job);
      await refreshQuietly();
      showToast(imageJobOutcomeText(readJobOutcome(job, uiTexts.generationFailed)));
      notifyImageJobOutcome(job);
    } catch (error) {
      await loadHistory().catch(() => undefined);
      if (!isCurrent()) return;
      const text = errorMessage(error, uiTexts.generationFailed);
      const retry = findOrderedJob(store.get().historyJobs, idempotencyKey);
      if (retry && isActiveJob(retry)) {
        return showToast('连接中断，云端仍在处理这一项，完成后会自动加入结果区。', 'warn');
      }
      tellFailure(text, { text, noticeId: `image:retry:failed:${Date.now()}`, title: '图片重试未完成' });
      nameRetry(failed);
    }
  }

  function markRunningItemCanceled(jobId: string): void {
    const itemId = getOrder()?.itemId;
    if (itemId) finishRun(itemId, { status: 'canceled', jobId });
    else store.set({ isGeneratingImages: false });
  }

  async function cancelImageGeneration(): Promise<void> {
    const jobId = store.get().currentImageJobId;
    if (!jobId) return;
    showToast(uiTexts.canceling);
    const isTaken = await bridge.cancelProductJob(jobId).then(
      () => true,
      () => false,
    );
    await loadHistory().catch(() => undefined); // whoever orders it again must know whether it has stopped
    if (store.get().currentImageJobId !== jobId) return; // it has ended meanwhile, and another may have begun
    if (!isTaken) return showToast(failedCancelNotice, 'warn');
    markRunningItemCanceled(jobId);
    await refreshQuietly();
    showToast(uiTexts.canceled);
  }

  /** Jobs of other screens report too, and resumed ones, which name no order: those are in the history. */
  function isOfOrder({ requestId, jobId }: GenerationProgress, key: string): boolean {
    if (requestId !== undefined) return requestId === key;
    const { currentImageJobId, historyJobs } = store.get();
    return currentImageJobId ? jobId === currentImageJobId : !historyJobs.some(({ id }) => id === jobId);
  }

  function attachProgress(progress: GenerationProgress): void {
    const { requestId, jobId, presetId, status } = progress;
    const order = getOrder();
    if (!order && !requestId && status === 'canceled') showToast(uiTexts.canceled); // a resumed job
    if (!order || !isOfOrder(progress, order.key)) return;
    store.set(({ templateProgress }) => ({
      currentImageJobId: jobId,
      templateProgress: { ...templateProgress, [presetId]: progress },
    }));
    const { itemId } = order;
    if (itemId) changeQueue((queue) => attachImageQueueJobId(queue, itemId, jobId));
    if (status !== 'canceled') return;
    markRunningItemCanceled(jobId);
    showToast(uiTexts.canceled);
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
    return combineStops(
      runner.start(),
      store.watch(({ imageFailures, historyJobs }) => [imageFailures, historyJobs], takeLateRetry),
      quoteWatch.start(),
    );
  }

  return {
    ...queueActions,
    retryQueueItem,
    retryFailedTemplates,
    cancelImageGeneration,
    attachProgress,
    recordResultDimensions,
    start,
  };
}
