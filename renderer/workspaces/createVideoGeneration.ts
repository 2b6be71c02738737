import { getVideoPromptPreset } from '../../shared/videoPromptPresets.ts';
import type { VideoGenerationJob, VideoProgress } from '../../shared/records/generation.ts';
import type { ImportedImage } from '../../shared/records/images.ts';
import type { ManagedVideoModel, VideoResolution } from '../../shared/records/models.ts';
import type { Notices } from '../app-shell/createNotices.ts';
import type { StatusRefresh } from '../app-shell/createStatusRefresh.ts';
import { errorMessage } from '../app-shell/errorMessage.ts';
import type { PageContext } from '../app-shell/PageContext.ts';
import { rememberUser } from '../app-shell/rememberUser.ts';
import type { WorkspaceKeeper } from '../app-shell/createWorkspaceKeeper.ts';
import { uiTexts } from '../app-shell/uiTexts.ts';
import type { ResultExports } from './createResultExports.ts';
import {
  buildVideoGenerationRequest,
  deriveVideoWorkspace,
  findActiveFrame,
  findVideoModel,
  videoBlockReason,
} from './deriveVideoWorkspace.ts';
import {
  cloneImportedImage,
  findRetryProblem,
  hasActiveItems,
  isReplaceable,
  readJobOutcome,
  removeItem,
  restoreItemStatus,
  returnItemToDraft,
  uneditableNotice,
} from './generationQueue.ts';
import type { GenerationQueueStatus, VideoQueueItem, VideoQueueSnapshot } from './queueRecords.ts';
import {
  appendVideoQueueItems,
  attachVideoQueueJobId,
  clearFinishedVideoQueueItems,
  createVideoQueueItem,
  findNextQueuedVideoItem,
  finishVideoQueueItem,
  promoteReadyVideoDrafts,
  replaceVideoQueueItemSnapshot,
  retryVideoQueueItem,
  startVideoQueueItem,
  updateVideoQueueItemPrompt,
  validateVideoQueueItem,
} from './videoQueue.ts';
import { watchQuote } from './watchQuote.ts';
import { createVideoRequestId, snapVideoDuration } from './workspaceValues.ts';

export const videoPromptFieldId = 'video-generation-prompt';

export type VideoGeneration = ReturnType<typeof createVideoGeneration>;

