/*
 * Works out from the page state what is set up for pictures: the facts of the chosen model, the
 * costs, the state of the ratio, the reasons that block an order, and the request itself.
 * `findImageModelFacts` joins the two catalogues, and the request, the reference limits and
 * `deriveImageWorkspace` build on it. The costs are estimated from the same request builder that
 * makes orders, or read from the stored quote for a server-managed model. Nothing is written back
 * to the state, so a result holds for the state it was given and has to be derived again after a
 * change.
 */
import { matchesAspectRatio } from '../../shared/aspectRatio.ts';
import { estimateRequestCostCents, getUnitPriceCents } from '../../shared/creditPricing.ts';
import type { DomesticImageModelDefinition, ImageGenerationCapability } from '../../shared/domesticImageModels.ts';
import type {
  ImageGenerationJob,
  ImageGenerationResult,
  ProductShotField,
  ProductShotRequest,
} from '../../shared/records/generation.ts';
import type { Obstacle } from '../../shared/obstacles.ts';
import type { AiRatioAdaptationTask, ImportedImage } from '../../shared/records/images.ts';
import type { ManagedImageModel } from '../../shared/records/models.ts';
import { findBalance, canPay } from '../page/walletPoints.ts';
import type { AppState, FailureEntry } from '../page/AppState.ts';
import { uiTexts } from '../ui/uiTexts.ts';
import { imageAspectRatioOptions, isCommerceRatio } from '../works/commerceAspectRatios.ts';
import { imageModelDisplayName, imageQualityIds, qualityLabel, qualityOption } from '../works/displayNames.ts';
import { importedImageName } from '../works/pictureNames.ts';
import {
  capabilityInputKind,
  type CapabilityInputValidation,
  maxGenerationOutputCount,
  normalizeCapabilityList,
  validateCapabilityInputs,
} from '../works/generationModes.ts';
import {
  getImageGenerationBlockReason,
  type ImageGenerationBlockInput,
  type ImageGenerationBlockReason,
} from './confirmation/imageGenerationBlockReason.ts';
import { findItemJob, hasActiveItems, isEdited, lacksChosenPhoto } from '../works/generationQueue.ts';
import { findImageJobWith } from '../works/jobRecords.ts';
import { ratioAdaptationKey } from '../works/workspaceValues.ts';

/** What the catalogues say of one image model. */
export interface ImageModelFacts {
  /**
   * Looked up only for the cloud provider; undefined for the others and for a model that the cloud
   * catalogue doesn't list.
   */
  cloudModel: ManagedImageModel | undefined;
  domesticModel: DomesticImageModelDefinition | undefined;
  /**
   * True implies that `domesticModel` is set. The `domesticModel!` assertions further down rely on
   * this.
   */
  isServerManaged: boolean;
  /** Only for such a model a request names its generation mode. */
  isCapabilityDriven: boolean;
  /**
   * For a server-managed model this is its `enabled` flag, for the cloud provider whether its
   * catalogue lists the model, and for other providers it is true.
   */
  isConfigured: boolean;
  displayName: string;
  /**
   * Filtered to the commerce ratios and possibly empty, so a reader who takes the first one needs
   * a fallback.
   */
  aspectRatios: readonly string[];
}

type Catalogues = Pick<AppState, 'managedImageModels' | 'domesticImageModels'>;

/**
 * Accepts ids that no catalogue knows: both models are then undefined, the ratios come from the
 * general list and the name from the ids. Where both catalogues have an entry, the domestic one
 * wins for ratios and name.
 */
export function findImageModelFacts(
  { managedImageModels, domesticImageModels }: Catalogues,
  providerId: string,
  modelId: string,
): ImageModelFacts {
  const isCloud = providerId === 'tovira-cloud';
  const cloudModel = isCloud ? managedImageModels.find((model) => model.modelId === modelId) : undefined;
  const domesticModel = domesticImageModels.find((model) => model.provider === providerId && model.id === modelId);
  const isServerManaged = domesticModel?.serverManaged === true;
  // The general list stands in only when no ratios are given at all. An empty list from a model
  // stays empty, because `??` replaces just null and undefined.
  const ratios = (domesticModel ?? cloudModel)?.aspectRatios ?? imageAspectRatioOptions;
  return {
    cloudModel,
    domesticModel,
    isServerManaged,
    isCapabilityDriven: isServerManaged || normalizeCapabilityList(cloudModel?.capabilities).length > 0,
    isConfigured: isServerManaged ? domesticModel.enabled : !isCloud || cloudModel !== undefined,
    displayName: domesticModel?.name ?? cloudModel?.displayName ?? imageModelDisplayName(providerId, modelId),
    aspectRatios: ratios.filter(isCommerceRatio),
  };
}

