/*
 * Links the video part of the page to the store and the bridge. A queue runner receives callbacks
 * that price, send, show and report the job of an entry, while a quote watch writes the price of
 * what is set up on the page to `videoQuote`. Both read the same store, so the state holds the
 * running request id and job id that cancelling and progress events look up. The returned `start`
 * sets both going and gives back one function that stops them.
 */
import { getVideoPromptPreset } from '../../shared/videoPromptPresets.ts';
import type { VideoGenerationJob, VideoGenerationResult, VideoProgress } from '../../shared/records/generation.ts';
import type { ManagedVideoModel } from '../../shared/records/models.ts';
import type { PageCore } from '../page/createPageCore.ts';
import { uiTexts } from '../ui/uiTexts.ts';
import { combineStops } from '../utils/combineStops.ts';
import type { VideoQueueItem } from '../works/queueRecords.ts';
import { snapVideoDuration } from '../works/workspaceValues.ts';
import { buildVideoQuoteRequest } from './confirmation/buildQuoteRequests.ts';
import { createQuoteWatch } from './confirmation/createQuoteWatch.ts';
import { buildVideoGenerationRequest, deriveVideoWorkspace, findVideoModel } from './deriveVideoWorkspace.ts';
import { failedCancelNotice } from './queue/createQueueEditing.ts';
import { createQueueRunner } from './queue/createQueueRunner.ts';
import { createVideoQueueActions } from './queue/createVideoQueueActions.ts';
import { videoQueueKind } from './queue/queueKinds.ts';
import { attachVideoQueueJobId } from './queue/videoQueue.ts';
import type { ResultExports } from './results/createResultExports.ts';

export type VideoGeneration = ReturnType<typeof createVideoGeneration>;

