import { getVideoPromptPreset } from '../../shared/videoPromptPresets.ts';
import type { VideoGenerationJob, VideoProgress } from '../../shared/records/generation.ts';
import type { ManagedVideoModel, VideoResolution } from '../../shared/records/models.ts';
import { combineStops } from '../utils/combineStops.ts';
import { errorMessage } from '../utils/errorMessage.ts';
import type { PageCore } from '../page/createPageCore.ts';
import { rememberUser } from '../page/rememberUser.ts';
import { uiTexts } from '../ui/uiTexts.ts';
import type { ResultExports } from './results/createResultExports.ts';
import { createVideoQueueActions } from './queue/createVideoQueueActions.ts';
import { deriveVideoWorkspace, findVideoModel } from './deriveVideoWorkspace.ts';
import { failedCancelNotice, findLateJob, readJobOutcome } from '../works/generationQueue.ts';
import { isVideoJob } from '../works/jobRecords.ts';
import type { VideoQueueItem } from '../works/queueRecords.ts';
import {
  attachVideoQueueJobId,
  findNextQueuedVideoItem,
  finishVideoQueueItem,
  startVideoQueueItem,
  validateVideoQueueItem,
} from './queue/videoQueue.ts';
import { watchQuote } from './confirmation/watchQuote.ts';
import { createVideoRequestId, snapVideoDuration } from '../works/workspaceValues.ts';

export type VideoGeneration = ReturnType<typeof createVideoGeneration>;

