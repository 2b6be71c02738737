/*
 * Turns an order for images into what the backend gets: paths of pictures beside a request body.
 * Nothing is sent here; an order that doesn't fit is refused with an error before that.
 * createCloudSubmission writes a prompt for each template, while createDomesticSubmission passes
 * on the user's text and settles format, size and limits by the model's catalogue entry. Both
 * build the body with joinFields, which merges one partial object for each field of the order, so
 * an empty object means that the field is not sent under its own name.
 */
import {
  DOMESTIC_IMAGE_CAPABILITIES,
  type DomesticImageModelDefinition,
  type ImageGenerationCapability,
} from '../../shared/domesticImageModels.ts';
import type { ProductShotField, ProductShotRequest } from '../../shared/records/generation.ts';
import type {
  CloudImageJobRequest,
  DomesticImageJobRequest,
  ManagedImageJobInput,
} from '../cloud/managedJobRecords.ts';
import { bindSourceAndReferenceImageRoles, buildPresetPrompt, isPromptVerbatim } from './productShotPrompts.ts';
import { countOrderedImages, isSeriesRequest, listReferencePaths } from './productShotRequests.ts';

/** What the backend gets of an order, beside its key and its owner. */
export interface ImageSubmission<Request> extends Pick<
  ManagedImageJobInput,
  'sourceImagePath' | 'maskImagePath' | 'referenceImagePaths'
> {
  request: Request;
}

/** The cloud gets these as files, within the prompts, or not at all. */
const notInRequest = {
  providerId: {},
  sourceImagePath: {},
  sourceDerivative: {},
  productName: {},
  maskImagePath: {},
  referenceImagePath: {},
  referenceImagePaths: {},
  fidelity: {},
  styleGuide: {},
  posterCopy: {},
};

/** What the cloud is told of each field of an order: a new one doesn't compile before that is decided. */
const joinFields = <Request>(fields: Record<ProductShotField, Partial<Request>>): Request =>
  Object.assign({}, ...Object.values(fields)) as Request;

/**
 * Both kinds of submission use these two messages.
 */
const missingSource = '当前生成模式需要一张商品主图，请先添加商品主图。';
const missingReference = '多参考图模式需要商品主图和至少一张参考图。';

/** For the vendor's own models: a finished prompt for each template. */
export function createCloudSubmission(request: ProductShotRequest): ImageSubmission<CloudImageJobRequest> {
  const references = listReferencePaths(request);
  // Without a stated capability the references decide: one or more give multi_ref_to_image_single,
  // none gives image_to_image_single. Text mode must therefore be asked for explicitly.
  const capability: ImageGenerationCapability =
    request.generationCapability ?? (references.length > 0 ? 'multi_ref_to_image_single' : 'image_to_image_single');
  if (!DOMESTIC_IMAGE_CAPABILITIES.includes(capability)) {
    throw new Error('当前Tovira云端模型不支持所选生成模式，请重新选择。');
  }
  const isTextMode = capability.startsWith('text_to_image');
  const isMultiReference = capability.startsWith('multi_ref_to_image');
  // Only text mode insists on a brief at this point; the other modes can go on without one.
  if (isTextMode && !request.productBrief?.trim()) throw new Error('文生图模式需要输入提示词，请先填写图片生成要求。');
  if (!isTextMode && !request.sourceImagePath) throw new Error(missingSource);
  if (isMultiReference && references.length === 0) throw new Error(missingReference);

  const isEdit = request.purpose === 'canvas_ai_edit';
  // A verbatim order yields a single entry with the brief as it is, under the first template's id
  // or "custom". Otherwise there is one entry for each template.
  const presetPrompts = isPromptVerbatim(request)
    ? [{ presetId: request.presetIds[0] ?? 'custom', prompt: request.productBrief ?? '' }]
    : request.presetIds.map((presetId) => ({ presetId, prompt: buildPresetPrompt(request, presetId) }));
  // Applies to verbatim prompts too, but not to canvas edits. The entries were made just above, so
  // the order itself stays unchanged.
  if (isMultiReference && !isEdit) {
    for (const entry of presetPrompts) entry.prompt = bindSourceAndReferenceImageRoles(entry.prompt);
  }
  // The mode decides which files go along, not what the order holds: a source picture is left out
  // in text mode, a mask outside canvas edits, and of several references the first alone is sent.
  return {
    sourceImagePath: isTextMode ? undefined : request.sourceImagePath,
    maskImagePath: isEdit ? request.maskImagePath : undefined,
    referenceImagePaths: isMultiReference ? references.slice(0, 1) : [],
    request: joinFields<CloudImageJobRequest>({
      ...notInRequest,
      modelId: { modelId: request.modelId },
      purpose: request.purpose ? { purpose: request.purpose } : {},
      generationCapability: { capability },
      quality: { quality: request.quality ?? 'standard' },
      aspectRatio: { aspectRatio: request.aspectRatio },
      exportFormat: { exportFormat: request.exportFormat },
      background: request.background ? { background: request.background } : {},
      outputCount: { outputCount: countOrderedImages(request) },
      presetIds: { presetPrompts },
      productBrief: {}, // in the prompts
      sizePresetId: {}, // only server-managed models have some
    }),
  };
}

export interface DomesticImageSubmission extends ImageSubmission<DomesticImageJobRequest> {
  /** How a series is made. */
  seriesGenerationStrategy?: 'native' | 'orchestrated';
}

