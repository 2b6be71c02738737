/*
 * Brings the picture that a generation sends into the wanted aspect ratio, and can undo it.
 * Adapted copies sit in the store's `ratioAdaptedImages`, under a key made of source path, ratio
 * and mode, so a lookup must use the same three values as the write. `prepareRatioAdaptation`
 * decides: it hands back the original, an earlier copy, or a new free one from `extendBackground`.
 * A paid copy is only looked up there; asking for one starts with the quote in
 * `applyRatioAdaptation`.
 */
import { matchesAspectRatio } from '../../../shared/aspectRatio.ts';
import type { ImageGenerationCapability } from '../../../shared/domesticImageModels.ts';
import type { ImportedImage } from '../../../shared/records/images.ts';
import { succeeds } from '../../../shared/succeeds.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import type { PageCore } from '../../page/createPageCore.ts';
import { createOutpaintOrders } from './createOutpaintOrders.ts';
import { deriveImageWorkspace, findActiveImage } from '../deriveImageWorkspace.ts';
import { capabilityInputKind } from '../../works/generationModes.ts';
import type { RatioAdaptationMode } from '../../works/queueRecords.ts';
import { extendImageToAspectRatio, loadSourceImageElement } from './ratioExtension.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { readImageUrl } from '../../works/readImageUrl.ts';
import { ratioAdaptationKey } from '../../works/workspaceValues.ts';

const modeNotices: Record<RatioAdaptationMode, string> = {
  'ai-outpaint': 'AI 扩图会在执行前显示额外积分报价并要求确认。',
  'local-background': '已选择免费本地背景延展，生成前会保留主体并补齐目标画布。',
  none: '已关闭生成前比例适配，将把原始商品图直接发送给所选模型。',
};

export type RatioAdaptation = ReturnType<typeof createRatioAdaptation>;

