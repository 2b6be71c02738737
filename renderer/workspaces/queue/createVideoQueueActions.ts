/*
 * Takes the video settings held in the page's store, checks them, and hands them as snapshots to
 * the shared queue editing object, which adds or saves the entries. A generation request passes
 * through requestConfirmed, which either runs at once or parks a mode in the store until
 * confirmVideoGeneration picks it up. Editing goes the other way: the snapshot of an entry is
 * written back into the page's fields. The functions read the store anew at each step, because the
 * user can change the page between asking and confirming.
 */
import type { ImportedImage } from '../../../shared/records/images.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import type { PageCore } from '../../page/createPageCore.ts';
import { forSameUser } from '../../page/forSameUser.ts';
import { createSecondLook } from '../confirmation/createSecondLook.ts';
import { createQueueEditing } from './createQueueEditing.ts';
import {
  buildVideoGenerationRequest,
  deriveVideoWorkspace,
  findActiveFrame,
  isVideoRefusedByCloud,
  videoBlockReason,
} from '../deriveVideoWorkspace.ts';
import { cloneImportedImage } from '../../works/generationQueue.ts';
import type { VideoQueueSnapshot } from '../../works/queueRecords.ts';
import { videoQueueKind } from './queueKinds.ts';

/**
 * The prompt field has to carry this id, or showVideoBlockReason finds nothing to focus.
 */
export const videoPromptFieldId = 'video-generation-prompt';

const texts = {
  drafted: '当前视频配置已保存为队列草稿。',
  queued: '当前视频配置已加入队列。',
  starting: '当前视频配置已加入队列，正在开始生成。',
  saved: '视频队列参数已保存。',
  requeued: '视频队列参数已更新并恢复排队。',
  editingLeft: '已退出视频队列参数编辑。',
  retried: '该视频项目已重新加入队列。',
  noDrafts: '没有可以开始的视频草稿。',
  incomplete: '请先完善视频草稿：',
  started: (count: number): string => `已开始 ${count} 个视频队列项目。`,
};