/** Runs the entries of the video queue one by one, beside the queue of the pictures. */
export function createVideoGeneration(core: PageCore, { autoExportVideoJob }: ResultExports) {
  const { store, bridge, notices } = core;
  const { refreshStatus, refreshInBackground } = core.status;
  const { saveNow } = core.workspaceKeeper;
  const { showToast, showTaskNotification, tickContinuousGenerationReminder, notifyVideoJobOutcome } = notices;
  /** Taken before the first wait of a run, so that no second one can start. */
  let isRunning = false;

  /** May start the next entry at once, which says so: what else is to be said comes before. */
  const changeQueue = (change: (queue: VideoQueueItem[]) => VideoQueueItem[]): void =>
    store.set(({ videoQueue }) => ({ videoQueue: change(videoQueue) }));

  function addSessionVideoResults(results: VideoGenerationJob['results']): void {
    const paths = new Set(results.map(({ videoPath }) => videoPath));
    store.set(({ videoResults }) => ({
      videoResults: [...results, ...videoResults.filter(({ videoPath }) => !paths.has(videoPath))],
    }));
  }

  /** Videos that come after their entry was given up are shown like all others. Each change asks for the next. */
  function takeLateJob(): void {
    const { videoQueue, historyJobs } = store.get();
    const late = findLateJob(videoQueue, historyJobs.filter(isVideoJob));
    if (!late) return;
    addSessionVideoResults(late.job.results);
    const outcome = readJobOutcome(late.job, uiTexts.videoFailed);
    changeQueue((queue) => finishVideoQueueItem(queue, late.itemId, outcome));
  }

  async function runVideoQueueItem({ id, snapshot }: VideoQueueItem, requestId: string): Promise<void> {
    const isSameUser = rememberUser({ store });
    try {
      tickContinuousGenerationReminder();
      await saveNow(); // after a crash the entry must not seem to be waiting, and be ordered again
      if (!isSameUser()) return; // nobody pays for what another user has ordered
      const job = (await bridge.generateProductVideo({
        ...snapshot.request,
        idempotencyKey: requestId,
      })) as VideoGenerationJob;
      if (!isSameUser()) return; // the page belongs to somebody else now
      store.set({ activeVideoJob: job });
      addSessionVideoResults(job.results);
      await autoExportVideoJob(job);
      notifyVideoJobOutcome(job);
      await refreshStatus().catch(() => undefined);
      const outcome = readJobOutcome(job, uiTexts.videoFailed);
      const { status, errorMessage: failure } = outcome;
      changeQueue((queue) => finishVideoQueueItem(queue, id, outcome));
      if (status === 'completed') showToast(uiTexts.videoComplete, 'success');
      else if (status === 'canceled') showToast(uiTexts.canceled);
      else showToast(failure ?? '视频任务部分完成。', 'warn');
    } catch (error) {
      if (!isSameUser()) return;
      const message = errorMessage(error, uiTexts.videoFailed);
      changeQueue((queue) => finishVideoQueueItem(queue, id, { status: 'failed', errorMessage: message }));
      showToast(message, 'warn');
      showTaskNotification('failureOrPartial', `video:queue:failed:${id}`, uiTexts.videoFailed, message);
      refreshInBackground();
    }
  }

  /** One entry at a time; the end of each is the start of the next. */
  async function runQueue(): Promise<void> {
    const { session, isGeneratingVideo, videoQueue } = store.get();
    const item = findNextQueuedVideoItem(videoQueue);
    if (!session || isGeneratingVideo || isRunning || !item) return;
    const problem = validateVideoQueueItem(item);
    if (problem) {
      showToast(`视频队列项目未提交：${problem}`, 'warn');
      changeQueue((queue) => finishVideoQueueItem(queue, item.id, { status: 'failed', errorMessage: problem }));
      return;
    }
    isRunning = true;
    const requestId = createVideoRequestId();
    store.set({
      videoQueue: startVideoQueueItem(videoQueue, item.id, requestId),
      isGeneratingVideo: true,
      currentVideoRequestId: requestId,
      currentVideoJobId: null,
      videoProgress: null,
    });
    showToast(`正在生成视频队列第 ${videoQueue.indexOf(item) + 1} 项…`);
    try {
      await runVideoQueueItem(item, requestId);
    } finally {
      isRunning = false;
      if (store.get().currentVideoRequestId === requestId) {
        store.set({ currentVideoRequestId: null, currentVideoJobId: null, isGeneratingVideo: false });
      }
      void runQueue();
    }
  }

  async function cancelVideoGeneration(): Promise<void> {
    const { currentVideoRequestId: requestId, currentVideoJobId: jobId } = store.get();
    if (!requestId && !jobId) return;
    showToast(uiTexts.canceling);
    try {
      const job = requestId ? await bridge.cancelVideoRequest(requestId) : await bridge.cancelVideoJob(jobId!);
      await refreshStatus().catch(() => undefined);
      if (job?.status === 'canceled') showToast(uiTexts.canceled);
      else if (job?.status === 'failed') showToast('本地任务记录已删除，已停止同步显示。', 'warn');
      else showToast('已记录取消请求，正在等待云端确认。', 'warn');
    } catch {
      showToast(failedCancelNotice, 'warn');
    }
  }

  /** Names the job of the running entry as soon as it is known. */
  function attachProgress({ requestId, jobId }: VideoProgress): void {
    const item = requestId && store.get().videoQueue.find((candidate) => candidate.requestId === requestId);
    if (item && item.jobId !== jobId) changeQueue((queue) => attachVideoQueueJobId(queue, item.id, requestId, jobId));
  }

  function selectVideoTemplate(presetId: string): void {
    const { prompt } = getVideoPromptPreset(presetId);
    store.set({ videoPresetId: presetId, ...(prompt && { videoPrompt: prompt }) });
  }

  const setVideoPrompt = (videoPrompt: string): void => store.set({ videoPrompt, videoPresetId: 'custom' });
  const selectVideoModel = ({ providerId, modelId }: Pick<ManagedVideoModel, 'providerId' | 'modelId'>): void =>
    store.set({ videoProviderId: providerId, videoModelId: modelId });
  const setVideoDuration = (seconds: number): void =>
    store.set((state) => ({ videoDurationSeconds: snapVideoDuration(findVideoModel(state), seconds) }));

  function start(): () => void {
    return combineStops(
      store.watch(
        ({ session, isGeneratingVideo, videoQueue }) => [session?.userId, isGeneratingVideo, videoQueue],
        () => void runQueue(),
      ),
      store.watch(({ videoQueue, historyJobs }) => [videoQueue, historyJobs], takeLateJob),
      watchQuote(store, {
        listInputs: (state) => {
          const { aspectRatio, durationSeconds } = deriveVideoWorkspace(state);
          return [state.session?.userId, findVideoModel(state), aspectRatio, durationSeconds, state.videoResolution];
        },
        fetchQuote: (state) => {
          const model = findVideoModel(state);
          if (!state.session || !model?.enabled) return null;
          const { aspectRatio, durationSeconds } = deriveVideoWorkspace(state);
          return bridge.quoteManagedVideoJob({
            providerId: model.providerId,
            modelId: model.modelId,
            durationSeconds,
            resolution: state.videoResolution as VideoResolution,
            aspectRatio: model.aspectRatioMode === 'source' ? (model.aspectRatios[0] ?? aspectRatio) : aspectRatio,
          });
        },
        keep: (videoQuote) => store.set({ videoQuote }),
        failure: '无法获取视频生成报价。',
      }),
    );
  }

  return {
    ...createVideoQueueActions(core),
    cancelVideoGeneration,
    attachProgress,
    selectVideoTemplate,
    setVideoPrompt,
    selectVideoModel,
    setVideoDuration,
    start,
  };
}
