/*
 * Describes the image generation modes and chooses among them. A mode joins an input kind (text,
 * product image, or product with reference images) to an output kind, single or series, and
 * generationCapabilityInfo is the table from which both are read. The choosing functions compare
 * the user's mode with those that a model supports, and answer null where none fits. They keep no
 * state: the caller applies what they return.
 */
import { DOMESTIC_IMAGE_CAPABILITIES, type ImageGenerationCapability } from '../../shared/domesticImageModels.ts';
import { maxGenerationOutputCount } from '../../shared/maxGenerationOutputCount.ts';

export { maxGenerationOutputCount };

/**
 * The kind multi_ref needs the product image as well as a reference, as validateCapabilityInputs
 * demands.
 */
export type CapabilityInputKind = 'text' | 'product' | 'multi_ref';

export interface GenerationCapabilityInfo {
  label: string;
  description: string;
  inputKind: CapabilityInputKind;
  outputKind: 'single' | 'series';
}

/** What the user has put in. */
interface CapabilityInputs {
  hasProductImage: boolean;
  referenceImageCount: number;
}

export interface CapabilityInputValidation {
  valid: boolean;
  /**
   * Present only when valid is false.
   */
  message?: string;
}

export interface CapabilityAdaptation {
  /** Null when the model offers no mode at all. */
  capability: ImageGenerationCapability | null;
  /**
   * True also when no mode was found and capability is null.
   */
  changed: boolean;
  message?: string;
}

export interface CapabilitySuggestion {
  capability: ImageGenerationCapability;
  message: string;
}

/**
 * This order also settles ties: adaptCapabilityToModel takes the first match in it.
 */
export const generationCapabilityOrder: readonly ImageGenerationCapability[] = DOMESTIC_IMAGE_CAPABILITIES;

const inputModes: Record<CapabilityInputKind, { label: string; description: string }> = {
  text: { label: '文生图', description: '无需上传商品图，根据提示词生成图片' },
  product: { label: '商品图生图', description: '使用商品主图生成新的商品图片' },
  multi_ref: { label: '参考图生图', description: '使用商品主图和参考图生成新的图片' },
};

/**
 * Both variants of an input kind share label and description, so only outputKind tells them apart.
 * The Record type makes the compiler ask for an entry for each mode of the union.
 */
export const generationCapabilityInfo: Record<ImageGenerationCapability, GenerationCapabilityInfo> = {
  text_to_image_single: { ...inputModes.text, inputKind: 'text', outputKind: 'single' },
  text_to_image_batch: { ...inputModes.text, inputKind: 'text', outputKind: 'series' },
  image_to_image_single: { ...inputModes.product, inputKind: 'product', outputKind: 'single' },
  image_to_image_batch: { ...inputModes.product, inputKind: 'product', outputKind: 'series' },
  multi_ref_to_image_single: { ...inputModes.multi_ref, inputKind: 'multi_ref', outputKind: 'single' },
  multi_ref_to_image_batch: { ...inputModes.multi_ref, inputKind: 'multi_ref', outputKind: 'series' },
};

export const capabilityLabel = (capability: ImageGenerationCapability): string =>
  generationCapabilityInfo[capability].label;

export const capabilityInputKind = (capability: ImageGenerationCapability): CapabilityInputKind =>
  generationCapabilityInfo[capability].inputKind;

export const isSeriesCapability = (capability: ImageGenerationCapability): boolean =>
  generationCapabilityInfo[capability].outputKind === 'series';

/** A mode of a later version has no variant that is known here. */
const knownOr = (variant: string, capability: ImageGenerationCapability): ImageGenerationCapability =>
  generationCapabilityOrder.find((known) => known === variant) ?? capability;

/**
 * Turns image_to_image_batch into image_to_image_single; a mode that already ends in _single comes
 * back unchanged.
 */
export const toSingleCapability = (capability: ImageGenerationCapability): ImageGenerationCapability =>
  knownOr(capability.replace(/_batch$/, '_single'), capability);

export const toBatchCapability = (capability: ImageGenerationCapability): ImageGenerationCapability =>
  knownOr(capability.replace(/_single$/, '_batch'), capability);

/** One capability for each input mode that is offered in either variant. */
export function listSupportedInputModes(
  capabilities: readonly ImageGenerationCapability[],
): ImageGenerationCapability[] {
  // The single variant stands for its input mode even where only the batch one is offered:
  // text_to_image_batch alone yields text_to_image_single. The result must not be read as a list
  // of supported modes.
  return generationCapabilityOrder.filter(
    (capability) =>
      !isSeriesCapability(capability) &&
      (capabilities.includes(capability) || capabilities.includes(toBatchCapability(capability))),
  );
}

export const modelCapabilityTags = listSupportedInputModes;

/** Reads a catalogue's list: known modes only, each once, in canonical order. */
export function normalizeCapabilityList(value: unknown): ImageGenerationCapability[] {
  // Walks the canonical list rather than the given one, which is what drops strangers and
  // duplicates; anything but an array counts as empty.
  return Array.isArray(value) ? generationCapabilityOrder.filter((capability) => value.includes(capability)) : [];
}

