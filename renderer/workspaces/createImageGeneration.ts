/*
 * Ties the image queue to the making of pictures. The runner is given readPrice, prepareRequest
 * and showWorks to use on its entries, while queueActions add and edit them. Reports of progress
 * come in through attachProgress, which has to find out whether they belong to the running entry.
 * Failed jobs return either through adjustFailedJob, which opens them for changes, or through
 * retryFailedTemplates, which orders them again. All of this meets in the store, above all in
 * imageQueue and currentImageJobId. The runner and the price watch begin with start, and the
 * function it returns stops both.
 */
import { estimateRequestCostCents } from '../../shared/creditPricing.ts';
import type {
  GenerationProgress,
  ImageGenerationJob,
  ImageGenerationResult,
  ProductShotRequest,
} from '../../shared/records/generation.ts';
import { succeeds } from '../../shared/succeeds.ts';
import type { FailureEntry } from '../page/AppState.ts';
import type { PageCore } from '../page/createPageCore.ts';
import { forSameUser } from '../page/forSameUser.ts';
import { uiTexts } from '../ui/uiTexts.ts';
import { errorMessage } from '../utils/errorMessage.ts';
import { combineStops } from '../utils/combineStops.ts';
import { findItemJob, isEdited } from '../works/generationQueue.ts';
import { countMadeWorks, jobErrorKey } from '../works/jobRecords.ts';
import type { ImageQueueItem } from '../works/queueRecords.ts';
import { buildDomesticQuoteRequest } from './confirmation/buildQuoteRequests.ts';
import { createDomesticQuoteWatch } from './confirmation/createDomesticQuoteWatch.ts';
import type { ImageInputs } from './createImageInputs.ts';
import { createRetrySnapshots } from './createRetrySnapshots.ts';
import { findImageModelFacts } from './deriveImageWorkspace.ts';
import { createImageQueueActions } from './queue/createImageQueueActions.ts';
import { failedCancelNotice } from './queue/createQueueEditing.ts';
import { hasStatus } from './queue/createQueueOperations.ts';
import { createQueueRunner } from './queue/createQueueRunner.ts';
import { attachImageQueueJobId, finishImageQueueItem } from './queue/imageQueue.ts';
import { imageQueueKind } from './queue/queueKinds.ts';
import { importWorkSource } from './ratio-adaptation/importWorkSource.ts';
import type { RatioAdaptation } from './ratio-adaptation/createRatioAdaptation.ts';
import type { ResultExports } from './results/createResultExports.ts';

