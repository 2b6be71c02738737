import type { GenerationJob, GenerationProgress, ImageGenerationJob } from '../../shared/records/generation.ts';
import type { FailureEntry } from '../page/AppState.ts';
import { combineStops } from '../utils/combineStops.ts';
import { errorMessage } from '../utils/errorMessage.ts';
import type { PageCore } from '../page/createPageCore.ts';
import { rememberUser } from '../page/rememberUser.ts';
import { uiTexts } from '../ui/uiTexts.ts';
import type { ImageInputs } from './createImageInputs.ts';
import { createImageQueueActions } from './queue/createImageQueueActions.ts';
import type { RatioAdaptation } from './ratio-adaptation/createRatioAdaptation.ts';
import { createRetryRequest } from './createRetryRequest.ts';
import type { ResultExports } from './results/createResultExports.ts';
import { failedCancelNotice, findLateJob, type ItemOutcome, readJobOutcome } from '../works/generationQueue.ts';
import {
  attachImageQueueJobId,
  findNextQueuedImageItem,
  finishImageQueueItem,
  retryImageQueueItem,
  startImageQueueItem,
  validateImageQueueItem,
} from './queue/imageQueue.ts';
import { failedPresetIds, isActiveJob, isImageJob, jobErrorKey } from '../works/jobRecords.ts';
import type { ImageQueueItem } from '../works/queueRecords.ts';
import { watchDomesticQuote } from './confirmation/watchDomesticQuote.ts';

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
  const { refreshStatus, refreshInBackground } = core.status;
  const { saveNow } = core.workspaceKeeper;
  const { showToast, showTaskNotification, tickContinuousGenerationReminder, notifyImageJobOutcome } = notices;
  /** From the start of a generation until its call returns: all reports in between belong to it. */
  let isRunning = false;
  /** The entry that is being generated; none during a retry. */
  let runningItemId: string | null = null;
  /** What was in the history when the generation began. A page that was loaded anew also hears of its former orders. */
  let earlierJobs: readonly GenerationJob[] = [];
  const queueActions = createImageQueueActions(core, imageInputs, ratioAdaptation, (id) => id === runningItemId);

  const changeQueue = (change: (queue: ImageQueueItem[]) => ImageQueueItem[]): void =>
    store.set(({ imageQueue }) => ({ imageQueue: change(imageQueue) }));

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

  function mergeJob(job: ImageGenerationJob): void {
    store.set({ activeImageJob: job, currentImageJobId: null }); // nothing is left to cancel
    showWorks(job);
  }

  /** Pictures that come after their entry was given up are shown like all others. Each change asks for the next. */
  function takeLateJob(): void {
    const { imageQueue, historyJobs } = store.get();
    const late = findLateJob(imageQueue, historyJobs.filter(isImageJob));
    if (!late) return;
    const { itemId, job } = late;
    showWorks(job);
    const outcome = readJobOutcome(job, uiTexts.generationFailed);
    changeQueue((queue) => finishImageQueueItem(retryImageQueueItem(queue, itemId), itemId, outcome));
  }

  /** An entry that was cancelled and ordered again meanwhile runs once more, unless its pictures came after all. */
  function finishRun(id: string, outcome: ItemOutcome): void {
    const isUnfulfilled = outcome.status === 'canceled' || outcome.status === 'failed';
    changeQueue((queue) =>
      isUnfulfilled && queue.some((item) => item.id === id && item.status === 'queued')
        ? queue
        : finishImageQueueItem(queue, id, outcome),
    );
  }

  async function runImageQueueItem({ id, snapshot }: ImageQueueItem): Promise<void> {
    const { request, sourceImage, ratioAdaptationMode } = snapshot;
    const isSameUser = rememberUser(core);
    try {
      const image = await ratioAdaptation.prepareRatioAdaptation(
        sourceImage,
        request.aspectRatio,
        ratioAdaptationMode,
        request.generationCapability,
      );
      const isTextMode = request.generationCapability?.startsWith('text_to_image') ?? false;
      tickContinuousGenerationReminder();
      await saveNow(); // after a crash the entry must not seem to be waiting, and be ordered again
      if (!isSameUser()) return; // nobody pays for what another user has ordered
      const { imageQueue } = store.get();
      const jobsCutOff = new Set(imageQueue.flatMap(({ status, jobId }) => (status === 'failed' && jobId) || []));
      const isWanted = (): boolean =>
        isSameUser() && store.get().imageQueue.some((item) => item.id === id && item.status === 'running');
      const order = () =>
        bridge.generateProductShots({
          ...request,
          sourceImagePath: isTextMode ? '' : (image?.sourceImagePath ?? request.sourceImagePath),
        }) as Promise<ImageGenerationJob>;
      let job = await order();
      // An equal entry that was cut off is finished first, and what it has ordered is its own.
      while (isWanted() && !isActiveJob(job) && jobsCutOff.delete(job.id)) {
        refreshInBackground();
        job = await order();
      }
      if (!isSameUser()) return; // the page belongs to somebody else now
      mergeJob(job);
      await autoExportImageJob(job);
      notifyImageJobOutcome(job);
      await refreshStatus().catch(() => undefined);
      const outcome = readJobOutcome(job, uiTexts.generationFailed);
      finishRun(id, outcome);
      if (outcome.status === 'completed') showToast(`队列项目已完成，生成 ${job.results.length} 张图片。`, 'success');
      else showToast(imageJobOutcomeText(outcome), 'warn');
    } catch (error) {
      if (!isSameUser()) return;
      const message = errorMessage(error, uiTexts.generationFailed);
      finishRun(id, { status: 'failed', errorMessage: message });
      showToast(`队列项目失败：${message.replace(/。$/, '')}；下一项会继续执行。`, 'warn');
      const noticeId = `image:queue:${id}:failed:${Date.now()}`;
      showTaskNotification('failureOrPartial', noticeId, '排队图片生成失败', message);
      refreshInBackground();
    }
  }

  /** One generation at a time; the end of each is the start of the next. */
  async function runAlone(itemId: string | null, generate: () => Promise<void>): Promise<void> {
    const isSameUser = rememberUser(core);
    isRunning = true;
    runningItemId = itemId;
    earlierJobs = store.get().historyJobs;
    store.set({ isGeneratingImages: true, currentImageJobId: null, templateProgress: {} });
    try {
      await generate();
    } finally {
      isRunning = false;
      runningItemId = null;
      if (isSameUser()) store.set({ isGeneratingImages: false, currentImageJobId: null });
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

  function retryQueueItem(id: string): void {
    const readJobId = () => store.get().imageQueue.find((item) => item.id === id)?.jobId;
    const failedJobId = readJobId();
    queueActions.retryQueueItem(id);
    if (failedJobId && readJobId() !== failedJobId) forgetFailures(failedJobId);
  }

  async function retryFailedTemplates(job: ImageGenerationJob | null): Promise<void> {
    if (!job || failedPresetIds(job).length === 0) return showToast(uiTexts.noFailedPresets);
    if (isRunning) return showToast(uiTexts.canceling); // it was cancelled and has not stopped yet
    imageInputs.loadJobParameters(job);
    await runAlone(null, () => runRetry(job));
  }

  async function runRetry(failed: ImageGenerationJob): Promise<void> {
    const isSameUser = rememberUser(core);
    const { activeImageJob, imageFailures } = store.get();
    const bringFailuresBack = (): void =>
      store.set((state) => ({
        activeImageJob: state.activeImageJob ?? activeImageJob,
        imageFailures: [...state.imageFailures, ...imageFailures.filter(({ job }) => job.id === failed.id)],
      }));
    showToast(uiTexts.retryingFailed);
    tickContinuousGenerationReminder();
    forgetFailures(failed.id);
    try {
      await saveNow(); // after a crash the failures must not seem to wait for a retry, and be ordered again
      if (!isSameUser()) return;
      const job = (await bridge.generateProductShots(createRetryRequest(failed))) as ImageGenerationJob;
      if (!isSameUser()) return;
      mergeJob(job);
      if (job.status === 'canceled') bringFailuresBack();
      await refreshStatus().catch(() => undefined);
      showToast(imageJobOutcomeText(readJobOutcome(job, uiTexts.generationFailed)));
      notifyImageJobOutcome(job);
    } catch (error) {
      if (!isSameUser()) return;
      const jobs = await bridge.listHistory().catch(() => []);
      if (!isSameUser()) return;
      const { currentImageJobId } = store.get();
      // A retry that has only lost its line goes on, and brings its pictures to the history.
      if (!jobs.some((job) => job.id === currentImageJobId && isActiveJob(job))) bringFailuresBack();
      const message = errorMessage(error, uiTexts.generationFailed);
      showToast(message, 'warn');
      showTaskNotification('failureOrPartial', `image:retry:failed:${Date.now()}`, '图片重试未完成', message);
      refreshInBackground();
    }
  }

  function markRunningItemCanceled(jobId: string): void {
    const id = runningItemId;
    if (id) finishRun(id, { status: 'canceled', jobId });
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
    if (store.get().currentImageJobId !== jobId) return; // it has ended meanwhile, and another may have begun
    if (!isTaken) return showToast(failedCancelNotice, 'warn');
    markRunningItemCanceled(jobId);
    await refreshStatus();
    showToast(uiTexts.canceled);
  }

  /** A report of an order of this page. Answers whether a run waits for its job, and will tell how it ended. */
  function handleLiveProgress(progress: GenerationProgress): boolean {
    const { jobId, presetId, status } = progress;
    if (isRunning && earlierJobs.some((job) => job.id === jobId)) return false;
    const id = runningItemId;
    store.set(({ templateProgress, imageQueue }) => ({
      currentImageJobId: jobId,
      templateProgress: { ...templateProgress, [presetId]: progress },
      imageQueue: id ? attachImageQueueJobId(imageQueue, id, jobId) : imageQueue,
    }));
    if (status === 'canceled') {
      markRunningItemCanceled(jobId);
      showToast(uiTexts.canceled);
    }
    return isRunning;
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
      store.watch(
        ({ session, isGeneratingImages, imageQueue }) => [session?.userId, isGeneratingImages, imageQueue],
        runQueue,
      ),
      store.watch(({ imageQueue, historyJobs }) => [imageQueue, historyJobs], takeLateJob),
      watchDomesticQuote(core),
    );
  }

  return {
    ...queueActions,
    retryQueueItem,
    retryFailedTemplates,
    cancelImageGeneration,
    handleLiveProgress,
    recordResultDimensions,
    start,
  };
}