/** Fits product pictures to the wanted ratio before a generation: free by the page, or paid by a model after a quote. */
export function createRatioAdaptation(core: PageCore) {
  const { store, bridge, notices, questions } = core;
  const { showToast } = notices;
  const { forgetQuote, ...orders } = createOutpaintOrders(core);

  function setRatioAdaptationMode(mode: RatioAdaptationMode): void {
    store.set({ ratioAdaptationMode: mode });
    // Runs on every call, even when the mode chosen is the one already set.
    forgetQuote();
    showToast(modeNotices[mode]);
  }

  /** The settings can clean extensions away; such a one is made anew. */
  async function isStillThere({ sourceImagePath }: ImportedImage): Promise<boolean> {
    // Decoding the file is the test, so a damaged file counts as gone just like a deleted one.
    return succeeds(loadSourceImageElement(bridge.toFileUrl(sourceImagePath)));
  }

  async function extendBackground(image: ImportedImage, ratio: string): Promise<ImportedImage> {
    const { sourceImagePath, dimensions } = image;
    // Marks this picture as being extended before the first await, so the store shows it from the
    // start.
    store.set({ extendedImagePath: sourceImagePath });
    showToast(`正在将商品图免费延展为 ${ratio}，原图会完整保留…`);
    try {
      const source = await readImageUrl(bridge, image);
      try {
        const dataUrl = await extendImageToAspectRatio({
          sourceUrl: source.url,
          sourceDimensions: dimensions,
          targetAspectRatio: ratio,
        });
        // Saved first and entered in the store afterwards: if saving fails, no entry is left
        // pointing to a copy that does not exist.
        const adapted = await bridge.persistLocalRatioAdaptation({
          sourceImagePath,
          targetAspectRatio: ratio,
          dataUrl,
        });
        const key = ratioAdaptationKey(sourceImagePath, ratio, 'local-background');
        // Merges into the record as it is now, not as it was before the awaits, so copies added
        // meanwhile survive.
        store.set(({ ratioAdaptedImages }) => ({ ratioAdaptedImages: { ...ratioAdaptedImages, [key]: adapted } }));
        showToast(`商品图已按 ${ratio} 完成免费本地延展。`, 'success');
        return adapted;
      } finally {
        // Released on failure too, and not before the picture has been drawn from this address.
        source.release();
      }
    } finally {
      // Clears only its own mark. If A is being extended and B starts, the mark reads B; A's end
      // leaves it, and B's end sets it to null.
      store.set(({ extendedImagePath }) => ({
        extendedImagePath: extendedImagePath === sourceImagePath ? null : extendedImagePath,
      }));
    }
  }

  /** The picture to send: the original, or its copy in the wanted ratio. */
  async function prepareRatioAdaptation<Image extends ImportedImage | null | undefined>(
    image: Image,
    ratio: string = store.get().imageAspectRatio,
    mode: RatioAdaptationMode = store.get().ratioAdaptationMode,
    capability: ImageGenerationCapability | undefined = deriveImageWorkspace(store.get()).capability,
  ): Promise<Image | ImportedImage> {
    const isTextMode = capability !== undefined && capabilityInputKind(capability) === 'text';
    // A missing image comes back as it is, which is why the return type keeps `Image`. An unknown
    // capability does not count as text mode, so the picture is still adapted.
    if (!image || isTextMode || mode === 'none' || matchesAspectRatio(image.dimensions, ratio)) return image;
    const adapted = store.get().ratioAdaptedImages[ratioAdaptationKey(image.sourceImagePath, ratio, mode)];
    // The copy's own dimensions are measured against the ratio; being found under the key is not
    // enough.
    const fits = adapted !== undefined && matchesAspectRatio(adapted.dimensions, ratio);
    // This mode never falls back to the free extension: without a fitting copy it throws, and the
    // message tells a copy of the wrong ratio from none at all.
    if (mode === 'ai-outpaint') {
      if (fits) return adapted;
      throw new Error(
        adapted
          ? 'AI 扩图结果未严格匹配目标比例，请撤销后改用免费本地背景延展。'
          : '请先完成并确认当前图片的 AI 扩图，完成后再开始正式生成。',
      );
    }
    // The file is checked only when the copy fits. A new extension is stored under the same key
    // and replaces the old entry.
    return fits && (await isStillThere(adapted)) ? adapted : extendBackground(image, ratio);
  }

  async function applyRatioAdaptation(): Promise<void> {
    const image = findActiveImage(store.get());
    if (!image) return showToast('请先添加商品图。', 'warn');
    if (deriveImageWorkspace(store.get()).isPhotoUnclear) return showToast(uiTexts.choosePhoto, 'warn');
    if (store.get().ratioAdaptationMode === 'ai-outpaint') return orders.requestAiOutpaintQuote(image);
    try {
      // The returned picture is not needed here; what counts is the copy left in the store for the
      // next generation. Errors become a toast here, while direct callers of
      // `prepareRatioAdaptation` get the rejection.
      await prepareRatioAdaptation(image);
    } catch (error) {
      showToast(errorMessage(error, '比例适配失败，请稍后重试。'), 'error');
    }
  }

  async function revertRatioAdaptation(): Promise<void> {
    // One snapshot serves the whole undo. The user may confirm much later, and the key must still
    // be built from the ratio and mode that were set when they asked.
    const state = store.get();
    const image = findActiveImage(state);
    const { adaptation, task, isReady } = deriveImageWorkspace(state).ratio;
    if (!image || !adaptation) return;
    const mode = state.ratioAdaptationMode;
    const isOutpaint = mode === 'ai-outpaint' && task !== undefined;
    const revert = async (): Promise<void> => {
      const discard = isOutpaint
        ? bridge.discardAiRatioAdaptation(task.id)
        : bridge.discardLocalRatioAdaptation(adaptation.sourceImagePath);
      // A failed discard counts as false and does not stop the undo: the entry still leaves the
      // store, and only the closing toast differs.
      const isDiscarded = await discard.catch(() => false);
      const key = ratioAdaptationKey(image.sourceImagePath, state.imageAspectRatio, mode);
      store.set(({ ratioAdaptedImages, outpaintTasks }) => ({
        ratioAdaptedImages: withoutKey(ratioAdaptedImages, key),
        ...(mode === 'ai-outpaint' && { outpaintTasks: withoutKey(outpaintTasks, key) }),
      }));
      showToast(isDiscarded ? '已撤销当前比例适配，原始上传图保持不变。' : '已切回原始上传图。');
    };
    // Only an outpaint that is ready needs a confirmation; everything else is undone at once.
    if (mode !== 'ai-outpaint' || !isReady) return revert();
    // Not awaited, so the promise of `revertRatioAdaptation` settles while the question is still
    // open.
    questions.requestAppConfirmation({
      title: '撤销已付费的 AI 扩图？',
      message: '扩图结果会被删除，再次使用需要重新付费。此操作无法恢复。',
      confirmLabel: '撤销并删除',
      tone: 'danger',
      onConfirm: revert,
    });
  }

  return {
    ...orders,
    setRatioAdaptationMode,
    prepareRatioAdaptation,
    applyRatioAdaptation,
    revertRatioAdaptation,
  };
}

/**
 * Builds a new object and leaves the given one untouched; a key that is not there simply yields an
 * equal copy.
 */
function withoutKey<Value>(record: Record<string, Value>, key: string): Record<string, Value> {
  const { [key]: _removed, ...rest } = record;
  return rest;
}