/** The variant of the same input mode that makes so many images; the other one when only that is supported. */
export function resolveCapabilityForOutputCount(
  capability: ImageGenerationCapability,
  outputCount: number,
  supported: readonly ImageGenerationCapability[],
): ImageGenerationCapability | null {
  const single = toSingleCapability(capability);
  const batch = toBatchCapability(capability);
  // The count sets a preference, not a condition: for 4 images with only the single variant
  // supported, the single one is returned.
  const candidates = outputCount > 1 ? [batch, single] : [single, batch];
  return candidates.find((candidate) => supported.includes(candidate)) ?? null;
}

/** Where to go from a text mode once there is a product image; null from any other mode. */
export function capabilityAfterProductImageAdded(
  capability: ImageGenerationCapability,
  outputCount: number,
  supported: readonly ImageGenerationCapability[],
): ImageGenerationCapability | null {
  if (capabilityInputKind(capability) !== 'text') return null;
  // The mode named here only fixes the input kind, and the count picks the variant. Null also
  // comes back when the model supports neither.
  return resolveCapabilityForOutputCount('image_to_image_single', outputCount, supported);
}

/** The largest output count that the model and the images already put in leave room for. */
export function clampSeriesOutputCount(
  modelLimit: unknown,
  inputImageCount: unknown,
  totalLimit: unknown = 15,
): number {
  // Anything but a finite number counts as 0, so a missing model limit leaves no room at all; 3.7
  // counts as 3 and -2 as 0.
  const count = (value: unknown): number =>
    typeof value === 'number' && Number.isFinite(value) ? Math.max(0, Math.floor(value)) : 0;
  // Images put in use up the total: with 8 of them and a total of 15, at most 7 remain, and fewer
  // if another limit is lower. With 16 the difference is -1, which the outer max lifts to 0.
  return Math.max(0, Math.min(maxGenerationOutputCount, count(modelLimit), count(totalLimit) - count(inputImageCount)));
}

export function validateCapabilityInputs(
  capability: ImageGenerationCapability,
  { hasProductImage, referenceImageCount }: CapabilityInputs,
): CapabilityInputValidation {
  const kind = capabilityInputKind(capability);
  // Images already added are no obstacle to a text mode.
  if (kind === 'text') return { valid: true };
  // Checked before the references, so somebody who lacks both is asked for the product image
  // first.
  if (!hasProductImage) {
    const message =
      kind === 'multi_ref'
        ? '多参考图模式需要一张商品主图和至少一张参考图，请先添加商品主图'
        : '商品图生成模式需要一张商品主图，请先添加商品主图';
    return { valid: false, message };
  }
  if (kind === 'multi_ref' && referenceImageCount < 1) {
    return { valid: false, message: '多参考图模式需要商品主图和至少一张参考图，请再添加一张参考图' };
  }
  return { valid: true };
}

/** Proposes the reference mode to somebody who has added a reference image in another mode. */
export function suggestMultiReferenceCapability(
  capability: ImageGenerationCapability,
  { hasProductImage, referenceImageCount }: CapabilityInputs,
  supported: readonly ImageGenerationCapability[],
): CapabilitySuggestion | null {
  // Without a product image the proposed mode would fail validateCapabilityInputs at once.
  if (!hasProductImage || referenceImageCount < 1 || capabilityInputKind(capability) === 'multi_ref') return null;
  // The variant with the current output kind comes first, then single before batch. The first
  // entry may recur below, which changes nothing, as find stops at the first supported one.
  const candidates: ImageGenerationCapability[] = [
    isSeriesCapability(capability) ? 'multi_ref_to_image_batch' : 'multi_ref_to_image_single',
    'multi_ref_to_image_single',
    'multi_ref_to_image_batch',
  ];
  const suggested = candidates.find((candidate) => supported.includes(candidate));
  return suggested ? { capability: suggested, message: `已添加参考图，可尝试“${capabilityLabel(suggested)}”` } : null;
}

/** Fits the chosen mode to another model, staying as close to the user's choice as the model allows. */
export function adaptCapabilityToModel(
  current: ImageGenerationCapability,
  model: {
    capabilities: readonly ImageGenerationCapability[];
    defaultParams?: { capability?: ImageGenerationCapability };
  },
): CapabilityAdaptation {
  if (model.capabilities.includes(current)) return { capability: current, changed: false };
  // Put into canonical order, so that the last fallback does not depend on how the model lists its
  // modes.
  const supported = generationCapabilityOrder.filter((capability) => model.capabilities.includes(capability));
  const kind = capabilityInputKind(current);
  // Tries the single variant of the same input kind, then the model's default if it is supported,
  // then the first supported mode. From text_to_image_batch, a model that offers
  // text_to_image_single leads there, whatever its default.
  const choice =
    supported.find((capability) => capabilityInputKind(capability) === kind && !isSeriesCapability(capability)) ??
    supported.find((capability) => capability === model.defaultParams?.capability) ??
    supported[0];
  // Reached only when supported is empty, since supported[0] would otherwise have given a mode.
  if (!choice) return { capability: null, changed: true, message: '该模型当前没有可用的生成模式' };
  // Compares the kinds anew because the default or the first supported mode may also share the old
  // input kind.
  const message =
    capabilityInputKind(choice) === kind
      ? `已保留“${capabilityLabel(choice)}”，并切换为当前模型支持的执行方式`
      : `当前模型不支持“${capabilityLabel(current)}”，已切换为“${capabilityLabel(choice)}”`;
  return { capability: choice, changed: true, message };
}