interface QualityOption {
  value: string;
  label: string;
}

export interface ImageWorkspaceFacts extends ImageModelFacts {
  capability: ImageGenerationCapability | undefined;
  isTextMode: boolean;
  isMultiReferenceMode: boolean;
  activeImage: ImportedImage | undefined;
  /**
   * Stays false in text mode, which uses no photo.
   */
  isPhotoUnclear: boolean;
  /**
   * The product photo counts as one beside the references sent: a photo and two references make 3.
   * Text mode gives 0 even when pictures lie on the page.
   */
  inputImageCount: number;
  maxReferenceImages: number;
  /**
   * 0 outside the multi-reference mode, however many references are on the page.
   */
  sentReferenceCount: number;
  maxOutputCount: number;
  sizePresetId: string | undefined;
  qualityOptions: QualityOption[];
  /**
   * For a server-managed model this is normally a size preset id, for the others a quality id. It
   * is matched against `qualityOptions`, so both have to use the same kind of id.
   */
  qualityValue: string;
  qualityName: string;
  /** Null while it isn't known. */
  balance: number | null;
  /** The costs are known; else they are 0. */
  isPriced: boolean;
  /**
   * Price of one picture. For a server-managed model it is rounded up, so multiplying it by the
   * output count can exceed `singleCost`.
   */
  unitCost: number;
  /**
   * Price of one order with all its outputs.
   */
  singleCost: number;
  /**
   * Price of one order for each imported picture.
   */
  batchCost: number;
  hasEnoughBalance: boolean;
  promptRequired: boolean;
  inputValidation: CapabilityInputValidation;
  blockReason: ImageGenerationBlockReason | null;
  /**
   * Differs from `blockReason` in two inputs: the check of the pictures and the balance, which has
   * to cover the whole batch.
   */
  batchBlockReason: ImageGenerationBlockReason | null;
  ratio: RatioFacts;
}

/** So many reference pictures the model takes beside the product. */
function countReferencePlaces({ domesticModel, cloudModel, isServerManaged }: ImageModelFacts): number {
  // Here the catalogue already counts references alone, so nothing is taken off; an unlisted model
  // gets 0.
  if (!isServerManaged) return cloudModel?.maxReferenceImages ?? 0;
  // One input place is kept for the product photo: a limit of 4 leaves 3 references. A missing
  // limit counts as 1 and leaves none. The lower bound of 0 matters because `slice(0, -1)` would
  // keep all but the last reference instead of none.
  return Math.max(0, (domesticModel!.limits?.maxInputImages ?? 1) - 1);
}

/** What an order with references takes of them. The others stay on the page, for a model that takes more. */
export function listSentReferences(state: AppState): ImportedImage[] {
  const model = findImageModelFacts(state, state.imageProviderId, state.imageModelId);
  // The first ones are taken, so the order on the page decides which references are sent.
  return state.referenceImages.slice(0, countReferencePlaces(model));
}

/** In the mode that sends references. */
export function countUnsentReferences(state: AppState): number {
  const { isMultiReferenceMode, sentReferenceCount } = deriveImageWorkspace(state);
  // With five references on the page and three sent, the result is 2.
  return isMultiReferenceMode ? state.referenceImages.length - sentReferenceCount : 0;
}

interface RatioFacts {
  /**
   * Also false when there is no picture to compare.
   */
  sourceMatches: boolean;
  /** The picture's copy in the wanted ratio, made by the chosen way. */
  adaptation: ImportedImage | undefined;
  /**
   * True as well when the mode is 'none', since no copy is asked for then.
   */
  isReady: boolean;
  isBusy: boolean;
  /**
   * The outpaint task for this picture and ratio, looked up whatever mode is chosen.
   */
  task: AiRatioAdaptationTask | undefined;
}

/**
 * A missing task and a task in some other status both count as not active.
 */
export const isOutpaintActive = (task: AiRatioAdaptationTask | undefined): boolean =>
  task !== undefined && ['creating', 'queued', 'running'].includes(task.status);

/**
 * Falls back to the first picture when the active path matches none, for example after that
 * picture was removed. The result is undefined only for an empty list.
 */
export const findActiveImage = ({ importedImages, activeImagePath }: AppState): ImportedImage | undefined =>
  importedImages.find(({ sourceImagePath }) => sourceImagePath === activeImagePath) ?? importedImages[0];

