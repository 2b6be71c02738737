/*
 * Works out from the page state which video can be made, what it costs and what stands in the way.
 * `deriveVideoWorkspace` finds the model, fits ratio and duration to it and combines this with the
 * stored quote and the wallet. The request builder and the block reasons start from its result, so
 * the order uses the same fitted ratio and duration as the page. Reasons are tested in two stages,
 * first what the user has to set up and then the quote and the balance.
 */
import type { VideoGenerationJob, VideoGenerationRequest } from '../../shared/records/generation.ts';
import type { ImportedImage } from '../../shared/records/images.ts';
import type { ManagedVideoModel, VideoSettlementMode } from '../../shared/records/models.ts';
import { firstFrameRatio } from '../../shared/videoModelCatalogue.ts';
import { findBalance, canPay } from '../page/walletPoints.ts';
import type { AppState } from '../page/AppState.ts';
import { uiTexts } from '../ui/uiTexts.ts';
import { videoModelDisplayName } from '../works/displayNames.ts';
import { lacksChosenPhoto, listFailedVideoJobs } from '../works/generationQueue.ts';
import { jobErrorKey } from '../works/jobRecords.ts';
import { resolveVideoAspectRatio, serverManagedVideoModels, snapVideoDuration } from '../works/workspaceValues.ts';

interface VideoWorkspaceFacts {
  modelOptions: ManagedVideoModel[];
  model: ManagedVideoModel | undefined;
  modelName: string;
  activeFrame: ImportedImage | undefined;
  /**
   * Blocks a single video but not a batch.
   */
  isFrameUnclear: boolean;
  aspectRatioOptions: readonly string[];
  aspectRatio: string;
  durationSeconds: number;
  /**
   * Points for one video, and 0 while there is no quote.
   */
  cost: number;
  settlementMode: VideoSettlementMode;
  /** Null while it isn't known. */
  balance: number | null;
  /**
   * Also false when fetching the quote has failed, because `setupWarning` then holds that error.
   */
  isModelReady: boolean;
  /** Why the model can't be used now; empty when it can. */
  setupWarning: string;
  canGenerate: boolean;
  canBatchGenerate: boolean;
}

/**
 * Falls back to the first frame when the active path matches none; undefined only for an empty
 * list.
 */
export const findActiveFrame = ({ firstFrames, activeFirstFramePath }: AppState): ImportedImage | undefined =>
  firstFrames.find(({ sourceImagePath }) => sourceImagePath === activeFirstFramePath) ?? firstFrames[0];

/**
 * The chosen ids are searched in the whole catalogue, the fallback only among the server-managed
 * models. The model found can therefore differ from the ids in the state.
 */
export function findVideoModel(state: AppState): ManagedVideoModel | undefined {
  const { managedVideoModels, videoProviderId, videoModelId } = state;
  const chosen = managedVideoModels.find(
    ({ providerId, modelId }) => providerId === videoProviderId && modelId === videoModelId,
  );
  return chosen ?? serverManagedVideoModels(managedVideoModels)[0];
}

/** The ratio to ask a model for: some only follow the picture that the video begins with. */
export const fitVideoRatio = (model: ManagedVideoModel | undefined, ratio: string): string =>
  model?.aspectRatioMode === 'source' ? firstFrameRatio : resolveVideoAspectRatio(model, ratio);

/** Everything that the video page shows or tests of what is set up on it. */
export function deriveVideoWorkspace(state: AppState): VideoWorkspaceFacts {
  const model = findVideoModel(state);
  const { value: quote, isLoading, error } = state.videoQuote;
  const cost = quote?.estimatedPoints ?? 0;
  const balance = findBalance(state.wallet);
  const activeFrame = findActiveFrame(state);
  const isFrameUnclear = lacksChosenPhoto(state.videoQueue, state.firstFrames, state.activeFirstFramePath);
  // The order decides which text is seen: a missing or unsuitable model first, then a disabled
  // one, and the quote error only for a model that could be used. With `||` an empty reason is
  // replaced too.
  const setupWarning = !model?.supportsImageToVideo
    ? uiTexts.videoUnsupported
    : model.enabled
      ? error
      : model.disabledReason || '所选视频模型暂未开放。';
  const isModelReady = model !== undefined && setupWarning === '';
  // What a single video and a batch have in common. `!isLoading` keeps a price that is being
  // fetched again from being used, even if an older quote is still stored.
  const canGenerate =
    activeFrame !== undefined &&
    state.videoPrompt.trim() !== '' &&
    isModelReady &&
    quote !== null &&
    !isLoading &&
    canPay(balance, cost);
  // The batch flag leaves `isFrameUnclear` out because a batch takes every frame. Its balance has
  // to cover them all: at 40 points each, three frames need 120. The settlement mode of the quote
  // wins over that of the model.
  return {
    modelOptions: serverManagedVideoModels(state.managedVideoModels),
    model,
    modelName: model?.displayName ?? videoModelDisplayName(state.videoProviderId, state.videoModelId),
    activeFrame,
    isFrameUnclear,
    aspectRatioOptions: model?.aspectRatioMode === 'source' ? [firstFrameRatio] : (model?.aspectRatios ?? []),
    aspectRatio: fitVideoRatio(model, state.videoAspectRatio),
    durationSeconds: snapVideoDuration(model, state.videoDurationSeconds),
    cost,
    settlementMode: quote?.settlementMode ?? model?.settlementMode ?? 'duration_seconds',
    balance,
    isModelReady,
    setupWarning,
    canGenerate: canGenerate && !isFrameUnclear,
    canBatchGenerate: canGenerate && canPay(balance, cost * state.firstFrames.length),
  };
}

