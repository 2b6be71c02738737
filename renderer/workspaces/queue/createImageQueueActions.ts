/*
 * Turns the image page's settings into queue entries. The main path starts with a request, which
 * may look again at a cloud-related block, then checks the block reason, and either runs at once
 * or parks a mode in the store until the user confirms. Running means freezing the page state into
 * a snapshot and handing it to the shared queue editing, which orders it or keeps it as a draft.
 * State is read from the store again at each stage, because it can change while a dialog or file
 * picker is open. Editing goes the other way: an entry's snapshot is loaded back into the page.
 */
import type { ImageGenerationCapability } from '../../../shared/domesticImageModels.ts';
import type { ImportedImage } from '../../../shared/records/images.ts';
import type { GenerationConfirmMode } from '../../page/AppState.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import type { PageCore } from '../../page/createPageCore.ts';
import { forSameUser } from '../../page/forSameUser.ts';
import type { ImageInputs } from '../createImageInputs.ts';
import { createQueueEditing } from './createQueueEditing.ts';
import type { RatioAdaptation } from '../ratio-adaptation/createRatioAdaptation.ts';
import {
  buildImageGenerationRequest,
  deriveImageWorkspace,
  findActiveImage,
  isPromptRequired,
  listSentReferences,
} from '../deriveImageWorkspace.ts';
import {
  capabilityAfterProductImageAdded,
  capabilityInputKind,
  generationCapabilityOrder,
  resolveCapabilityForOutputCount,
} from '../../works/generationModes.ts';
import { isEdited } from '../../works/generationQueue.ts';
import { createSecondLook } from '../confirmation/createSecondLook.ts';
import {
  ensureNotBlocked,
  type ImageGenerationBlockReason,
  isCloudReason,
} from '../confirmation/imageGenerationBlockReason.ts';
import { imageEditingLeft } from './imageQueue.ts';
import { imageQueueKind } from './queueKinds.ts';
import type { ImageQueueSnapshot } from '../../works/queueRecords.ts';

/**
 * The prompt input has to carry this DOM id, or the focus after a missing-prompt refusal finds
 * nothing and is silently skipped.
 */
export const imagePromptFieldId = 'image-prompt';

const texts = {
  drafted: '当前配置已暂存；可以继续准备下一项，最后再统一开始。',
  queued: '当前配置已加入队列，会在前面的任务完成后自动生成。',
  starting: '当前配置已加入队列，正在开始生成。',
  saved: '队列项目的独立参数已保存。',
  requeued: '队列项目的独立参数已更新，并已恢复排队。',
  editingLeft: imageEditingLeft,
  retried: '该项目已重新加入队列。',
  noDrafts: '没有可以开始的队列草稿。',
  incomplete: '请先完善草稿：',
  // With five drafts of which three are ready, this gets 3 and 2. The entry being edited counts in
  // neither number.
  started: (count: number, left: number): string =>
    left > 0 ? `已开始 ${count} 项；另有 ${left} 个草稿等待补全。` : `已开始 ${count} 个待生成项目。`,
};

