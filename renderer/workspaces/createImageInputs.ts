import type { DragEvent } from 'react';
import type { ImageModelOption } from '../../shared/buildImageModelOptions.ts';
import { normalizeSelectableImageModel, providerConfigs } from '../../shared/imageModelChoices.ts';
import type { ImageGenerationCapability } from '../../shared/domesticImageModels.ts';
import { mapWithLimit, requireAll } from '../../shared/mapWithLimit.ts';
import { productShotPresets } from '../../shared/productShotPresets.ts';
import type { ImageGenerationJob, ImageGenerationResult } from '../../shared/records/generation.ts';
import type { ImportedImage } from '../../shared/records/images.ts';
import type { ConfigPanel } from '../app-shell/AppState.ts';
import type { Notices } from '../app-shell/createNotices.ts';
import { errorMessage } from '../app-shell/errorMessage.ts';
import type { PageContext } from '../app-shell/PageContext.ts';
import { isKnownProvider, storeExportFormat } from '../app-shell/pageStorage.ts';
import { uiTexts } from '../app-shell/uiTexts.ts';
import { isCommerceRatio } from './commerceAspectRatios.ts';
import { deriveImageWorkspace, findActiveImage, findImageModelFacts } from './deriveImageWorkspace.ts';
import { isImageQuality, isKnownPreset } from './displayNames.ts';
import { cloneImportedImage } from './generationQueue.ts';
import {
  capabilityAfterProductImageAdded,
  capabilityInputKind,
  generationCapabilityOrder,
  resolveCapabilityForOutputCount,
} from './generationModes.ts';
import { getBrowserRecoveredMetadata } from './jobParameters.ts';
import { joinPromptParts } from './jobRecords.ts';
import type { ImageQueueSnapshot } from './queueRecords.ts';
import { clampOutputCount } from './workspaceValues.ts';

/** Under it a result tile carries its path while it is dragged. */
export const generatedImageDragType = 'application/x-tovira-generated-image';

const maxInputBytes = 100 * 1024 * 1024;
const importsAtOnce = 4;
type WorkspaceMedia = 'image' | 'video';

export type ImageInputs = ReturnType<typeof createImageInputs>;