/** The size preset that will be sent: the chosen one when the model lists it. */
function resolveSizePresetId({ domesticModel }: ImageModelFacts, chosen: string): string | undefined {
  // Without a domestic model there are no presets to choose from. The model's default is passed on
  // without a check against its own list and may itself be undefined.
  if (!domesticModel) return undefined;
  const isListed = domesticModel.sizePresets.some(({ id }) => id === chosen);
  return isListed ? chosen : domesticModel.defaultParams.sizePresetId;
}

/**
 * Compares the photo and its stored copy with the wanted ratio. Picture, ratio and mode together
 * form the key of a copy, so changing one of them looks up another copy and may turn `isReady`
 * false again.
 */
function deriveRatioFacts(state: AppState, activeImage: ImportedImage | undefined): RatioFacts {
  const { imageAspectRatio: ratio, ratioAdaptationMode: mode } = state;
  const path = activeImage?.sourceImagePath ?? '';
  const sourceMatches = activeImage !== undefined && matchesAspectRatio(activeImage.dimensions, ratio);
  const adaptation = mode === 'none' ? undefined : state.ratioAdaptedImages[ratioAdaptationKey(path, ratio, mode)];
  const kind = mode === 'ai-outpaint' ? 'ai-outpaint' : 'ratio-background-extension';
  // Finding a copy under the key isn't enough: its kind, its recorded target and its real
  // dimensions have to agree with the wanted ratio. Without a copy the first comparison already
  // fails.
  const fits =
    adaptation?.derivative?.kind === kind &&
    adaptation.derivative.targetAspectRatio === ratio &&
    matchesAspectRatio(adaptation.dimensions, ratio);
  const task = state.outpaintTasks[ratioAdaptationKey(path, ratio, 'ai-outpaint')];
  // Outpaint loading and tasks count as busy in the other modes too, so work begun before the mode
  // was switched still shows.
  return {
    sourceMatches,
    adaptation,
    isReady: mode === 'none' || sourceMatches || fits,
    isBusy:
      (state.extendedImagePath !== null && state.extendedImagePath === path) ||
      state.outpaintModels.isLoading ||
      state.isOutpaintBusy ||
      isOutpaintActive(task),
    task,
  };
}

/**
 * References stand in the order only when its mode uses them, and the photo comes to its ratio right before it; the others
 * belong to edits and to older orders.
 */
type SetElsewhere =
  | 'sourceDerivative'
  | 'referenceImagePaths'
  | 'referenceImagePath'
  | 'maskImagePath'
  | 'purpose'
  | 'background'
  | 'styleGuide'
  | 'posterCopy';

/** The request for what is set up on the page now. It never carries a key: the new job's id becomes it. */
export function buildImageGenerationRequest(
  state: AppState,
  image: ImportedImage | undefined = findActiveImage(state),
  capabilityOverride?: ImageGenerationCapability,
): ProductShotRequest {
  // A caller may pass another picture than the active one, or a mode other than the one on the
  // page. Other settings come from the state.
  const model = findImageModelFacts(state, state.imageProviderId, state.imageModelId);
  // The override has an effect only for a model that takes generation modes; for the others the
  // request carries no mode, and the text and reference rules below don't apply.
  const capability = model.isCapabilityDriven ? (capabilityOverride ?? state.imageCapability) : undefined;
  const kind = capability && capabilityInputKind(capability);
  // Verbatim prompts keep their outer spaces and may be blank. Otherwise the prompt is trimmed,
  // and one of spaces alone becomes undefined.
  const isPromptVerbatim = model.isServerManaged || kind === 'text';
  // The `satisfies` at the end makes the compiler demand an entry for every request field outside
  // `SetElsewhere`. That is why optional values are written as undefined: a newly added field
  // can't be forgotten here unnoticed.
  return {
    sourceImagePath: kind === 'text' ? '' : (image?.sourceImagePath ?? ''),
    productName: kind === 'text' || !image ? undefined : importedImageName(image, ''),
    ...(kind === 'multi_ref' && {
      referenceImagePaths: listSentReferences(state).map(({ sourceImagePath }) => sourceImagePath),
    }),
    providerId: state.imageProviderId,
    modelId: state.imageModelId,
    generationCapability: capability,
    presetIds: [...state.imagePresetIds],
    fidelity: 'strict',
    quality: state.imageQuality,
    sizePresetId: model.isServerManaged ? resolveSizePresetId(model, state.imageSizePresetId) : undefined,
    productBrief: isPromptVerbatim ? state.imagePrompt : state.imagePrompt.trim() || undefined,
    outputCount: state.imageOutputCount,
    aspectRatio: state.imageAspectRatio,
    exportFormat: state.exportFormat,
  } satisfies Record<Exclude<ProductShotField, SetElsewhere>, unknown>;
}