/** Turns what is set up on the image page into queue entries, and changes those until they run. */
export function createImageQueueActions(
  core: PageCore,
  { loadImageQueueSnapshot, selectOutputCount }: ImageInputs,
  { needsAiOutpaintConfirmation, requestAiOutpaintQuote }: RatioAdaptation,
  loadQuote: () => Promise<void>,
  forgetFailures: (jobId: string) => void,
) {
  const { store, bridge, notices } = core;
  const { showToast } = notices;
  const editing = createQueueEditing(core, imageQueueKind, texts, forgetFailures);
  // Passed as a function, so the request is built from the store as it is when called, not as it
  // was at setup.
  const lookAgain = createSecondLook(core, loadQuote, () => buildImageGenerationRequest(store.get()));

  function showBlockedReason({ code, message }: ImageGenerationBlockReason): void {
    showToast(message, 'warn');
    if (code !== 'prompt_missing') return;
    store.set({ configPanel: null });
    // Waits a frame so that the page can render without the panel before the field is looked up
    // and focused.
    requestAnimationFrame(() => document.getElementById(imagePromptFieldId)?.focus());
  }

  // Omitting the image, or passing undefined, means the active one. A caller that wants no photo
  // has to strip it from the result itself.
  function buildImageQueueSnapshot(
    image: ImportedImage | undefined = findActiveImage(store.get()),
    capabilityOverride?: ImageGenerationCapability,
  ): ImageQueueSnapshot {
    const state = store.get();
    const facts = deriveImageWorkspace(state);
    // Without capability-driven facts the override is ignored too. The kind is then undefined, so
    // the photo and the page's ratio mode are kept and no references are listed.
    const capability = facts.isCapabilityDriven ? (capabilityOverride ?? state.imageCapability) : undefined;
    const kind = capability && capabilityInputKind(capability);
    return {
      sourceImage: kind === 'text' ? null : (image ?? null),
      referenceImages: kind === 'multi_ref' ? listSentReferences(state) : [],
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
    const image = findActiveImage(store.get());
    const { isPhotoUnclear, blockReason } = deriveImageWorkspace(store.get());
    // A plain draft may be incomplete, since drafts are validated when they are started. Saving an
    // edited entry that was queued puts it back in line even if 'draft' is asked for, so it has to
    // pass the same checks as a new order.
    if (status === 'queued' || editing.isRequeuedWhenSaved() || isPhotoUnclear) {
      if (!ensureNotBlocked(blockReason, showBlockedReason)) return false;
      if (needsAiOutpaintConfirmation(image)) {
        // The quote is only requested here. The false answer means that nothing was added or
        // saved.
        void requestAiOutpaintQuote(image);
        return false;
      }
    }
    // The last argument only chooses between the "queued" and "starting" messages.
    editing.enqueue(buildImageQueueSnapshot(image), status, store.get().isGeneratingImages);
    if (openDialog) store.set({ isImageQueueOpen: true });
    return true;
  }

  function prepareMultiProductBatch(): void {
    const state = store.get();
    const { batchBlockReason, isTextMode } = deriveImageWorkspace(state);
    if (!ensureNotBlocked(batchBlockReason, showBlockedReason) || state.importedImages.length === 0) return;
    if (state.ratioAdaptationMode === 'ai-outpaint' && !isTextMode) {
      // Runs before anything is added, so the batch is added whole or not at all. If the second of
      // three photos needs a confirmation, its quote is requested and none of the three becomes an
      // entry.
      const next = state.importedImages.find(needsAiOutpaintConfirmation);
      if (next) {
        // An open entry would get it.
        if (!state.imageQueue.some(isEdited)) store.set({ activeImagePath: next.sourceImagePath });
        showToast('全部排队前需逐张确认 AI 扩图报价；正在准备下一张待适配商品图。', 'warn');
        void requestAiOutpaintQuote(next);
        return;
      }
    }
    // Added with the default status 'draft', so nothing is ordered until the user starts the
    // drafts.
    editing.addItems(state.importedImages.map((image) => buildImageQueueSnapshot(image)));
    store.set({ isImageQueueOpen: true });
    showToast(`已准备 ${state.importedImages.length} 个独立项目；可以逐项编辑提示词和参数，再统一开始。`, 'success');
  }

  /** Asks first when the user's settings want it. */
  function requestConfirmed(mode: GenerationConfirmMode, run: () => void): void {
    const readReason = (): ImageGenerationBlockReason | null => {
      const { blockReason, batchBlockReason } = deriveImageWorkspace(store.get());
      return mode === 'single_product' ? blockReason : batchBlockReason;
    };
    // Reads the reason anew, since a second look may have changed it.
    const decide = (): void => {
      if (!ensureNotBlocked(readReason(), showBlockedReason)) return;
      if (store.get().preferences.generation.confirmBeforeGeneration) store.set({ imageConfirmMode: mode });
      else run();
    };
    if (isCloudReason(readReason())) lookAgain(decide);
    else decide();
  }

  const requestImageGeneration = (): void =>
    requestConfirmed('single_product', () => enqueueImageConfiguration('queued'));
  const requestMultiProductBatch = (): void => requestConfirmed('multi_product_batch', prepareMultiProductBatch);

  function confirmImageGeneration(): void {
    const { imageConfirmMode } = store.get();
    // Cleared before running, so the dialog closes even if the action is then refused. Both
    // actions repeat their block checks, as the state may have changed meanwhile.
    store.set({ imageConfirmMode: null });
    if (imageConfirmMode === 'single_product') enqueueImageConfiguration('queued');
    if (imageConfirmMode === 'multi_product_batch') prepareMultiProductBatch();
  }

  async function addImageQueueDrafts(): Promise<void> {
    showToast('请选择要加入队列的商品图…');
    try {
      const images = await forSameUser(core, bridge.selectImages());
      if (images.length === 0) return showToast('已取消添加图片任务。');
      // Read after the picker has closed, so changes made in the meantime count.
      const { imageCapability, imageOutputCount, ratioAdaptationMode } = store.get();
      const capability =
        capabilityAfterProductImageAdded(imageCapability, imageOutputCount, generationCapabilityOrder) ??
        imageCapability;
      const isOutpaintMode = ratioAdaptationMode === 'ai-outpaint';
      editing.addItems(
        images.map((image) => {
          const snapshot = buildImageQueueSnapshot(image, capability);
          // An outpaint price has been confirmed for none of these new photos, so their entries
          // start without it. The page's own setting stays.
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
    // Leaves the key out entirely instead of setting it to undefined. The active photo's data may
    // be in this request, because an undefined image falls back to it, so the path and brief are
    // blanked below.
    const { referenceImagePaths: _none, ...request } = snapshot.request;
    editing.addItems([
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

  function editImageQueueItem(id: string): void {
    // Has to come first: it closes another open edit and answers undefined for an entry that is
    // running or being stopped, which must not replace what is on the page.
    const item = editing.beginEdit(id);
    if (!item) return;
    loadImageQueueSnapshot(item.snapshot);
    const { snapshot, status, resultCount = 0 } = item;
    // The entry was read before it became a draft, so 'partial' is still visible on first opening.
    // With four ordered and one made, three are selected. This follows the loading, which brings
    // in the snapshot's full count.
    if (status === 'partial') selectOutputCount(snapshot.request.outputCount - resultCount); // the others are paid
    store.set({ isImageQueueOpen: false });
    showToast('已把该队列项的全部参数载入编辑区；修改后请保存队列项。', 'success');
  }

  // The spread also exposes beginEdit, which loads nothing into the page; editImageQueueItem does
  // both.
  return {
    ...editing,
    requestImageGeneration,
    requestMultiProductBatch,
    confirmImageGeneration,
    cancelImageConfirm: () => store.set({ imageConfirmMode: null }),
    enqueueImageConfiguration,
    addImageQueueDrafts,
    addTextToImageDraft,
    startImageDrafts: editing.startDrafts,
    editImageQueueItem,
    cancelImageQueueEdit: editing.cancelEdit,
    removeImageQueueItem: editing.removeQueueItem,
  };
}