/** What the user still has to set up, or none. */
function videoSetupReason(state: AppState, frame: ImportedImage | undefined): string | undefined {
  // A frame passed in skips both tests of the page's own frames, so a caller that handles a given
  // picture isn't stopped by an unclear choice.
  const { model, setupWarning, activeFrame, isFrameUnclear } = deriveVideoWorkspace(state);
  if (!frame && !activeFrame) return '请先添加一张视频首帧。';
  if (!frame && isFrameUnclear) return uiTexts.choosePhoto;
  if (!state.videoPrompt.trim()) return '请先填写视频生成提示词。';
  // Tests the model's flags rather than `isModelReady`, which a failed quote would also turn
  // false. A quote error is thus not a matter of setup and is left to `videoBlockReason`.
  if (!model?.enabled || !model.supportsImageToVideo) return setupWarning || uiTexts.videoUnsupported;
  return undefined;
}

/** The first reason why `count` videos can't be made now, or none. */
export function videoBlockReason(state: AppState, frame?: ImportedImage, count = 1): string | undefined {
  const { cost, balance } = deriveVideoWorkspace(state);
  const { value: quote, isLoading, error } = state.videoQuote;
  const setupReason = videoSetupReason(state, frame);
  // Setup comes first because a quote says little until frame, prompt and model are in place.
  if (setupReason) return setupReason;
  if (isLoading) return '正在获取视频生成报价，请稍候。';
  // Reached only when nothing is loading, so a missing quote is a failure here and not a wait.
  if (!quote) return error || '当前无法获取视频生成报价。';
  // A count below 1 is priced as one video. At 40 points, a count of 3 needs 120 and a count of 0
  // needs 40.
  return canPay(balance, cost * Math.max(1, count)) ? undefined : uiTexts.insufficientBalance;
}

/** Whether the reason rests on what the cloud has said, and may have been overtaken. */
export const isVideoRefusedByCloud = (state: AppState, frame?: ImportedImage, count = 1): boolean =>
  !state.videoQuote.isLoading && !videoSetupReason(state, frame) && videoBlockReason(state, frame, count) !== undefined;

/** The request for what is set up on the page now. Its key is made when it runs. */
export function buildVideoGenerationRequest(
  state: AppState,
  frame: ImportedImage | undefined = findActiveFrame(state),
): Omit<VideoGenerationRequest, 'idempotencyKey'> {
  const { model, aspectRatio, durationSeconds } = deriveVideoWorkspace(state);
  // Only a 'selectable' model follows the user's switch; 'model_native' sends true whatever it
  // says. Without a model the mode counts as 'none' and gives false.
  const audio = { model_native: true, selectable: state.videoAudio, none: false };
  return {
    sourceImagePath: frame?.sourceImagePath ?? '',
    providerId: state.videoProviderId,
    modelId: state.videoModelId,
    prompt: state.videoPrompt.trim(),
    aspectRatio,
    durationSeconds,
    resolution: state.videoResolution as VideoGenerationRequest['resolution'],
    watermark: false,
    enableAudio: audio[model?.audioMode ?? 'none'],
  };
}

/**
 * The key has to be built just as it was when the failure was dismissed, or the failure would show
 * again.
 */
export const listVisibleVideoFailures = (state: AppState): VideoGenerationJob[] =>
  listFailedVideoJobs(state).filter((job) => !state.dismissedFailureKeys.has(jobErrorKey(job, 0)));

/**
 * Dismissing hides a video by its path; the result itself stays in the state.
 */
export const listVisibleVideos = ({ videoResults, dismissedVideoPaths }: AppState): AppState['videoResults'] =>
  videoResults.filter(({ videoPath }) => !dismissedVideoPaths.has(videoPath));

/** Changes exactly when other videos are to be seen. */
export const signVisibleVideos = (state: AppState): string =>
  listVisibleVideos(state)
    .map(({ videoPath }) => videoPath)
    .join('|');