/** For server-managed models: the user's own words, within what the live catalogue says of the model. */
export function createDomesticSubmission(
  request: ProductShotRequest,
  model: DomesticImageModelDefinition,
): DomesticImageSubmission {
  // The order's own choice comes before the catalogue's default. With neither, the order is
  // refused rather than given a guessed mode.
  const capability = request.generationCapability ?? model.defaultParams?.capability;
  if (!capability) throw new Error('服务端模型目录缺少默认生成模式，当前模型暂不可用。');
  if (!model.capabilities.includes(capability)) throw new Error('所选云端图片模型不支持当前生成模式，请重新选择。');
  const prompt = request.productBrief ?? '';
  // Trimming serves the test alone; the prompt is sent with its spaces.
  if (!prompt.trim()) throw new Error('请输入图片生成提示词。');
  const needsSource = !capability.startsWith('text_to_image');
  const needsReferences = capability.startsWith('multi_ref_to_image');
  // References on an order of another mode are ignored, so they neither fail it nor count towards
  // the input limit.
  const referenceImagePaths = needsReferences ? listReferencePaths(request) : [];
  if (needsSource && !request.sourceImagePath) throw new Error(missingSource);
  if (needsReferences && referenceImagePaths.length === 0) throw new Error(missingReference);

  const outputCount = countOrderedImages(request);
  // The source counts as one input: with three references the model receives four pictures, in
  // text mode none.
  const inputCount = needsSource ? 1 + referenceImagePaths.length : 0;
  // Runs for single pictures too, because it also enforces the catalogue's limits. Its answer is
  // used for a series alone.
  const strategy = chooseStrategy(model, capability, inputCount, outputCount);
  // The strategy lies beside the request body, not in it, and is absent when the order is no
  // series. An export format other than png asks for jpeg.
  return {
    sourceImagePath: needsSource ? request.sourceImagePath : undefined,
    referenceImagePaths,
    request: joinFields<DomesticImageJobRequest>({
      ...notInRequest,
      modelId: { modelId: request.modelId },
      generationCapability: { capability },
      productBrief: { prompt },
      aspectRatio: { aspectRatio: request.aspectRatio },
      exportFormat: { outputFormat: chooseOutputFormat(model, request.exportFormat === 'png' ? 'png' : 'jpeg') },
      sizePresetId: { sizePresetId: chooseSizePreset(model, request.sizePresetId) },
      outputCount: { outputCount },
      // These models know nothing of them.
      purpose: {},
      quality: {},
      background: {},
      presetIds: {},
    }),
    ...(isSeriesRequest(request) && { seriesGenerationStrategy: strategy }),
  };
}

/** Tests the order against the model's limits, and says whether the model makes the whole series in one call. */
function chooseStrategy(
  model: DomesticImageModelDefinition,
  capability: ImageGenerationCapability,
  inputCount: number,
  outputCount: number,
): 'native' | 'orchestrated' {
  // A missing limit becomes NaN here. The tests below are written as !(x >= 1) because NaN fails
  // every comparison, so they catch it together with zero and negative values.
  const maxInputs = Math.trunc(Number(model.limits?.maxInputImages));
  const maxOutputs = Math.trunc(Number(model.limits?.maxOutputImages));
  if (!(maxInputs >= 1)) throw new Error('服务端模型目录缺少已核实的输入图片上限，当前模型暂不可用。');
  // Too many inputs are an error, whereas too many outputs merely rule out the native way further
  // down.
  if (inputCount > maxInputs) throw new Error(`当前模型最多接收 ${maxInputs} 张输入图，请减少参考图后重试。`);
  if (!(maxOutputs >= 1)) throw new Error('服务端模型目录缺少已核实的输出数量上限，当前模型暂不可用。');
  const isNative = model.nativeCapabilities?.includes(capability) ?? false;
  // The catalogue's stated strategy comes before the derived one, but it can't make a model
  // native: the return below still demands the native capability.
  const strategy = model.seriesGenerationStrategy ?? (isNative ? 'native' : 'orchestrated');
  // The limits surely exist by now, as the tests above throw without them. This one is optional:
  // when missing it is NaN, and maxOutputs alone counts.
  const total = Math.trunc(Number(model.limits.maxTotalInputAndOutput));
  // Inputs use up part of the total: with a total of 15, at most 15 outputs and 3 inputs, the
  // native limit is 12. A series of 12 can then be native, and one of 13 is orchestrated.
  const nativeLimit = total >= 2 ? Math.min(maxOutputs, Math.max(0, total - inputCount)) : maxOutputs;
  return strategy === 'native' && isNative && outputCount <= nativeLimit ? 'native' : 'orchestrated';
}

function chooseOutputFormat(model: DomesticImageModelDefinition, wanted: 'png' | 'jpeg'): string {
  const formats = model.generatedFormats ?? [];
  // Tries the wanted format, then the model's default, each only if the model lists it; after that
  // the first listed one serves. With webp alone in the list, a wish for png gives webp.
  const chosen = [wanted, model.defaultParams?.outputFormat].find((format) => format && formats.includes(format));
  const format = chosen ?? formats[0];
  if (!format) throw new Error('服务端模型目录缺少已核实的输出格式，当前模型暂不可用。');
  return format;
}

function chooseSizePreset(model: DomesticImageModelDefinition, wanted?: string): string {
  const ids = (model.sizePresets ?? []).map(({ id }) => id);
  // A wish is trimmed and put in lower case before the search, so " 2K " looks for "2k". An
  // unknown wish gives way to the default without a message, but unlike with formats the first
  // entry is no substitute.
  const chosen = [wanted?.trim().toLowerCase(), model.defaultParams?.sizePresetId].find((id) => ids.includes(id ?? ''));
  if (!chosen) throw new Error('服务端模型目录缺少已核实的默认尺寸，当前模型暂不可用。');
  return chosen;
}