/**
 * One cause is enough: the 'custom' preset among the chosen ones, a server-managed model, or a
 * mode that works from text.
 */
export function isPromptRequired(state: AppState, capability: ImageGenerationCapability | undefined): boolean {
  const { isServerManaged } = findImageModelFacts(state, state.imageProviderId, state.imageModelId);
  const isTextMode = capability !== undefined && capabilityInputKind(capability) === 'text';
  return state.imagePresetIds.includes('custom') || isServerManaged || isTextMode;
}

/** Everything that the image page shows or tests of what is set up on it. */
export function deriveImageWorkspace(state: AppState): ImageWorkspaceFacts {
  const model = findImageModelFacts(state, state.imageProviderId, state.imageModelId);
  const { domesticModel, cloudModel, isServerManaged, isCapabilityDriven } = model;
  const capability = isCapabilityDriven ? state.imageCapability : undefined;
  const kind = capability && capabilityInputKind(capability);
  const activeImage = findActiveImage(state);
  const hasProductImage = activeImage !== undefined;
  // Text mode is left out first, as it needs no photo and an unclear choice mustn't block it.
  const isPhotoUnclear =
    kind !== 'text' && lacksChosenPhoto(state.imageQueue, state.importedImages, state.activeImagePath);
  const sentReferenceCount = kind === 'multi_ref' ? listSentReferences(state).length : 0;
  const sizePresetId = isServerManaged ? resolveSizePresetId(model, state.imageSizePresetId) : undefined;

  // Server-managed models offer their size presets in the place of qualities. The other models use
  // the qualities of their catalogue entry, or the general list without one.
  const qualityOptions: QualityOption[] = isServerManaged
    ? domesticModel!.sizePresets.map(({ id, label }) => ({ value: id, label }))
    : (cloudModel?.qualities ?? imageQualityIds).map((quality) => qualityOption(state.imageModelId, quality));
  // `sizePresetId` is undefined unless the model is server-managed, so the others fall through to
  // the chosen quality.
  const qualityValue = sizePresetId ?? state.imageQuality;

  const balance = findBalance(state.wallet);
  const quote = state.domesticQuote.value;
  const request = buildImageGenerationRequest(state);
  // Without a quote the cost is 0, which would look free; `isPriced` below tells this apart from a
  // real price.
  const singleCost = isServerManaged
    ? (quote?.estimatedPoints ?? 0)
    : estimateRequestCostCents(request, state.managedImageModels);
  // A quote of 10 points for 3 pictures gives 4 for each, as 10 / 3 is rounded up. The divisor is
  // at least 1, so an output count of 0 can't divide by zero.
  const unitCost = isServerManaged
    ? Math.ceil((quote?.estimatedPoints ?? 0) / Math.max(1, state.imageOutputCount))
    : getUnitPriceCents(request, state.managedImageModels);
  // A single cost of 20 with three imported pictures gives 60. The outputs of each order are
  // already part of the single cost.
  const batchCost = singleCost * state.importedImages.length;
  const isPriced = isServerManaged ? quote !== null : model.isConfigured;
  const promptRequired = isPromptRequired(state, capability);

  // Without a mode the product photo is the one thing needed; with a mode, its own rules decide
  // and count only the references that are really sent.
  const inputValidation: CapabilityInputValidation = capability
    ? validateCapabilityInputs(capability, { hasProductImage, referenceImageCount: sentReferenceCount })
    : hasProductImage
      ? { valid: true }
      : { valid: false, message: '请先添加商品图。' };
  // Shared by the single order and the batch, which replaces two fields of it below. An unclear
  // photo takes the place of the other input checks, so the user is first asked to choose.
  const blockInput: ImageGenerationBlockInput = {
    isGenerating: false, // a running generation blocks nothing: what is added waits in the queue
    inputValidation: isPhotoUnclear ? { valid: false, message: uiTexts.choosePhoto } : inputValidation,
    configuredProvider: model.isConfigured,
    selectedPresetCount: state.imagePresetIds.length,
    promptRequired,
    prompt: state.imagePrompt,
    quoteRequired: isServerManaged,
    quoteLoading: state.domesticQuote.isLoading,
    quoteError: state.domesticQuote.error,
    quoteAvailable: quote !== null,
    hasEnoughBalance: isPriced && canPay(balance, singleCost),
  };
  // Starts again from `inputValidation` and leaves the unclear photo out: a batch covers all
  // imported pictures, so it doesn't matter which one is chosen. Text mode is refused because it
  // has no picture to vary.
  const batchValidation: CapabilityInputValidation =
    state.importedImages.length === 0
      ? { valid: false, message: '请先添加至少一张商品主图。' }
      : kind === 'text'
        ? { valid: false, message: '多商品批处理仅支持商品图生图或参考图生图，请先切换生成模式。' }
        : inputValidation;

  // While the photo is unclear the ratio is derived without a picture, so no match or copy is
  // reported for a photo that the user hasn't chosen.
  return {
    ...model,
    capability,
    isTextMode: kind === 'text',
    isMultiReferenceMode: kind === 'multi_ref',
    activeImage,
    isPhotoUnclear,
    inputImageCount: kind === 'text' ? 0 : Number(hasProductImage) + sentReferenceCount,
    maxReferenceImages: countReferencePlaces(model),
    sentReferenceCount,
    maxOutputCount: isCapabilityDriven ? maxGenerationOutputCount : 4,
    sizePresetId,
    qualityOptions,
    qualityValue,
    qualityName: qualityOptions.find(({ value }) => value === qualityValue)?.label ?? qualityLabel(state.imageQuality),
    balance,
    isPriced,
    unitCost,
    singleCost,
    batchCost,
    hasEnoughBalance: blockInput.hasEnoughBalance,
    promptRequired,
    inputValidation,
    blockReason: getImageGenerationBlockReason(blockInput),
    batchBlockReason: getImageGenerationBlockReason({
      ...blockInput,
      inputValidation: batchValidation,
      hasEnoughBalance: isPriced && canPay(balance, batchCost),
    }),
    ratio: deriveRatioFacts(state, isPhotoUnclear ? undefined : activeImage),
  };
}

