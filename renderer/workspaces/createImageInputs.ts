/*
 * Changes the image page's settings and puts whole sets of them back, from a queue entry or an
 * earlier job. Everything lives in the shared page store: a handler reads the state, works out the
 * values that hang on the changed one, and writes them back together. Loaded orders go through
 * showRequest; the settings of an earlier job are first fitted to a model that can be chosen now.
 * Loading a work from history also fetches its photo, and does so before the first write. The
 * picture handlers are built here too and handed out with the rest, since history loading needs
 * them.
 */
import { flushSync } from 'react-dom';
import type { ImageModelOption } from '../../shared/buildImageModelOptions.ts';
import { normalizeSelectableImageModel, providerConfigs } from '../../shared/imageModelChoices.ts';
import type { ImageGenerationCapability } from '../../shared/domesticImageModels.ts';
import { productShotPresets } from '../../shared/productShotPresets.ts';
import type { ImageGenerationJob, ProductShotField, ProductShotRequest } from '../../shared/records/generation.ts';
import type { AppState, ConfigPanel } from '../page/AppState.ts';
import { errorMessage } from '../utils/errorMessage.ts';
import type { PageCore } from '../page/createPageCore.ts';
import { forSameUser } from '../page/forSameUser.ts';
import { isKnownProvider, storeExportFormat } from '../page/pageStorage.ts';
import { createPictureImports } from './createPictureImports.ts';
import { deriveImageWorkspace, findImageModelFacts } from './deriveImageWorkspace.ts';
import { isImageQuality, isKnownPreset } from '../works/displayNames.ts';
import { cloneImportedImage, isEdited } from '../works/generationQueue.ts';
import {
  capabilityInputKind,
  generationCapabilityOrder,
  resolveCapabilityForOutputCount,
} from '../works/generationModes.ts';
import { getBrowserRecoveredMetadata } from '../works/jobParameters.ts';
import { joinPromptParts } from '../works/jobRecords.ts';
import { imageEditingLeft } from './queue/imageQueue.ts';
import { imageQueueKind, leaveEdit } from './queue/queueKinds.ts';
import { importWorkSource } from './ratio-adaptation/importWorkSource.ts';
import type { ImageQueueSnapshot } from '../works/queueRecords.ts';
import { clampOutputCount } from '../works/workspaceValues.ts';

export type ImageInputs = ReturnType<typeof createImageInputs>;