/**
 * A status that is not listed here is told as a partial result by imageJobOutcomeText.
 */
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
  const { refreshInBackground, loadHistory } = core.status;
  const { showToast, notifyImageJobOutcome } = notices;
  // The functions handed over here stand further down. Being declarations they are hoisted; as
  // const arrows they would throw when this line runs. The same holds for forgetFailures below.
  const runner = createQueueRunner<ImageQueueItem, ImageGenerationJob>(core, imageQueueKind, {
    // A key of null means that nothing is running, which turns isGeneratingImages off.
    describeRun: (key, jobId) => ({ isGeneratingImages: key !== null, currentImageJobId: jobId }),
    clearedProgress: { templateProgress: {} },
    readPrice,
    prepareRequest,
    generate: bridge.generateProductShots,
    showWorks,
    showAsLast: (job) => store.set({ activeImageJob: job }),
    exportWorks: autoExportImageJob,
    notifyOutcome: notifyImageJobOutcome,
    describeOutcome: (outcome) =>
      outcome.status === 'completed'
        ? [`队列项目已完成，生成 ${outcome.resultCount} 张图片。`, 'success']
        : [imageJobOutcomeText(outcome), 'warn'],
    // The full stop at the end is cut off because the sentence goes on after a semicolon: "超时。"
    // becomes "超时；". The time in noticeId keeps a second failure of the same entry apart from the
    // first.
    describeFailure: (message, itemId) => ({
      text: `队列项目失败：${message.replace(/。$/, '')}；下一项会继续执行。`,
      noticeId: `image:queue:${itemId}:failed:${Date.now()}`,
      title: '排队图片生成失败',
    }),
    texts: { failed: uiTexts.generationFailed, refused: '队列项目未提交', started: '正在生成队列' },
  });
  const { changeQueue } = runner;
  const quoteWatch = createDomesticQuoteWatch(core);
  const queueActions = createImageQueueActions(core, imageInputs, ratioAdaptation, quoteWatch.load, forgetFailures);

  // For a server-managed model with a known record the server is asked for this very request; any
  // other price is estimated here from the catalogue in the store.
  async function readPrice({ snapshot: { request } }: ImageQueueItem): Promise<number | undefined> {
    const { domesticModel, isServerManaged } = findImageModelFacts(store.get(), request.providerId, request.modelId);
    if (isServerManaged && domesticModel) {
      return (await bridge.quoteDomesticImageJob(buildDomesticQuoteRequest(request, domesticModel))).estimatedPoints;
    }
    // Awaited before the estimate, and the store is read only afterwards, so that the estimate
    // rests on the catalogue as it is after loading.
    if (request.providerId === 'tovira-cloud') await core.status.loadCatalogue('managedImageModels');
    return estimateRequestCostCents(request, store.get().managedImageModels);
  }

  // The photo is fitted to the ratio when the entry is prepared, not when it is queued. The
  // snapshot itself stays unchanged; the request is a copy.
  async function prepareRequest({ snapshot }: ImageQueueItem): Promise<ProductShotRequest> {
    const { request, sourceImage, ratioAdaptationMode } = snapshot;
    const { aspectRatio, generationCapability } = request;
    const image = await ratioAdaptation.prepareRatioAdaptation(
      sourceImage,
      aspectRatio,
      ratioAdaptationMode,
      generationCapability,
    );
    // Every capability that begins with text_to_image counts, and a missing one doesn't. In these
    // modes no source path is sent, even if the snapshot holds a photo; otherwise the prepared
    // picture goes before the path in the request.
    const isTextMode = generationCapability?.startsWith('text_to_image') ?? false;
    return {
      ...request,
      sourceImagePath: isTextMode ? '' : (image?.sourceImagePath ?? request.sourceImagePath),
      ...(image?.derivative && { sourceDerivative: image.derivative }),
    };
  }

  /** The new pictures come in front, the failures as cards. */
  function showWorks(job: ImageGenerationJob, results: readonly ImageGenerationResult[]): void {
    // The key is made from the job and the place of the error, so showing the same job again
    // replaces its cards instead of doubling them. Pictures are matched by path in the same way.
    const failures: FailureEntry[] = job.errors.map((error, index) => ({ key: jobErrorKey(job, index), job, error }));
    const keys = new Set(failures.map(({ key }) => key));
    const paths = new Set(results.map(({ imagePath }) => imagePath));
    store.set(({ imageResults, imageFailures }) => ({
      imageResults: [...results, ...imageResults.filter(({ imagePath }) => !paths.has(imagePath))],
      imageFailures: [...failures, ...imageFailures.filter(({ key }) => !keys.has(key))],
    }));
  }

  /** What is ordered anew must not be ordered yet again: neither from its old card nor as the last job. */
  function forgetFailures(jobId: string): void {
    // All cards of the job go, not only the one that was pressed.
    store.set(({ activeImageJob, imageFailures }) => ({
      activeImageJob: activeImageJob?.id === jobId ? null : activeImageJob,
      imageFailures: imageFailures.filter(({ job }) => job.id !== jobId),
    }));
  }

  /** The entry that the job was made for. */
  const findItem = (job: ImageGenerationJob): ImageQueueItem | undefined =>
    store.get().imageQueue.find((item) => findItemJob([job], item));

  /** An entry that has been cleared away comes back with its photo and what is still missing. */
  async function restoreItem(job: ImageGenerationJob): Promise<void> {
    // A job without a source picture needs no import; its entries get no photo and the ratio mode
    // "none".
    const source = job.sourceImagePath
      ? await forSameUser(core, importWorkSource(bridge, job, store.get().importedImages))
      : undefined;
    if (findItem(job)) return; // after another click
    const { photo: sourceImage = null, ratioAdaptationMode = 'none', adaptedImages } = source ?? {};
    // Each snapshot becomes a failed entry bound to the old job, so that findItem can be asked for
    // it afterwards. Its message is the error of its own preset: an entry for preset b doesn't
    // show what went wrong with preset a.
    const missing = createRetrySnapshots(store.get(), job, bridge.toFileUrl).map((snapshot) => ({
      ...imageQueueKind.createItem({ ...snapshot, sourceImage, ratioAdaptationMode }, { status: 'failed' }),
      jobId: job.id,
      resultCount: countMadeWorks(job),
      errorMessage: job.errors.find(({ presetId }) => presetId === snapshot.request.presetIds[0])?.message,
    }));
    // Stored before the entries are added, so that whatever reacts to the queue finds the adapted
    // images in place.
    store.set(({ ratioAdaptedImages }) => ({ ratioAdaptedImages: { ...ratioAdaptedImages, ...adaptedImages } }));
    changeQueue((items) => [...items, ...missing]);
  }

  /** What was refused for its words or settings would be refused again: they are opened to be changed. */
  async function adjustFailedJob(job: ImageGenerationJob): Promise<void> {
    try {
      if (!findItem(job)) await restoreItem(job);
    } catch (error) {
      return showToast(errorMessage(error, '无法重新载入这条历史作品的源图。'), 'warn');
    }
    // Looked up again, since restoreItem may just have added it, or found nothing missing. An
    // entry that is already being edited is not opened a second time, which would start its
    // changes over.
    const item = findItem(job);
    if (item && !isEdited(item)) queueActions.editImageQueueItem(item.id);
  }

  /** An entry that has made nothing is ordered again; of any other job, what it still owes is an entry of its own. */
  function retryFailedTemplates(job: ImageGenerationJob | null): void {
    // The order of the cases matters. An edited entry is sent with its changes, even if it has
    // failed; an unedited failed one is queued again as itself; only then are new entries made
    // from what the job still owes.
    const item = job && findItem(job);
    if (item && isEdited(item)) return queueActions.requestImageGeneration(); // as it has been changed
    if (item?.status === 'failed') return queueActions.retryQueueItem(item.id);
    const snapshots = job ? createRetrySnapshots(store.get(), job, bridge.toFileUrl) : [];
    if (!job || snapshots.length === 0) return showToast(uiTexts.noFailedPresets);
    showToast(uiTexts.retryingFailed);
    forgetFailures(job.id);
    queueActions.addItems(snapshots, 'queued');
  }

  // Finds the entry by its status alone, so callers must first make sure that jobId belongs to the
  // running one. With nothing running it does nothing.
  function cancelRunningItem(jobId: string): void {
    const item = store.get().imageQueue.find(hasStatus('running'));
    if (item) changeQueue((items) => finishImageQueueItem(items, item.id, { status: 'canceled', jobId }));
  }

  /** Once the stop is stored, the next entry begins. What comes nevertheless comes to this one. */
  async function cancelImageGeneration(): Promise<void> {
    // Until the job has an id there is nothing that the bridge could be told to stop.
    const jobId = store.get().currentImageJobId;
    if (!jobId) return;
    showToast(uiTexts.canceling);
    const isTaken = await succeeds(bridge.cancelProductJob(jobId));
    await loadHistory().catch(() => undefined); // whoever orders it again must know whether it has stopped
    if (store.get().currentImageJobId !== jobId) return; // it has ended meanwhile, and another may have begun
    // Told only after the check above: if the job has ended by itself meanwhile, a stop that
    // failed is no longer worth a warning.
    if (!isTaken) return showToast(failedCancelNotice, 'warn');
    showToast(uiTexts.canceled);
    cancelRunningItem(jobId);
    refreshInBackground();
  }

  /** Jobs of other screens report too, and resumed ones, which name no order but stand in the history. */
  function attachProgress(progress: GenerationProgress): void {
    const { requestId, jobId, presetId, status } = progress;
    const { imageQueue, currentImageJobId, historyJobs } = store.get();
    const item = imageQueue.find(hasStatus('running'));
    // With no entry running, the function returns before the toast further down, so the end of
    // such a job is told here.
    if (!item && !requestId && status === 'canceled') showToast(uiTexts.canceled);
    // A job counts as new if it names no order, is running, and is not in the history, while the
    // running entry still has no job.
    const isNew = !requestId && status === 'running' && !item?.jobId && !historyJobs.some(({ id }) => id === jobId);
    // The order, the current job or isNew must fit. A report for order k2 is dropped while the
    // entry runs under k1, unless it carries the current job id.
    if (!item || (requestId !== item.order?.key && jobId !== currentImageJobId && !isNew)) return;
    store.set(({ templateProgress }) => ({ templateProgress: { ...templateProgress, [presetId]: progress } }));
    // The first report of a job binds it to the entry; later ones with the same id leave the queue
    // untouched.
    if (item.jobId !== jobId) changeQueue((items) => attachImageQueueJobId(items, item.id, jobId));
    if (status !== 'canceled') return;
    showToast(uiTexts.canceled);
    cancelRunningItem(jobId);
  }

  function recordResultDimensions(path: string, width: number, height: number): void {
    // A job without this picture is returned as the same object, so views that compare references
    // see no change. Null passes through as well, since there may be no active job.
    const measure = <Job extends { results: readonly { imagePath?: string }[] } | null>(job: Job): Job =>
      job?.results.some(({ imagePath }) => imagePath === path) ? { ...job, results: measureResults(job.results) } : job;
    const measureResults = <Result extends { imagePath?: string }>(results: readonly Result[]): Result[] =>
      results.map((result) => (result.imagePath === path ? { ...result, dimensions: { width, height } } : result));
    // The same picture can stand in the results, in the active job and in the history; one update
    // keeps the three alike. Video jobs are passed over.
    store.set(({ imageResults, activeImageJob, historyJobs }) => ({
      imageResults: measureResults(imageResults),
      activeImageJob: measure(activeImageJob),
      historyJobs: historyJobs.map((job) => (job.mediaType === 'video' ? job : measure(job))),
    }));
  }

  function start(): () => void {
    return combineStops(runner.start(), quoteWatch.start());
  }

  return {
    ...queueActions,
    adjustFailedJob,
    retryFailedTemplates,
    cancelImageGeneration,
    attachProgress,
    recordResultDimensions,
    start,
  };
}
