/*
 * Picks the catalogue models that can extend a picture to a given ratio, and turns a chosen one
 * into a quote request or a job request. An option carries a quality when it comes from the cloud
 * catalogue and a size preset when it is domestic; both builders branch on providerId to read the
 * field that belongs to it. The two requests must agree on purpose, capability, ratio and output
 * count, or the quote would describe a different job.
 */
import type { DomesticImageModelDefinition } from '../../shared/domesticImageModels.ts';
import type { AiRatioAdaptationModelOption } from '../../shared/records/images.ts';
import type { ManagedImageModel, ManagedImageQuoteRequest } from '../../shared/records/models.ts';
import type {
  CloudImageJobRequest,
  DomesticImageJobRequest,
  ManagedImageJobRequest,
} from '../cloud/managedJobRecords.ts';

// Which models can extend a picture, and what the backend is asked for it.

const cloudProviderId = 'tovira-cloud';
const capability = 'image_to_image_single';
const outpaintPrompt =
  '仅扩展原图画布以适配目标比例，完整保留原商品主体、文字、商标、颜色、材质、结构和现有构图内容。' +
  '不要裁切、拉伸、旋转或重绘原有主体；只在画布新增区域自然补全背景、光影和环境，使接缝不可见。' +
  '不得添加无关商品、人物、水印、促销文案或品牌标识。';

/** An entry of a catalogue may lack anything but its name: then it can't be ordered, and the others can. */
type Listed<Model, Sure extends keyof Model> = Partial<Model> & Pick<Model, Sure>;

export function listOutpaintModels(
  cloudModels: readonly Listed<ManagedImageModel, 'modelId'>[],
  domesticModels: readonly Listed<DomesticImageModelDefinition, 'provider' | 'id'>[],
  targetAspectRatio: string,
): AiRatioAdaptationModelOption[] {
  // The ratio is compared as text, so "32:18" does not fit a model that lists "16:9". A missing
  // list counts as not fitting.
  const fits = ({ capabilities, aspectRatios }: { capabilities?: string[]; aspectRatios?: string[] }): boolean =>
    Boolean(capabilities?.includes(capability) && aspectRatios?.includes(targetAspectRatio));

  const domestic = domesticModels.flatMap((model): AiRatioAdaptationModelOption[] => {
    const { provider: providerId, id: modelId, name: displayName = modelId, recommended = false } = model;
    const { sizePresetId, outputFormat } = model.defaultParams ?? {};
    // The job uses the model's default size, so that default must be one of its presets. Without a
    // preset list the model is left out.
    const hasSize = model.sizePresets?.some(({ id }) => id === sizePresetId);
    if (!model.enabled || !fits(model) || !hasSize) return [];
    if (!outputFormat || !model.generatedFormats?.includes(outputFormat)) return [];
    return [{ providerId, modelId, displayName, targetAspectRatio, sizePresetId, outputFormat, recommended }];
  });
  const cloud = cloudModels.flatMap((model): AiRatioAdaptationModelOption[] => {
    const { modelId, displayName = modelId, defaultQuality: quality, outputFormats = [] } = model;
    // PNG wins wherever it is offered. Otherwise the first format is taken: ["jpg", "webp"] gives
    // "jpg", and an empty list gives undefined, which drops the model on the next line.
    const outputFormat = outputFormats.includes('png') ? 'png' : outputFormats[0];
    if (!fits(model) || !quality || !model.qualities?.includes(quality) || !outputFormat) return [];
    const providerId = cloudProviderId;
    return [{ providerId, modelId, displayName, targetAspectRatio, quality, outputFormat, recommended: false }];
  });
  // Recommended models come first, since true counts as 1: a recommended a against a plain b gives
  // 0 - 1 = -1. Equal ones are ordered by display name under Chinese rules.
  return [...domestic, ...cloud].toSorted(
    (a, b) => Number(b.recommended) - Number(a.recommended) || a.displayName.localeCompare(b.displayName, 'zh-CN'),
  );
}

/**
 * Accepts both spellings of JPEG and returns one. Other formats, such as "webp", throw before a
 * request is built.
 */
export function toDomesticGeneratedFormat(outputFormat: string): 'png' | 'jpeg' {
  if (outputFormat === 'png') return 'png';
  if (outputFormat === 'jpeg' || outputFormat === 'jpg') return 'jpeg';
  throw new Error('所选国内模型不支持可用的 AI 扩图输出格式。');
}

/**
 * A cloud model is quoted by quality, a domestic one by size preset and format. The counts are
 * fixed at one input image and one output.
 */
export function buildQuoteRequest(model: AiRatioAdaptationModelOption): ManagedImageQuoteRequest {
  return {
    purpose: 'ratio_outpaint',
    modelId: model.modelId,
    capability,
    aspectRatio: model.targetAspectRatio,
    outputCount: 1,
    presetCount: 1,
    inputImageCount: 1,
    referenceImageCount: 0,
    ...(model.providerId === cloudProviderId
      ? { quality: model.quality }
      : { sizePresetId: model.sizePresetId, outputFormat: toDomesticGeneratedFormat(model.outputFormat) }),
  };
}

export function buildJobRequest(model: AiRatioAdaptationModelOption): ManagedImageJobRequest {
  const { modelId, targetAspectRatio: aspectRatio, outputFormat } = model;
  const common = { purpose: 'ratio_outpaint', modelId, capability, aspectRatio, outputCount: 1 } as const;
  // The two kinds spell JPEG differently: "jpeg" becomes "jpg" here, and "jpg" becomes "jpeg" in
  // the domestic request. The prompt travels as a single preset here, while the domestic one is
  // plain text with the ratio added.
  if (model.providerId === cloudProviderId) {
    return {
      ...common,
      quality: model.quality ?? 'standard',
      exportFormat: (outputFormat === 'jpeg' ? 'jpg' : outputFormat) as CloudImageJobRequest['exportFormat'],
      presetPrompts: [{ presetId: 'scene', prompt: outpaintPrompt }],
    } satisfies CloudImageJobRequest;
  }
  return {
    ...common,
    prompt: `${outpaintPrompt} 目标比例为 ${aspectRatio}。`,
    sizePresetId: model.sizePresetId ?? '',
    outputFormat: toDomesticGeneratedFormat(outputFormat),
  } satisfies DomesticImageJobRequest;
}
