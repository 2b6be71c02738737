/*
 * Freezes the image page's settings into queue entries and carries later changes to those entries
 * into the store. A request to generate passes the block check and, if the user wants it, a
 * confirmation, before snapshots are built and appended. Editing goes the other way: an entry's
 * snapshot is loaded onto the page, and saving writes a new snapshot over the old one. The id of
 * the edited entry lives in the store but its former status in a variable here, so both must be
 * kept in step. Drafts may be incomplete; they are checked when they are started.
 */
import type { ImageGenerationCapability } from '../../shared/domesticImageModels.ts';
import type { ImportedImage } from '../../shared/records/images.ts';
import type { GenerationConfirmMode } from '../app-shell/AppState.ts';
import type { Notices } from '../app-shell/createNotices.ts';
import { errorMessage } from '../app-shell/errorMessage.ts';
import type { PageContext } from '../app-shell/PageContext.ts';
import type { ImageInputs } from './createImageInputs.ts';
import type { RatioAdaptation } from './createRatioAdaptation.ts';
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
import {
  findRetryProblem,
  hasActiveItems,
  isReplaceable,
  removeItem,
  restoreItemStatus,
  returnItemToDraft,
  uneditableNotice,
} from './generationQueue.ts';
import { ensureNotBlocked, type ImageGenerationBlockReason } from './imageGenerationBlockReason.ts';
import {
  appendImageQueueItems,
  clearFinishedImageQueueItems,
  createImageQueueItem,
  promoteReadyImageDrafts,
  replaceImageQueueItemSnapshot,
  retryImageQueueItem,
  updateImageQueueItemPrompt,
  validateImageQueueItem,
} from './imageQueue.ts';
import type { GenerationQueueStatus, ImageQueueItem, ImageQueueSnapshot } from './queueRecords.ts';

/**
 * The prompt field must carry this id for showBlockedReason to find it; if no element has it, the
 * focus step does nothing.
 */
export const imagePromptFieldId = 'image-prompt';