/** Turns what is set up on the video page into queue entries, and changes those until they run. */
export function createVideoQueueActions(core: PageCore, loadQuote: () => Promise<void>) {
  const { store, bridge, notices } = core;
  const { showToast } = notices;
  const editing = createQueueEditing(core, videoQueueKind, texts);
  // The request is built from the store when the callback runs, not when the actions are created.
  const lookAgain = createSecondLook(core, loadQuote, () => buildVideoGenerationRequest(store.get()));

  function showVideoBlockReason(reason: string): void {
    showToast(reason, 'warn');
    // The field is recognised by a word inside the message, so rewording the block reasons can
    // silently end the focusing. The focus waits one frame, and a field that is not on the page is
    // passed over.
    if (reason.includes('提示词')) requestAnimationFrame(() => document.getElementById(videoPromptFieldId)?.focus());
  }

  /** Answers whether nothing is in the way; else the reason is shown. */
  function isUnblocked(frame?: ImportedImage, count?: number): boolean {
    const reason = videoBlockReason(store.get(), frame, count);
    if (reason) showVideoBlockReason(reason);
    return !reason;
  }

  // Also handed straight to map, which passes the index as a second argument. A second parameter
  // added here would receive that index. A frame left undefined falls back to the active one.
  function buildVideoQueueSnapshot(
    frame: ImportedImage | undefined = findActiveFrame(store.get()),
  ): VideoQueueSnapshot {
    const state = store.get();
    // Model name, cost and settlement mode come from the state alone, so the entries of one batch
    // share them and differ in their frame.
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
    // A draft may be incomplete and skips the check, except when the frame is unclear, as the
    // snapshot would then hold a picture the user may not have meant. A queued entry has to pass
    // in full.
    const { isFrameUnclear } = deriveVideoWorkspace(store.get());
    if ((status === 'queued' || isFrameUnclear) && !isUnblocked()) return false;
    editing.enqueue(buildVideoQueueSnapshot(), status, store.get().isGeneratingVideo);
    if (openDialog) store.set({ isVideoQueueOpen: true });
    return true;
  }

  function prepareVideoBatch(): void {
    const { firstFrames } = store.get();
    // An empty list ends here with a message, so addItems receives at least one snapshot.
    if (firstFrames.length === 0) return showVideoBlockReason('请先添加至少一张视频首帧。');
    editing.addItems(firstFrames.map(buildVideoQueueSnapshot));
    store.set({ isVideoQueueOpen: true });
    showToast(`已准备 ${firstFrames.length} 个视频草稿，可逐项调整后统一开始。`, 'success');
  }

  /** Asks first when the user's settings want it. */
  function requestConfirmed(mode: 'single' | 'batch', run: () => void, frame?: ImportedImage, count?: number): void {
    // Kept as a closure because it may run later, after the second look. It reads the store at
    // that moment, so a block that has gone by then no longer counts.
    const decide = (): void => {
      if (!isUnblocked(frame, count)) return;
      // The store keeps the mode but not the run callback, so confirmVideoGeneration has to repeat
      // what each mode stands for. A new mode needs a branch there too.
      if (store.get().preferences.generation.confirmBeforeGeneration) store.set({ videoConfirmMode: mode });
      else run();
    };
    // A refusal by the cloud may rest on old data, so it goes through lookAgain first; other
    // reasons are shown by decide directly.
    if (isVideoRefusedByCloud(store.get(), frame, count)) lookAgain(decide);
    else decide();
  }

  // The check runs twice on this path, in decide and again in enqueueVideoConfiguration, which
  // other callers reach without requestConfirmed.
  const requestVideoGeneration = (): void => requestConfirmed('single', () => enqueueVideoConfiguration('queued'));

  function requestVideoBatch(): void {
    const { firstFrames } = store.get();
    // The first frame stands for the whole batch and the count goes along: with three frames the
    // check sees frame one and the number 3.
    requestConfirmed('batch', prepareVideoBatch, firstFrames[0], firstFrames.length);
  }

  function confirmVideoGeneration(): void {
    const { videoConfirmMode } = store.get();
    // Cleared before acting, so the confirmation closes even when the entry is then refused. With
    // no mode pending neither branch runs.
    store.set({ videoConfirmMode: null });
    if (videoConfirmMode === 'single') enqueueVideoConfiguration('queued');
    if (videoConfirmMode === 'batch') prepareVideoBatch();
  }

  async function addVideoQueueDrafts(): Promise<void> {
    try {
      const frames = await forSameUser(core, bridge.selectImages());
      // An empty selection ends without a message, since nothing was added.
      if (frames.length === 0) return;
      // The chosen pictures take the prompt, model and other parameters set up on the page now.
      // Completeness is not checked at this point.
      editing.addItems(frames.map(buildVideoQueueSnapshot));
      showToast(`已添加 ${frames.length} 个视频队列草稿。`, 'success');
    } catch (error) {
      showToast(errorMessage(error, '添加视频首帧任务失败。'), 'warn');
    }
  }

  function editVideoQueueItem(id: string): void {
    const item = editing.beginEdit(id);
    if (!item) return;
    const { request, sourceImage, presetId } = item.snapshot;
    store.set(({ firstFrames }) => {
      // Frames are compared by path. A frame that is already listed is kept as it is, which avoids
      // a duplicate; otherwise a clone is appended, so the workspace and the entry do not share
      // one object.
      const isKnown = firstFrames.some(({ sourceImagePath }) => sourceImagePath === sourceImage?.sourceImagePath);
      return {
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

  return {
    ...editing,
    showVideoBlockReason,
    requestVideoGeneration,
    requestVideoBatch,
    confirmVideoGeneration,
    // Nothing has been queued while the confirmation is open, so clearing the mode is all there is
    // to undo.
    cancelVideoConfirm: () => store.set({ videoConfirmMode: null }),
    enqueueVideoConfiguration,
    addVideoQueueDrafts,
    startVideoDrafts: editing.startDrafts,
    editVideoQueueItem,
    cancelVideoQueueEdit: editing.cancelEdit,
    removeVideoQueueItem: editing.removeQueueItem,
  };
}