/** Turns the video workspace into queue entries and runs them one by one, beside the queue of the pictures. */
export function createVideoGeneration(
  { store, bridge }: PageContext,
  { showToast, showTaskNotification, tickContinuousGenerationReminder, notifyVideoJobOutcome }: Notices,
  { refreshStatus, refreshInBackground }: StatusRefresh,
  { autoExportVideoJob }: ResultExports,
  { saveNow }: WorkspaceKeeper,
) {
  /** Taken before the first wait of a run, so that no second one can start. */
  let isRunning = false;
  let statusBeforeEdit: GenerationQueueStatus = 'draft';

  /** May start the next entry at once, which says so: what else is to be said comes before. */
  const changeQueue = (change: (queue: VideoQueueItem[]) => VideoQueueItem[]): void =>
    store.set(({ videoQueue }) => ({ videoQueue: change(videoQueue) }));

  function showVideoBlockReason(reason: string): void {
    showToast(reason, 'warn');
    if (reason.includes('提示词')) requestAnimationFrame(() => document.getElementById(videoPromptFieldId)?.focus());
  }

  /** Answers whether nothing is in the way; else the reason is shown. */
  function isUnblocked(frame?: ImportedImage, count?: number): boolean {
    const reason = videoBlockReason(store.get(), frame, count);
    if (reason) showVideoBlockReason(reason);
    return !reason;
  }

  function buildVideoQueueSnapshot(
    frame: ImportedImage | undefined = findActiveFrame(store.get()),
  ): VideoQueueSnapshot {
    const state = store.get();
    const { modelName, cost, settlementMode } = deriveVideoWorkspace(state);
    return {
      sourceImage: frame ?? null,
      request: buildVideoGenerationRequest(state, frame),
      presetId: state.videoPresetId,
      modelDisplayName: modelName,
      estimatedCostPoints: cost,
      settlementMode,
    };
  }

  /** Adds what is set up as a new entry, or saves it into the entry being edited. Answers whether that was possible. */
  function enqueueVideoConfiguration(status: 'draft' | 'queued', openDialog = status === 'draft'): boolean {
    const { editedVideoItemId, isGeneratingVideo, videoQueue } = store.get();
    if (status === 'queued' && !isUnblocked()) return false;
    const snapshot = buildVideoQueueSnapshot();
    if (editedVideoItemId) {
      store.set({ editedVideoItemId: null });
      if (!isReplaceable(videoQueue, editedVideoItemId)) {
        showToast(uneditableNotice, 'warn');
        return false;
      }
      const newStatus = statusBeforeEdit === 'queued' ? 'queued' : status;
      showToast(newStatus === 'queued' ? '视频队列参数已更新并恢复排队。' : '视频队列参数已保存。', 'success');
      changeQueue((queue) => replaceVideoQueueItemSnapshot(queue, editedVideoItemId, snapshot, newStatus));
    } else {
      const isBusy = isGeneratingVideo || hasActiveItems(videoQueue);
      if (status === 'draft') showToast('当前视频配置已保存为队列草稿。', 'success');
      else showToast(isBusy ? '当前视频配置已加入队列。' : '当前视频配置已加入队列，正在开始生成。', 'success');
      changeQueue((queue) => appendVideoQueueItems(queue, [createVideoQueueItem(snapshot, { status })]));
    }
    if (openDialog) store.set({ isVideoQueueOpen: true });
    return true;
  }

  const addDrafts = (frames: readonly ImportedImage[]): void =>
    changeQueue((queue) =>
      appendVideoQueueItems(
        queue,
        frames.map((frame) => createVideoQueueItem(buildVideoQueueSnapshot(frame))),
      ),
    );

  function prepareVideoBatch(): void {
    const { firstFrames } = store.get();
    if (firstFrames.length === 0) return showVideoBlockReason('请先添加至少一张视频首帧。');
    addDrafts(firstFrames);
    store.set({ isVideoQueueOpen: true });
    showToast(`已准备 ${firstFrames.length} 个视频草稿，可逐项调整后统一开始。`, 'success');
  }

  function requestVideoGeneration(): void {
    if (!isUnblocked()) return;
    if (store.get().preferences.generation.confirmBeforeGeneration) store.set({ videoConfirmMode: 'single' });
    else enqueueVideoConfiguration('queued');
  }

  function requestVideoBatch(): void {
    const { firstFrames, preferences } = store.get();
    if (!isUnblocked(firstFrames[0], firstFrames.length)) return;
    if (preferences.generation.confirmBeforeGeneration) store.set({ videoConfirmMode: 'batch' });
    else prepareVideoBatch();
  }

  function confirmVideoGeneration(): void {
    const { videoConfirmMode } = store.get();
    store.set({ videoConfirmMode: null });
    if (videoConfirmMode === 'single') enqueueVideoConfiguration('queued');
    if (videoConfirmMode === 'batch') prepareVideoBatch();
  }

  async function addVideoQueueDrafts(): Promise<void> {
    try {
      const frames = await bridge.selectImages();
      if (frames.length === 0) return;
      addDrafts(frames);
      showToast(`已添加 ${frames.length} 个视频队列草稿。`, 'success');
    } catch (error) {
      showToast(errorMessage(error, '添加视频首帧任务失败。'), 'warn');
    }
  }

  /** The entry being edited waits: it would run with what it was before. */
  function startVideoDrafts(): void {
    const { videoQueue, editedVideoItemId } = store.get();
    const drafts = videoQueue.filter(({ id, status }) => status === 'draft' && id !== editedVideoItemId);
    const problems = drafts.flatMap((item) => validateVideoQueueItem(item) ?? []);
    const started = drafts.length - problems.length;
    if (started === 0) {
      return showToast(problems[0] ? `请先完善视频草稿：${problems[0]}` : '没有可以开始的视频草稿。', 'warn');
    }
    showToast(`已开始 ${started} 个视频队列项目。`, 'success');
    changeQueue((queue) => {
      const promoted = promoteReadyVideoDrafts(queue);
      return promoted.map((item, index) => (item.id === editedVideoItemId ? queue[index]! : item));
    });
  }

  function editVideoQueueItem(id: string): void {
    const item = store.get().videoQueue.find((candidate) => candidate.id === id);
    if (!item || item.status === 'running') return;
    if (id !== store.get().editedVideoItemId) {
      leaveEditedItem();
      statusBeforeEdit = item.status;
    }
    const { request, sourceImage, presetId } = item.snapshot;
    changeQueue((queue) => returnItemToDraft(queue, id));
    store.set(({ firstFrames }) => {
      const isKnown = firstFrames.some(({ sourceImagePath }) => sourceImagePath === sourceImage?.sourceImagePath);
      return {
        editedVideoItemId: id,
        isVideoQueueOpen: false,
        videoProviderId: request.providerId,
        videoModelId: request.modelId,
        videoPrompt: request.prompt,
        videoPresetId: presetId,
        videoAspectRatio: request.aspectRatio,
        videoDurationSeconds: request.durationSeconds,
        videoResolution: request.resolution,
        videoAudio: request.enableAudio ?? false,
        firstFrames: sourceImage && !isKnown ? [...firstFrames, cloneImportedImage(sourceImage)] : firstFrames,
        activeFirstFramePath: sourceImage?.sourceImagePath ?? null,
      };
    });
    showToast('已将视频队列项目载入工作台；修改后请保存。', 'success');
  }

  /** An entry whose editing ends without saving is what it was before. */
  function leaveEditedItem(): boolean {
    const { editedVideoItemId } = store.get();
    if (!editedVideoItemId) return false;
    changeQueue((queue) => restoreItemStatus(queue, editedVideoItemId, statusBeforeEdit));
    store.set({ editedVideoItemId: null });
    return true;
  }

  function cancelVideoQueueEdit(): void {
    if (leaveEditedItem()) showToast('已退出视频队列参数编辑。');
  }

  function removeVideoQueueItem(id: string): void {
    changeQueue((queue) => removeItem(queue, id));
    if (store.get().editedVideoItemId === id) store.set({ editedVideoItemId: null });
  }

  function retryQueueItem(id: string): void {
    const problem = findRetryProblem(store.get().videoQueue, id, store.get().historyJobs);
    if (problem) return showToast(problem, 'warn');
    showToast('该视频项目已重新加入队列。', 'success');
    changeQueue((queue) => retryVideoQueueItem(queue, id));
  }

  const changeQueueItemPrompt = (id: string, prompt: string): void =>
    changeQueue((queue) => updateVideoQueueItemPrompt(queue, id, prompt));
  const clearFinishedItems = (): void => changeQueue(clearFinishedVideoQueueItems);

  function addSessionVideoResults(results: VideoGenerationJob['results']): void {
    const paths = new Set(results.map(({ videoPath }) => videoPath));
    store.set(({ videoResults }) => ({
      videoResults: [...results, ...videoResults.filter(({ videoPath }) => !paths.has(videoPath))],
    }));
  }

  async function runVideoQueueItem({ id, snapshot }: VideoQueueItem, requestId: string): Promise<void> {
    const isSameUser = rememberUser({ store });
    try {
      tickContinuousGenerationReminder();
      await saveNow(); // after a crash the entry must not seem to be waiting, and be ordered again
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
      showToast('取消请求暂未完成，任务仍会继续同步，请稍后重试。', 'warn');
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
    const stopRunning = store.watch(
      ({ session, isGeneratingVideo, videoQueue }) => [session?.userId, isGeneratingVideo, videoQueue],
      () => void runQueue(),
    );
    const stopQuoting = watchQuote(store, {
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
    });
    return () => {
      stopRunning();
      stopQuoting();
    };
  }

  return {
    showVideoBlockReason,
    requestVideoGeneration,
    requestVideoBatch,
    confirmVideoGeneration,
    cancelVideoConfirm: () => store.set({ videoConfirmMode: null }),
    enqueueVideoConfiguration,
    addVideoQueueDrafts,
    startVideoDrafts,
    editVideoQueueItem,
    cancelVideoQueueEdit,
    removeVideoQueueItem,
    retryQueueItem,
    changeQueueItemPrompt,
    clearFinishedItems,
    cancelVideoGeneration,
    attachProgress,
    selectVideoTemplate,
    setVideoPrompt,
    selectVideoModel,
    setVideoDuration,
    start,
  };
}