/** Runs the entries of the video queue one by one, beside the queue of the pictures. */
export function createVideoGeneration(core: PageCore, { autoExportVideoJob }: ResultExports) {
  const { store, bridge, notices } = core;
  const { loadHistory } = core.status;
  const { showToast, notifyVideoJobOutcome } = notices;
  const runner = createQueueRunner<VideoQueueItem, VideoGenerationJob>(core, videoQueueKind, {
    // All three fields come from one key and job id, so `isGeneratingVideo` can't disagree with
    // `currentVideoRequestId`. A null key means that nothing runs.
    describeRun: (key, jobId) => ({
      isGeneratingVideo: key !== null,
      currentVideoRequestId: key,
      currentVideoJobId: jobId,
    }),
    clearedProgress: { videoProgress: null },
    // Prices the model named in the entry's stored request, which may differ from the one now
    // chosen on the page. The result is undefined when the catalogue lacks that model even after
    // loading it.
    readPrice: async ({ snapshot: { request } }) => {
      const isOrdered = ({ providerId, modelId }: ManagedVideoModel): boolean =>
        providerId === request.providerId && modelId === request.modelId;
      // A function rather than a value: the second call has to read the store again after the
      // `await`, since a result kept from before the load would still be undefined.
      const findModel = () => store.get().managedVideoModels.find(isOrdered);
      if (!findModel()) await core.status.loadCatalogue('managedVideoModels'); // the page has just been opened
      const model = findModel();
      return model && (await bridge.quoteManagedVideoJob(buildVideoQuoteRequest(request, model))).estimatedPoints;
    },
    prepareRequest: async ({ snapshot }) => snapshot.request,
    generate: bridge.generateProductVideo,
    showWorks: addSessionVideoResults,
    showAsLast: (job) => store.set({ activeVideoJob: job }),
    exportWorks: autoExportVideoJob,
    notifyOutcome: notifyVideoJobOutcome,
    // A status other than completed or canceled gives a warning with the job's own message, or the
    // fixed text when that message is null or undefined.
    describeOutcome: ({ status, errorMessage: failure }) => {
      if (status === 'completed') return [uiTexts.videoComplete, 'success'];
      return status === 'canceled' ? [uiTexts.canceled, 'normal'] : [failure ?? '视频任务部分完成。', 'warn'];
    },
    describeFailure: (text, itemId) => ({ text, noticeId: `video:queue:failed:${itemId}`, title: uiTexts.videoFailed }),
    texts: { failed: uiTexts.videoFailed, refused: '视频队列项目未提交', started: '正在生成视频队列' },
  });

  const quoteWatch = createQuoteWatch(store, {
    // What the price depends on. Ratio and duration are the fitted ones, so two raw settings that
    // end in the same fitted value give the same inputs.
    listInputs: (state) => {
      const { aspectRatio, durationSeconds } = deriveVideoWorkspace(state);
      return [state.session?.userId, findVideoModel(state), aspectRatio, durationSeconds, state.videoResolution];
    },
    // Null means that there is nothing to ask: without a session or an enabled model the bridge
    // isn't called.
    fetchQuote: (state) => {
      const model = findVideoModel(state);
      if (!state.session || !model?.enabled) return null;
      return bridge.quoteManagedVideoJob(buildVideoQuoteRequest(buildVideoGenerationRequest(state), model));
    },
    keep: (videoQuote) => store.set({ videoQuote }),
    failure: '无法获取视频生成报价。',
  });

  // Puts the new videos first and drops older entries with the same path, so a job shown twice
  // doesn't repeat its videos. With [a, b] stored, the results [b, c] give [b, c, a].
  function addSessionVideoResults(_job: VideoGenerationJob, results: readonly VideoGenerationResult[]): void {
    const paths = new Set(results.map(({ videoPath }) => videoPath));
    store.set(({ videoResults }) => ({
      videoResults: [...results, ...videoResults.filter(({ videoPath }) => !paths.has(videoPath))],
    }));
  }

  // Prefers the request id, which can exist before the job id is known. A failing bridge call and
  // a failing history load both end in the same notice, so that notice doesn't prove that the
  // cancel request was refused.
  async function cancelVideoGeneration(): Promise<void> {
    const { currentVideoRequestId: requestId, currentVideoJobId: jobId } = store.get();
    if (!requestId && !jobId) return;
    showToast(uiTexts.canceling);
    try {
      // The `!` holds because the check above has returned when both ids are missing.
      const job = requestId ? await bridge.cancelVideoRequest(requestId) : await bridge.cancelVideoJob(jobId!);
      await loadHistory(); // once the stop is stored, the next entry begins
      // A missing job or some other status falls to the last branch: the stop is asked for but not
      // confirmed.
      if (job?.status === 'canceled') showToast(uiTexts.canceled);
      else if (job?.status === 'failed') showToast('本地任务记录已删除，已停止同步显示。', 'warn');
      else showToast('已记录取消请求，正在等待云端确认。', 'warn');
    } catch {
      showToast(failedCancelNotice, 'warn');
    }
  }

  /** Names the job of the running entry as soon as it is known. */
  function attachProgress({ requestId, jobId }: VideoProgress): void {
    // Progress without a request id, or with one that no queue entry carries, is ignored.
    const item = requestId && store.get().videoQueue.find((candidate) => candidate.requestId === requestId);
    // Progress can arrive repeatedly for one job; the comparison avoids a queue change when the id
    // is already stored.
    if (item && item.jobId !== jobId)
      runner.changeQueue((queue) => attachVideoQueueJobId(queue, item.id, requestId, jobId));
  }

  // A preset with an empty prompt changes only the preset id and leaves the text already written.
  function selectVideoTemplate(presetId: string): void {
    const { prompt } = getVideoPromptPreset(presetId);
    store.set({ videoPresetId: presetId, ...(prompt && { videoPrompt: prompt }) });
  }

  // Text set by hand no longer belongs to a preset, so both fields change in one write and the
  // preset id can't stay on a template whose text was altered.
  const setVideoPrompt = (videoPrompt: string): void => store.set({ videoPrompt, videoPresetId: 'custom' });
  const selectVideoModel = ({ providerId, modelId }: Pick<ManagedVideoModel, 'providerId' | 'modelId'>): void =>
    store.set({ videoProviderId: providerId, videoModelId: modelId });
  // The model is looked up inside the update, so the duration is fitted to the model of the very
  // state that is being changed.
  const setVideoDuration = (seconds: number): void =>
    store.set((state) => ({ videoDurationSeconds: snapVideoDuration(findVideoModel(state), seconds) }));

  function start(): () => void {
    return combineStops(runner.start(), quoteWatch.start());
  }

  return {
    ...createVideoQueueActions(core, quoteWatch.load),
    cancelVideoGeneration,
    attachProgress,
    selectVideoTemplate,
    setVideoPrompt,
    selectVideoModel,
    setVideoDuration,
    start,
  };
}