/** Turns what is set up on the image page into queue entries, and changes those until they run. */
export function createImageQueueActions(
  { store, bridge }: PageContext,
  { showToast }: Notices,
  { loadImageQueueSnapshot }: ImageInputs,
  { needsAiOutpaintConfirmation, requestAiOutpaintQuote }: RatioAdaptation,
  /** Whether the runner still waits for an answer about this entry, whatever its status. */
  isHeld: (id: string) => boolean,
) {
  /** What the edited entry was before its editing began. */
  let statusBeforeEdit: GenerationQueueStatus = 'draft';

  /** May start the next entry at once, which says so: what else is to be said comes before. */
  const changeQueue = (change: (queue: ImageQueueItem[]) => ImageQueueItem[]): void =>
    store.set(({ imageQueue }) => ({ imageQueue: change(imageQueue) }));

  function showBlockedReason({ code, message }: ImageGenerationBlockReason): void {
    showToast(message, 'warn');
    // Only a missing prompt has a field to lead the user to. The panel is closed first and the
    // focus waits for the next frame, so that the page can be drawn without the panel before the
    // field is looked up.
    if (code !== 'prompt_missing') return;
    store.set({ configPanel: null });
    requestAnimationFrame(() => document.getElementById(imagePromptFieldId)?.focus());
  }

  // Leaving the image out, or passing undefined, means the active photo, not no photo. A caller
  // that wants none has to clear it in the result, as addTextToImageDraft does.
  function buildImageQueueSnapshot(
    image: ImportedImage | undefined = findActiveImage(store.get()),
    capabilityOverride?: ImageGenerationCapability,
  ): ImageQueueSnapshot {
    const state = store.get();
    const facts = deriveImageWorkspace(state);
    // For a model that isn't driven by capabilities the override is ignored and kind stays
    // undefined: the photo is kept and no reference images are frozen.
    const capability = facts.isCapabilityDriven ? (capabilityOverride ?? state.imageCapability) : undefined;
    const kind = capability && capabilityInputKind(capability);
    // A text mode freezes neither photo nor ratio adaptation, even while the page still shows
    // both. Reference images go along for multi_ref alone, so leftovers of another mode don't
    // enter the entry.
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
    // An entry that was queued before its editing goes back to the queue even when it is saved as
    // a draft. It therefore has to pass the same checks as a new queued one.
    const isRequeued = editedImageItemId !== null && statusBeforeEdit === 'queued';
    const image = findActiveImage(store.get());
    if (status === 'queued' || isRequeued) {
      if (!ensureNotBlocked(deriveImageWorkspace(store.get()).blockReason, showBlockedReason)) return false;
      // The quote is asked for without waiting, and the answer is false at once: nothing has been
      // queued or saved, and the configuration must be submitted again after the user has
      // confirmed.
      if (needsAiOutpaintConfirmation(image)) {
        void requestAiOutpaintQuote(image);
        return false;
      }
    }
    const snapshot = buildImageQueueSnapshot(image);
    if (editedImageItemId) {
      // Editing ends here even if the entry turns out not to be replaceable. The settings then
      // stay on the page, and the next call adds them as a new entry.
      store.set({ editedImageItemId: null });
      if (!isReplaceable(imageQueue, editedImageItemId)) {
        showToast(uneditableNotice, 'warn');
        return false;
      }
      // For example, an entry that was queued, then edited and saved with status draft, comes out
      // as queued; one that was a draft takes the status asked for.
      const newStatus = isRequeued ? 'queued' : status;
      if (newStatus === 'queued') showToast('队列项目的独立参数已更新，并已恢复排队。', 'success');
      else showToast('队列项目的独立参数已保存。', 'success');
      changeQueue((queue) => replaceImageQueueItemSnapshot(queue, editedImageItemId, snapshot, newStatus));
    } else {
      // Decides the wording alone; the entry is appended in the same way whether or not something
      // is running.
      const isBusy = store.get().isGeneratingImages || hasActiveItems(imageQueue);
      if (status === 'draft') showToast('当前配置已暂存；可以继续准备下一项，最后再统一开始。', 'success');
      else if (isBusy) showToast('当前配置已加入队列，会在前面的任务完成后自动生成。', 'success');
      else showToast('当前配置已加入队列，正在开始生成。', 'success');
      changeQueue((queue) => appendImageQueueItems(queue, [createImageQueueItem(snapshot, { status })]));
    }
    // Unless the caller says otherwise, the dialog opens for drafts and stays as it is for queued
    // entries.
    if (openDialog) store.set({ isImageQueueOpen: true });
    return true;
  }

  function prepareMultiProductBatch(): void {
    const state = store.get();
    const { batchBlockReason, isTextMode } = deriveImageWorkspace(state);
    // Checked again although requestMultiProductBatch has done so, because the confirmation dialog
    // may lie between the two and the page can have changed.
    if (!ensureNotBlocked(batchBlockReason, showBlockedReason) || state.importedImages.length === 0) return;
    if (state.ratioAdaptationMode === 'ai-outpaint' && !isTextMode) {
      // Quotes are confirmed photo by photo. If the second of three still needs one, it becomes
      // the active photo, its quote is requested and no entry is added, not even for the first.
      // The batch has to be asked for again until no photo is left waiting.
      const next = state.importedImages.find(needsAiOutpaintConfirmation);
      if (next) {
        store.set({ activeImagePath: next.sourceImagePath });
        showToast('全部排队前需逐张确认 AI 扩图报价；正在准备下一张待适配商品图。', 'warn');
        void requestAiOutpaintQuote(next);
        return;
      }
    }
    // The entries share the page's settings and differ in their photo. The wrapping arrow matters:
    // handed to map directly, buildImageQueueSnapshot would receive the index as its
    // capabilityOverride.
    addDrafts(state.importedImages.map((image) => buildImageQueueSnapshot(image)));
    store.set({ isImageQueueOpen: true });
    showToast(`已准备 ${state.importedImages.length} 个独立项目；可以逐项编辑提示词和参数，再统一开始。`, 'success');
  }

  // Appends all snapshots in one queue change. No status is given, so createImageQueueItem's own
  // default applies.
  const addDrafts = (snapshots: ImageQueueSnapshot[]): void =>
    changeQueue((queue) =>
      appendImageQueueItems(
        queue,
        snapshots.map((snapshot) => createImageQueueItem(snapshot)),
      ),
    );

  /** Asks first when the user's settings want it. */
  function requestConfirmed(mode: GenerationConfirmMode, run: () => void): void {
    // Only the mode is remembered while the dialog is open, not the run function.
    // confirmImageGeneration turns the mode back into the action, so a new mode needs a branch
    // there as well.
    if (store.get().preferences.generation.confirmBeforeGeneration) store.set({ imageConfirmMode: mode });
    else run();
  }

  function requestImageGeneration(): void {
    const { blockReason } = deriveImageWorkspace(store.get());
    // Asked before the dialog, so that the user isn't made to confirm something that can't start.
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
    // Cleared before the work begins: the dialog closes, and a second confirmation finds null and
    // does nothing.
    store.set({ imageConfirmMode: null });
    if (imageConfirmMode === 'single_product') enqueueImageConfiguration('queued');
    if (imageConfirmMode === 'multi_product_batch') prepareMultiProductBatch();
  }

  async function addImageQueueDrafts(): Promise<void> {
    showToast('请选择要加入队列的商品图…');
    try {
      const images = await bridge.selectImages();
      if (images.length === 0) return showToast('已取消添加图片任务。');
      // Read after the file dialog, so that changes made on the page in the meantime count.
      const { imageCapability, imageOutputCount, ratioAdaptationMode } = store.get();
      // A text mode would leave the photo out of the snapshot, so a mode that uses it is looked
      // for. It goes into these drafts only; the page keeps its own mode.
      const capability =
        capabilityAfterProductImageAdded(imageCapability, imageOutputCount, generationCapabilityOrder) ??
        imageCapability;
      const isOutpaintMode = ratioAdaptationMode === 'ai-outpaint';
      addDrafts(
        images.map((image) => {
          const snapshot = buildImageQueueSnapshot(image, capability);
          // AI outpainting needs a confirmed quote for each photo, and these photos have none, so
          // their drafts start without adaptation.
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
    // The key is taken out of the request altogether. The snapshot was built with the active photo
    // as its default, so photo path and prompt are emptied below too, and the user writes the
    // prompt in the entry itself.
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
    // A draft without a problem adds nothing to the list, so its length is the number of
    // incomplete drafts. With five drafts and two problems, three are started and two are reported
    // as left.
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
    // The whole queue is promoted, then the edited entry is put back from the queue before the
    // change. This looks it up by index, so promoteReadyImageDrafts has to keep order and length.
    changeQueue((queue) => {
      const promoted = promoteReadyImageDrafts(queue);
      return promoted.map((item, index) => (item.id === editedImageItemId ? queue[index]! : item));
    });
  }

  /** Gives the entry being edited its former status back. */
  function leaveEditedItem(): void {
    const { editedImageItemId } = store.get();
    if (!editedImageItemId) return;
    // Goes before the status is restored, because an entry that becomes queued again may start at
    // once and must no longer count as edited by then.
    store.set({ editedImageItemId: null });
    changeQueue((queue) => restoreItemStatus(queue, editedImageItemId, statusBeforeEdit));
  }

  function editImageQueueItem(id: string): void {
    const item = store.get().imageQueue.find((candidate) => candidate.id === id);
    if (!item || item.status === 'running' || isHeld(id)) return;
    // The entry edited so far gets its status back before statusBeforeEdit is overwritten; the
    // other way round it would receive the new entry's status. Opening the same entry again skips
    // both steps, since its status is draft by now and the one remembered is the true one.
    if (id !== store.get().editedImageItemId) {
      leaveEditedItem();
      statusBeforeEdit = item.status;
    }
    // As a draft the entry can't be started from the queue with its old snapshot while the user
    // works on it.
    changeQueue((queue) => returnItemToDraft(queue, id));
    loadImageQueueSnapshot(item.snapshot);
    store.set({ editedImageItemId: id, isImageQueueOpen: false });
    showToast('已把该队列项的全部参数载入编辑区；修改后请保存队列项。', 'success');
  }

  // The snapshot was not touched during editing, so restoring the status is enough. The loaded
  // settings stay on the page.
  function cancelImageQueueEdit(): void {
    if (store.get().editedImageItemId) showToast('已退出队列参数编辑；原队列快照保持不变。');
    leaveEditedItem();
  }

  function removeImageQueueItem(id: string): void {
    changeQueue((queue) => removeItem(queue, id));
    // Without this, the next save would aim at an entry that is gone instead of adding a new one.
    if (store.get().editedImageItemId === id) store.set({ editedImageItemId: null });
  }

  function retryQueueItem(id: string): void {
    // The history is consulted too, so a retry can be refused because of an earlier job and not
    // just because of the entry.
    const problem = findRetryProblem(store.get().imageQueue, id, store.get().historyJobs);
    if (problem) return showToast(problem, 'warn');
    showToast('该项目已重新加入队列。', 'success');
    changeQueue((queue) => retryImageQueueItem(queue, id));
  }

  // Changes the entry in the queue directly; the page's prompt and the editing state are not
  // involved.
  const changeQueueItemPrompt = (id: string, prompt: string): void =>
    changeQueue((queue) => updateImageQueueItemPrompt(queue, id, prompt));
  const clearFinishedItems = (): void => changeQueue(clearFinishedImageQueueItems);

  return {
    showBlockedReason,
    requestImageGeneration,
    requestMultiProductBatch,
    confirmImageGeneration,
    // Nothing has been queued while the dialog is open, so closing it is all there is to undo.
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
  };
}