/** What the user puts into the image page and chooses there. */
export function createImageInputs({ store, bridge, epochs }: PageContext, { showToast }: Notices) {
  const closeConfigPanel = (): void => store.set({ configPanel: null });

  /** Answers whether a text mode gave way to the mode that uses the pictures. */
  function addImportedImages(images: ImportedImage[], mediaType: WorkspaceMedia = 'image'): boolean {
    if (mediaType === 'video') {
      store.set(({ firstFrames, activeFirstFramePath }) => {
        const frames = [...firstFrames, ...images];
        return {
          firstFrames: frames,
          activeFirstFramePath: activeFirstFramePath ?? frames[0]?.sourceImagePath ?? null,
          activeVideoJob: null,
          videoProgress: null,
        };
      });
      return false;
    }
    const state = store.get();
    const imported = [...state.importedImages, ...images];
    const { isCapabilityDriven } = deriveImageWorkspace(state);
    const capability = isCapabilityDriven
      ? capabilityAfterProductImageAdded(state.imageCapability, state.imageOutputCount, generationCapabilityOrder)
      : null;
    store.set({
      importedImages: imported,
      activeImagePath: state.activeImagePath ?? imported[0]?.sourceImagePath ?? null,
      activeImageJob: null,
      templateProgress: {},
      ...(capability && { imageCapability: capability, configPanel: null }),
    });
    return capability !== null;
  }

  async function importImages(load: () => Promise<ImportedImage[]>, mediaType: WorkspaceMedia): Promise<void> {
    const epoch = epochs.session;
    showToast(uiTexts.importing);
    try {
      const images = await load();
      if (epoch !== epochs.session) return; // the page belongs to somebody else now
      if (images.length === 0) showToast(uiTexts.imageCanceled);
      else if (addImportedImages(images, mediaType)) showToast('商品主图已添加，并已切换到商品图生图。', 'success');
      else showToast(uiTexts.imageReady);
    } catch (error) {
      showToast(errorMessage(error, uiTexts.importFailed), 'warn');
    }
  }

  const selectAndImportImages = (mediaType: WorkspaceMedia = 'image'): Promise<void> =>
    importImages(bridge.selectImages, mediaType);

  async function importDroppedImages(files: readonly File[], mediaType: WorkspaceMedia = 'image'): Promise<void> {
    if (files.length === 0) return;
    const paths = files.map((file) => bridge.getFilePath(file)).filter(Boolean);
    if (paths.length === 0) return showToast(uiTexts.cannotReadPath, 'warn');
    await importImages(async () => requireAll(await mapWithLimit(paths, importsAtOnce, bridge.importImage)), mediaType);
  }

  function removeImportedImage(path: string, mediaType: WorkspaceMedia = 'image'): void {
    const without = (images: ImportedImage[]): ImportedImage[] =>
      images.filter(({ sourceImagePath }) => sourceImagePath !== path);
    const nextActive = (active: string | null, rest: ImportedImage[]): string | null =>
      active === path ? (rest[0]?.sourceImagePath ?? null) : active;
    store.set((state) => {
      if (mediaType === 'video') {
        const firstFrames = without(state.firstFrames);
        return {
          firstFrames,
          activeFirstFramePath: nextActive(state.activeFirstFramePath, firstFrames),
          activeVideoJob: null,
        };
      }
      const importedImages = without(state.importedImages);
      return {
        importedImages,
        activeImagePath: nextActive(state.activeImagePath, importedImages),
        activeImageJob: null,
      };
    });
  }

  function clearImportedImages(mediaType: WorkspaceMedia = 'image'): void {
    if (mediaType === 'video') {
      store.set({ firstFrames: [], activeFirstFramePath: null, activeVideoJob: null, videoProgress: null });
    } else {
      store.set({ importedImages: [], activeImagePath: null, activeImageJob: null, templateProgress: {} });
    }
    showToast(uiTexts.imagesCleared);
  }

  const selectActiveImage = (path: string): void => store.set({ activeImagePath: path });

  async function reuseResultAsSource(resultPath: string): Promise<void> {
    const path = resultPath.trim();
    if (!path) return;
    showToast('正在将生成结果加入输入图片区');
    try {
      const copy = await bridge.importImage(path);
      addImportedImages([copy]);
      store.set({ activeImagePath: copy.sourceImagePath, configPanel: null });
      showToast('生成结果已作为原画质输入图加入，可以继续二次生成。', 'success');
    } catch (error) {
      showToast(errorMessage(error, '生成结果导入失败。'), 'error');
    }
  }

  function startResultDrag({ dataTransfer }: DragEvent, { imagePath }: ImageGenerationResult): void {
    dataTransfer.effectAllowed = 'copy';
    dataTransfer.setData(generatedImageDragType, imagePath);
    dataTransfer.setData('text/plain', imagePath);
  }

  function dropOnSourcePane({ dataTransfer }: DragEvent): Promise<void> {
    const resultPath = dataTransfer.getData(generatedImageDragType);
    return resultPath ? reuseResultAsSource(resultPath) : importDroppedImages([...dataTransfer.files]);
  }

  async function addReferenceImages(): Promise<void> {
    const { isCapabilityDriven, maxReferenceImages: limit } = deriveImageWorkspace(store.get());
    if (!isCapabilityDriven || limit < 1) return showToast('当前模型暂不支持添加参考图。', 'warn');
    showToast('正在导入参考图');
    try {
      const images = await bridge.selectImages();
      if (images.length === 0) return showToast(uiTexts.imageCanceled);
      const { referenceImages } = store.get();
      const places = limit - referenceImages.length;
      if (places <= 0) return showToast(`当前模型最多允许 ${limit} 张参考图。`, 'warn');
      const added = images.slice(0, places);
      const inputs = [findActiveImage(store.get()), ...referenceImages, ...added];
      if (inputs.reduce((bytes, image) => bytes + (image?.sizeBytes ?? 0), 0) > maxInputBytes) {
        return showToast('商品主图与参考图总量不能超过 100MB，请减少图片后重试。', 'warn');
      }
      store.set({ referenceImages: [...referenceImages, ...added] });
      if (added.length < images.length) {
        showToast(`已添加 ${added.length} 张参考图；超出当前模型数量上限的图片未加入。`, 'warn');
      } else {
        showToast('参考图已添加，可按需切换到多参考图模式。');
      }
    } catch (error) {
      showToast(errorMessage(error, '参考图导入失败。'), 'warn');
    }
  }

  function removeReferenceImage(path: string): void {
    store.set(({ referenceImages }) => ({
      referenceImages: referenceImages.filter(({ sourceImagePath }) => sourceImagePath !== path),
    }));
  }

  /** What else the new model cannot do is put right, and said, by the rules that watch the workspace. */
  function selectImageModel({ enabled, disabledReason, providerId, modelId }: ImageModelOption): void {
    if (!enabled) return showToast(disabledReason || '该模型暂未开放。', 'warn');
    const { imageAspectRatio } = store.get();
    const ratio = fitRatioToModel(providerId, modelId, imageAspectRatio);
    store.set({ imageProviderId: providerId, imageModelId: modelId, imageAspectRatio: ratio, configPanel: null });
    if (ratio !== imageAspectRatio) showToast(`当前模型不支持 ${imageAspectRatio}，已切换为 ${ratio}。`, 'warn');
  }

  function selectGenerationMode(capability: ImageGenerationCapability): void {
    const variant = resolveCapabilityForOutputCount(
      capability,
      store.get().imageOutputCount,
      generationCapabilityOrder,
    );
    if (!variant) return showToast('当前模型暂不支持该生成模式。', 'warn');
    // The reference images are chosen in the same popover.
    const keepsPanel = capabilityInputKind(variant) === 'multi_ref';
    store.set({ imageCapability: variant, ...(!keepsPanel && { configPanel: null }) });
  }

  function toggleConfigPanel(panel: ConfigPanel): void {
    store.set(({ configPanel }) => ({ configPanel: configPanel === panel ? null : panel }));
  }

  function selectAspectRatio(ratio: string): void {
    store.set({ imageAspectRatio: ratio, configPanel: null });
    const { activeImage, ratio: facts } = deriveImageWorkspace(store.get());
    if (!activeImage || facts.sourceMatches) return;
    const consequence =
      store.get().ratioAdaptationMode === 'none'
        ? '当前未启用比例适配，将直接使用原始商品图。'
        : '生成前会按所选方式重新适配商品图。';
    showToast(`已切换为 ${ratio}；${consequence}`, 'warn');
  }

  function selectQualityOption(value: string): void {
    const { isServerManaged, qualityOptions } = deriveImageWorkspace(store.get());
    if (isServerManaged && qualityOptions.some((option) => option.value === value)) {
      store.set({ imageSizePresetId: value });
    } else if (!isServerManaged && isImageQuality(value)) {
      store.set({ imageQuality: value });
    }
    closeConfigPanel();
  }

  function selectOutputCount(count: number): void {
    const imageOutputCount = clampOutputCount(count);
    const { imageCapability } = store.get();
    const { isCapabilityDriven } = deriveImageWorkspace(store.get());
    const variant = isCapabilityDriven
      ? resolveCapabilityForOutputCount(imageCapability, imageOutputCount, generationCapabilityOrder)
      : null;
    store.set({ imageOutputCount, imageCapability: variant ?? imageCapability, configPanel: null });
  }

  function selectImageTemplate(presetId: string): void {
    const prompt = productShotPresets.find(({ id }) => id === presetId)?.prompt;
    store.set({ imagePresetIds: [presetId], ...(prompt && { imagePrompt: prompt }) });
  }

  const setImagePrompt = (imagePrompt: string): void => store.set({ imagePrompt });

  /** Puts everything that a queue entry was frozen with back onto the page. */
  function loadImageQueueSnapshot({
    request,
    sourceImage,
    referenceImages,
    ratioAdaptationMode,
  }: ImageQueueSnapshot): void {
    const { importedImages, imageCapability } = store.get();
    const isImported = importedImages.some((image) => image.sourceImagePath === sourceImage?.sourceImagePath);
    store.set({
      imageProviderId: request.providerId,
      imageModelId: request.modelId,
      imagePresetIds: [...request.presetIds],
      imagePrompt: request.productBrief ?? '',
      imageQuality: request.quality ?? 'standard',
      imageSizePresetId: request.sizePresetId ?? '',
      imageAspectRatio: request.aspectRatio,
      imageOutputCount: clampOutputCount(request.outputCount),
      imageCapability: request.generationCapability ?? imageCapability,
      referenceImages: referenceImages.map(cloneImportedImage),
      ratioAdaptationMode,
      exportFormat: request.exportFormat,
      importedImages:
        sourceImage && !isImported ? [...importedImages, cloneImportedImage(sourceImage)] : importedImages,
      activeImagePath: sourceImage?.sourceImagePath ?? null,
      configPanel: null,
      outpaintQuote: null,
      isOutpaintConfirmOpen: false,
    });
    storeExportFormat(request.exportFormat);
  }

  function fitRatioToModel(providerId: string, modelId: string, ratio: string): string {
    const { isServerManaged, aspectRatios } = findImageModelFacts(store.get(), providerId, modelId);
    if (providerId !== 'tovira-cloud' && !isServerManaged) return ratio;
    return aspectRatios.includes(ratio) && isCommerceRatio(ratio) ? ratio : (aspectRatios[0] ?? '1:1');
  }

  /** Answers a warning when the model can no longer make the job's ratio. */
  function loadJobParameters({ request }: ImageGenerationJob): string | undefined {
    const { imageProviderId, imageModelId } = store.get();
    const { providerId, modelId } = isKnownProvider(request.providerId)
      ? normalizeSelectableImageModel({
          providerId: request.providerId,
          modelId: request.modelId || providerConfigs[request.providerId].defaultModel,
        })
      : { providerId: imageProviderId, modelId: imageModelId };
    const ratio = fitRatioToModel(providerId, modelId, request.aspectRatio);
    const exportFormat = request.exportFormat ?? 'png';
    store.set({
      imageProviderId: providerId,
      imageModelId: modelId,
      imagePresetIds: [request.presetIds.find(isKnownPreset) ?? 'white-main'],
      imagePrompt: joinPromptParts(request.productBrief, request.styleGuide, request.posterCopy),
      imageQuality: request.quality ?? 'standard',
      imageSizePresetId: request.sizePresetId ?? '',
      imageAspectRatio: ratio,
      imageOutputCount: clampOutputCount(request.outputCount),
      exportFormat,
    });
    storeExportFormat(exportFormat);
    return ratio === request.aspectRatio
      ? undefined
      : `历史比例 ${request.aspectRatio} 不受当前模型支持，已切换为 ${ratio}。`;
  }

  async function regenerateFromHistory(job: ImageGenerationJob): Promise<void> {
    const { sourceImagePath, request } = job;
    const recovered = getBrowserRecoveredMetadata(job)?.warning;
    const ratioWarning = loadJobParameters(job);
    try {
      if (sourceImagePath) {
        const copy = await bridge.importImage(sourceImagePath);
        store.set({ importedImages: [], activeImagePath: null });
        addImportedImages([copy]);
      } else {
        const { imageCapability } = store.get();
        store.set({
          imageCapability: request.generationCapability ?? imageCapability,
          activeImageJob: null,
          templateProgress: {},
        });
      }
      store.set({ page: 'image' });
      const loaded = sourceImagePath ? '已载入历史作品的源图与生成参数' : '已载入历史作品的生成参数';
      const warning = recovered ?? (ratioWarning && `${loaded}。${ratioWarning}`);
      showToast(warning ?? `${loaded}，可直接调整后再次生成。`, warning ? 'warn' : 'normal');
    } catch (error) {
      showToast(errorMessage(error, '无法重新载入这条历史作品的源图。'), 'warn');
    }
  }

  return {
    addImportedImages,
    selectAndImportImages,
    importDroppedImages,
    removeImportedImage,
    clearImportedImages,
    selectActiveImage,
    reuseResultAsSource,
    startResultDrag,
    dropOnSourcePane,
    addReferenceImages,
    removeReferenceImage,
    selectImageModel,
    selectGenerationMode,
    toggleConfigPanel,
    closeConfigPanel,
    selectAspectRatio,
    selectQualityOption,
    selectOutputCount,
    selectImageTemplate,
    setImagePrompt,
    loadImageQueueSnapshot,
    loadJobParameters,
    regenerateFromHistory,
  };
}