/** What keeps the queue waiting: between two runs, or while the cloud does not take the order of this one. */
export function findImageObstacle({ imageQueue, obstacle, templateProgress }: AppState): Obstacle | null {
  // An obstacle left in the state isn't reported once no entry is active.
  if (!hasActiveItems(imageQueue)) return null;
  // The general obstacle goes before those of the templates, of which the first one found is
  // taken.
  return obstacle ?? Object.values(templateProgress).find((progress) => progress.obstacle)?.obstacle ?? null;
}

/** What the retry beside the generate button means: the entry that is open, if any is, else the last job. */
export function findRetriedJob({ imageQueue, imageFailures, activeImageJob }: AppState): ImageGenerationJob | null {
  // With an entry open the last job is no substitute: if that entry has no recorded failure the
  // result is null, so a retry can't repeat the job of another entry.
  const open = imageQueue.find(isEdited);
  if (!open) return activeImageJob;
  return imageFailures.find(({ job }) => findItemJob([job], open))?.job ?? null;
}

/** The job that has made a picture; the newest one may not be in the history yet. */
export function findImageResultJob(
  { activeImageJob, historyJobs }: Pick<AppState, 'activeImageJob' | 'historyJobs'>,
  result: Pick<ImageGenerationResult, 'imagePath'>,
): ImageGenerationJob | undefined {
  return findImageJobWith(activeImageJob ? [activeImageJob, ...historyJobs] : historyJobs, result);
}

/**
 * Dismissed works are hidden here but stay in the state. Results are matched by picture path,
 * failures by their key.
 */
export function listVisibleImageWorks(
  state: Pick<AppState, 'imageResults' | 'imageFailures' | 'dismissedImagePaths' | 'dismissedFailureKeys'>,
): {
  results: AppState['imageResults'];
  failures: FailureEntry[];
  /** Changes exactly when other works are to be seen. */
  signature: string;
} {
  const results = state.imageResults.filter(({ imagePath }) => !state.dismissedImagePaths.has(imagePath));
  const failures = state.imageFailures.filter(({ key }) => !state.dismissedFailureKeys.has(key));
  // Results come before failures: pictures a and b with failure f give "a|b|f". The order counts,
  // so the same works in another order give another signature.
  const signature = [...results.map(({ imagePath }) => imagePath), ...failures.map(({ key }) => key)].join('|');
  return { results, failures, signature };
}