/** What the user puts into the image page and chooses there, also by way of a queue entry or an earlier job. */
export function createImageInputs(core: PageCore) {
  const { store, bridge, notices } = core;
  const { showToast } = notices;
  const pictures = createPictureImports(core);
  const closeConfigPanel = (): void => store.set({ configPanel: null });

  /** What else the new model cannot do is put right, and said, by the rules that watch the workspace. */
  function selectImageModel({ enabled, disabledReason, providerId, modelId }: ImageModelOption): void {
    // Leaves before any write, so the former model stays chosen. An empty reason also falls back
    // to the general text.
    if (!enabled) return showToast(disabledReason || '该模型暂未开放。', 'warn');
    const { imageAspectRatio } = store.get();
    // Fitted to the model about to be chosen, not to the one in the store, so that model and ratio
    // arrive in one write. If the new model is server-managed and offers 1:1 and 16:9, a chosen
    // 3:4 becomes 1:1 and the user is told.
    const ratio = fitRatioToModel(providerId, modelId, imageAspectRatio);
    store.set({ imageProviderId: providerId, imageModelId: modelId, imageAspectRatio: ratio, configPanel: null });
    if (ratio !== imageAspectRatio) showToast(`当前模型不支持 ${imageAspectRatio}，已切换为 ${ratio}。`, 'warn');
  }

  function selectGenerationMode(capability: ImageGenerationCapability): void {
    // The mode asked for is resolved together with the output count, and the variant found is what
    // gets stored. Without a variant the present mode and the open panel stay as they are.
    const variant = resolveCapabilityForOutputCount(
      capability,
      store.get().imageOutputCount,
      generationCapabilityOrder,
    );
    if (!variant) return showToast('当前模型暂不支持该生成模式。', 'warn');
    // The reference images are chosen in the same popover.
    const keepsPanel = capabilityInputKind(variant) === 'multi_ref';
    // Spreading false adds no key, so for multi_ref the open panel is left untouched instead of
    // being closed.
    store.set({ imageCapability: variant, ...(!keepsPanel && { configPanel: null }) });
  }

  function toggleConfigPanel(panel: ConfigPanel): void {
    // One field holds the open panel, so opening another replaces it, and asking for the open one
    // closes it.
    store.set(({ configPanel }) => ({ configPanel: configPanel === panel ? null : panel }));
  }

  function selectAspectRatio(ratio: string): void {
    store.set({ imageAspectRatio: ratio, configPanel: null });
    // Derived after the write, so that sourceMatches is about the new ratio. Read earlier, it
    // would compare the photo with the ratio just left.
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
    // A server-managed model takes its value from its own options, other models from the fixed
    // qualities, and each kind has its own field. A value that doesn't fit the present kind
    // changes nothing, yet the panel closes.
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
    // Uses the clamped count, because the mode has to fit the count that is really stored. With no
    // variant, or a model that isn't driven by capabilities, the present mode stays.
    const variant = isCapabilityDriven
      ? resolveCapabilityForOutputCount(imageCapability, imageOutputCount, generationCapabilityOrder)
      : null;
    store.set({ imageOutputCount, imageCapability: variant ?? imageCapability, configPanel: null });
  }

  function selectImageTemplate(presetId: string): void {
    const prompt = productShotPresets.find(({ id }) => id === presetId)?.prompt;
    // A preset that has a prompt replaces the text in the prompt field; one without leaves the
    // user's words alone.
    store.set({ imagePresetIds: [presetId], ...(prompt && { imagePrompt: prompt }) });
  }

  const setImagePrompt = (imagePrompt: string): void => store.set({ imagePrompt });

  /** Puts an order back onto the page; a new field of one doesn't compile before it stands here. */
  function showRequest(request: ProductShotRequest, surroundings: Partial<AppState>): void {
    const { imageCapability } = store.get();
    const settings: Record<ProductShotField, Partial<AppState>> = {
      providerId: { imageProviderId: request.providerId },
      modelId: { imageModelId: request.modelId },
      presetIds: { imagePresetIds: [...request.presetIds] },
      productBrief: { imagePrompt: request.productBrief ?? '' },
      quality: { imageQuality: request.quality ?? 'standard' },
      sizePresetId: { imageSizePresetId: request.sizePresetId ?? '' },
      aspectRatio: { imageAspectRatio: request.aspectRatio },
      outputCount: { imageOutputCount: clampOutputCount(request.outputCount) },
      generationCapability: { imageCapability: request.generationCapability ?? imageCapability },
      exportFormat: { exportFormat: request.exportFormat },
      // Pictures come onto the page with their previews and names.
      sourceImagePath: {},
      sourceDerivative: {},
      productName: {},
      referenceImagePaths: {},
      referenceImagePath: {},
      // Nothing on this page sets these.
      maskImagePath: {},
      purpose: {},
      background: {},
      fidelity: {},
      styleGuide: {},
      posterCopy: {},
    };
    // The surroundings are spread last and win over the request. loadJobParameters relies on this:
    // it passes the page's own mode to keep the job's mode out.
    store.set({ ...Object.assign({}, ...Object.values(settings)), ...surroundings });
    storeExportFormat(request.exportFormat);
  }

  /** Puts everything that a queue entry was frozen with back onto the page. */
  function loadImageQueueSnapshot({
    request,
    sourceImage,
    referenceImages,
    ratioAdaptationMode,
  }: ImageQueueSnapshot): void {
    const { importedImages } = store.get();
    // The path tells pictures apart, so a photo already on the page isn't listed twice. An order
    // without a photo leaves the list alone and only clears the active path.
    const isImported = importedImages.some((image) => image.sourceImagePath === sourceImage?.sourceImagePath);
    // An outpaint quote and its open dialog belong to what stood on the page before, so both go in
    // the same write that brings in the order.
    showRequest(request, {
      importedImages:
        sourceImage && !isImported ? [...importedImages, cloneImportedImage(sourceImage)] : importedImages,
      activeImagePath: sourceImage?.sourceImagePath ?? null,
      referenceImages: referenceImages.map(cloneImportedImage),
      ratioAdaptationMode,
      configPanel: null,
      outpaintQuote: null,
      isOutpaintConfirmOpen: false,
    });
  }

  // Fits the ratio only for server-managed models and the one provider named here; others get it
  // back unchanged. Where it applies, an unsupported ratio becomes the first one offered, and 1:1
  // stands in for an empty list.
  function fitRatioToModel(providerId: string, modelId: string, ratio: string): string {
    const { isServerManaged, aspectRatios } = findImageModelFacts(store.get(), providerId, modelId);
    if (providerId !== 'tovira-cloud' && !isServerManaged) return ratio;
    return aspectRatios.includes(ratio) ? ratio : (aspectRatios[0] ?? '1:1');
  }

  /** Answers what the user must know: that the model can no longer make the job's ratio, or that an edit has ended. */
  function loadJobParameters({ request }: ImageGenerationJob): string {
    const { imageProviderId, imageModelId, imageCapability, imageQueue } = store.get();
    // For an unknown provider the page keeps both its provider and its model, as the job's model
    // id means nothing without its provider. An empty model id takes the provider's default before
    // normalizing.
    const { providerId, modelId } = isKnownProvider(request.providerId)
      ? normalizeSelectableImageModel({
          providerId: request.providerId,
          modelId: request.modelId || providerConfigs[request.providerId].defaultModel,
        })
      : { providerId: imageProviderId, modelId: imageModelId };
    const ratio = fitRatioToModel(providerId, modelId, request.aspectRatio);
    // Asked of the queue as it was read above, because leaveEdit ends the editing in the write
    // further down.
    const isEditLeft = imageQueue.some(isEdited);
    // The page has one prompt field, and showRequest puts styleGuide and posterCopy nowhere, so
    // the three texts are joined here or two of them would be lost. Of the presets the first known
    // one is kept, with white-main when none is known.
    const shown = {
      ...request,
      providerId,
      modelId,
      presetIds: [request.presetIds.find(isKnownPreset) ?? 'white-main'],
      productBrief: joinPromptParts(request.productBrief, request.styleGuide, request.posterCopy),
      aspectRatio: ratio,
      exportFormat: request.exportFormat ?? 'png',
    };
    // Keeps the page's mode for now. regenerateFromHistory settles it afterwards: from the added
    // photo, or from the job when there is no photo.
    showRequest(shown, { ...leaveEdit(imageQueueKind, store.get()), imageCapability });
    const warnings = [
      isEditLeft && imageEditingLeft,
      ratio !== request.aspectRatio && `历史比例 ${request.aspectRatio} 不受当前模型支持，已切换为 ${ratio}。`,
    ];
    // Empty when there is nothing to tell, which the caller tests for.
    return warnings.filter(Boolean).join('');
  }

  /** Nothing on the page changes before all that the work needs is there. */
  async function regenerateFromHistory(job: ImageGenerationJob): Promise<void> {
    const { sourceImagePath, request } = job;
    const recovered = getBrowserRecoveredMetadata(job)?.warning;
    try {
      // The one await of this method. If the import fails, the catch is reached before any write;
      // once it is done, the writes follow without a pause.
      const source = sourceImagePath ? await forSameUser(core, importWorkSource(bridge, job)) : undefined;
      // Once the page's field is there, undo can bring the user's own words back.
      flushSync(() => store.set({ page: 'image' }));
      // Has to come before the photo is added, since addImportedImages picks the mode by the model
      // and output count in the store.
      const warnings = loadJobParameters(job);
      if (source) {
        // The page's adaptation mode stands in when the source brings none.
        const { photo, adaptedImages, ratioAdaptationMode = store.get().ratioAdaptationMode } = source;
        const ratioAdaptedImages = { ...store.get().ratioAdaptedImages, ...adaptedImages };
        // addImportedImages appends and keeps a path that is already active, so list and path are
        // emptied first. Otherwise the former photo would stay chosen.
        store.set({ importedImages: [], activeImagePath: null, ratioAdaptationMode, ratioAdaptedImages });
        pictures.addImportedImages([photo]);
      } else {
        const { imageCapability } = store.get();
        // Without a photo nothing calls addImportedImages, so the shown job and the template
        // progress are reset here, and the job's own mode is taken over.
        store.set({
          imageCapability: request.generationCapability ?? imageCapability,
          activeImageJob: null,
          templateProgress: {},
        });
      }
      const loaded = source ? '已载入历史作品的源图与生成参数' : '已载入历史作品的生成参数';
      // A recovery warning takes the place of the other warnings. If neither is there, the empty
      // text leads to the normal message.
      const warning = recovered ?? (warnings && `${loaded}。${warnings}`);
      showToast(warning || `${loaded}，可直接调整后再次生成。`, warning ? 'warn' : 'normal');
    } catch (error) {
      showToast(errorMessage(error, '无法重新载入这条历史作品的源图。'), 'warn');
    }
  }

  return {
    ...pictures,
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
