/*
 * Turns image and video jobs into the text that the user reads about them: one-line parameter
 * summaries and the pair of written and sent prompts. Nothing is stored here; each function works
 * from the job, and where given the result, that it receives. A job recovered from incomplete data
 * first has its request fields checked against the recovery metadata, so that doubtful values drop
 * out before the parts are joined. Prompts take the recovered job first, then the recorded texts,
 * and only then a prompt built anew from the request.
 */
import { buildProductShotPrompt } from '../../shared/buildProductShotPrompt.ts';
import type {
  GenerationJob,
  ImageGenerationJob,
  ImageGenerationResult,
  ProductShotRequest,
  VideoGenerationRequest,
  VideoGenerationResult,
} from '../../shared/records/generation.ts';
import { presetName, qualityLabel } from './displayNames.ts';
import { isImageJob, visiblePromptText } from './jobRecords.ts';

/** What is known of a job whose record was put together again from incomplete data. */
interface BrowserRecoveredMetadata {
  /**
   * Without this list no field of a recovered job counts as known.
   */
  knownRequestFields?: string[];
  /**
   * Unless it is true, the original prompt is given as an empty string.
   */
  originalPromptAvailable?: boolean;
  warning?: string;
}

export interface JobPromptInfo {
  /** The user's own text. */
  originalPrompt: string;
  /** What the model received. */
  actualPrompt: string;
  /** Built again from the request, since none was recorded. */
  reconstructed: boolean;
}

type ImageRequest = Partial<ProductShotRequest>;

const capabilityLongLabels: Record<string, string> = {
  text_to_image_single: '文生单图',
  text_to_image_batch: '文生系列组图',
  image_to_image_single: '商品图生单图',
  image_to_image_batch: '商品图生系列组图',
  multi_ref_to_image_single: '多参考图生单图',
  multi_ref_to_image_batch: '多参考图生系列组图',
};
/**
 * The names under which the metadata may list a request field; one of them is enough. They replace
 * the field's own name, so that has to be repeated here if it counts too, as with exportFormat. A
 * field without an entry is looked up by its own name.
 */
const recoveredFieldNames: Record<string, string[]> = {
  generationCapability: ['capability'],
  exportFormat: ['exportFormat', 'outputFormat'],
  presetIds: ['presetPrompts'],
};

/**
 * Undefined for a missing job and for one that was never recovered; callers take both to mean that
 * there is nothing to distrust.
 */
export function getBrowserRecoveredMetadata(job?: GenerationJob | null): BrowserRecoveredMetadata | undefined {
  return job && 'browserRecoveredMetadata' in job ? job.browserRecoveredMetadata : undefined;
}

/** Whether a field of the job's request may be shown: of a recovered job only some can be trusted. */
export function isRequestFieldKnown(job: GenerationJob | null | undefined, field: string): boolean {
  const metadata = getBrowserRecoveredMetadata(job);
  if (!metadata) return true;
  return (recoveredFieldNames[field] ?? [field]).some((name) => metadata.knownRequestFields?.includes(name));
}

/**
 * Parts that are unset, false or only blanks leave no separator behind: '1:1', false, ' ' and
 * 'PNG' give '1:1 · PNG'. Callers can therefore pass conditions straight in.
 */
export function joinParameterSummary(parts: readonly (string | false | null | undefined)[]): string {
  return parts
    .map((part) => (part ? part.trim() : ''))
    .filter(Boolean)
    .join(' · ');
}

export function summarizeImageParameters(parameters: {
  aspectRatio?: string;
  size?: string;
  quality?: string;
  format?: string;
  mode?: string;
}): string {
  const { aspectRatio, size, quality, format, mode } = parameters;
  // A size displaces the quality, so at most one of the two is shown.
  return joinParameterSummary([aspectRatio, size || quality, format?.toUpperCase(), mode]);
}

export function summarizeVideoParameters(parameters: {
  aspectRatio?: string;
  resolution?: string;
  duration?: string;
  audio?: string;
  watermark?: string;
}): string {
  const { aspectRatio, resolution, duration, audio, watermark } = parameters;
  return joinParameterSummary([aspectRatio, resolution?.toUpperCase(), duration, audio, watermark]);
}

/**
 * No capability gives the text for old records, but an unknown one gives undefined, which drops
 * out of a joined summary. Callers that want no text for a missing capability must test for it
 * first.
 */
export function generationCapabilityLongLabel(capability?: string): string | undefined {
  return capability ? capabilityLongLabels[capability] : '历史版本未记录';
}

/** The request's fields, without those that are unset or not to be trusted. */
function readKnownRequest(job: ImageGenerationJob | null | undefined): ImageRequest {
  // Zero, false and empty strings go the same way as unset fields, so the callers need only test
  // for presence.
  return Object.fromEntries(
    Object.entries(job?.request ?? {}).filter(([field, value]) => value && isRequestFieldKnown(job, field)),
  );
}

/** Every recorded parameter of an image job, each with its name. */
export function describeImageJobParameters(
  job?: ImageGenerationJob | null,
  result?: ImageGenerationResult | null,
  presetId?: string,
): string {
  const request = readKnownRequest(job);
  // The result's own template comes first, since a job can have several. If presetIds is not
  // known, even that one stays out.
  const template = isRequestFieldKnown(job, 'presetIds') && (result?.presetId || presetId || request.presetIds?.[0]);
  const mode = request.generationCapability && generationCapabilityLongLabel(request.generationCapability);
  const strategies = { orchestrated: '执行 逐张连续生成', native: '执行 原生系列生成' };
  // Whether there is a size preset is asked of the unfiltered request: quality stays hidden beside
  // a preset even when the preset itself can't be shown.
  const label = joinParameterSummary([
    template && presetName(template),
    request.aspectRatio && `比例 ${request.aspectRatio}`,
    !job?.request?.sizePresetId && request.quality && `质量 ${qualityLabel(request.quality)}`,
    request.sizePresetId && `尺寸 ${request.sizePresetId.toUpperCase()}`,
    request.exportFormat && `格式 ${request.exportFormat.toUpperCase()}`,
    request.outputCount ? `张数 ${request.outputCount}` : undefined,
    mode && `模式 ${mode}`,
    job?.seriesGenerationStrategy && strategies[job.seriesGenerationStrategy],
  ]);
  return label || '历史版本未记录参数';
}

/** The same in one short line. */
export function summarizeImageJobParameters(job?: ImageGenerationJob | null): string {
  // Here a lack of data gives an empty string, not the placeholder text of the long form.
  if (!job?.request) return '';
  const request = readKnownRequest(job);
  return summarizeImageParameters({
    aspectRatio: request.aspectRatio,
    quality: !job.request.sizePresetId && request.quality ? qualityLabel(request.quality) : undefined,
    size: request.sizePresetId?.toUpperCase(),
    format: request.exportFormat,
    mode: request.generationCapability && generationCapabilityLongLabel(request.generationCapability),
  });
}

export function summarizeVideoJobParameters(
  job: GenerationJob | null | undefined,
  result: VideoGenerationResult,
): string {
  const isKnown = (field: string): boolean => isRequestFieldKnown(job, field);
  const request: Partial<VideoGenerationRequest> | undefined = job?.request;
  // The values come from the result, but whether they may be shown depends on the request field of
  // the same name. The watermark is read from the request alone: if known but unset, it reads as
  // none. A duration of zero is left out.
  return summarizeVideoParameters({
    aspectRatio: isKnown('aspectRatio') ? result.aspectRatio : undefined,
    resolution: isKnown('resolution') ? result.resolution : undefined,
    duration: isKnown('durationSeconds') && result.durationSeconds > 0 ? `${result.durationSeconds}s` : undefined,
    watermark: isKnown('watermark') ? (request?.watermark ? '含水印' : '无水印') : undefined,
  });
}

export function readRecoveredPromptInfo(
  job: ImageGenerationJob,
  presetId?: string,
  result?: ImageGenerationResult | null,
): JobPromptInfo | undefined {
  const metadata = getBrowserRecoveredMetadata(job);
  // Undefined tells resolveJobPromptInfo that this is an ordinary job and that it must go on by
  // itself.
  if (!metadata) return undefined;
  const template = presetId || job.request.presetIds?.[0] || 'custom';
  const originalPrompt = metadata.originalPromptAvailable ? (job.request.productBrief ?? '') : '';
  // Falls back from the template's snapshot to the result's prompt and then to the user's text. It
  // is never built from the request, whose fields may be incomplete, hence reconstructed is false.
  const actualPrompt = job.promptSnapshots?.[template] || result?.promptUsed || originalPrompt;
  return { originalPrompt, actualPrompt, reconstructed: false };
}

/** What the user wrote and what the model was told. */
export function resolveJobPromptInfo(
  job: GenerationJob,
  presetId?: string,
  result?: ImageGenerationResult | null,
): JobPromptInfo {
  // A video job has one prompt, which serves as both texts; if it can't be shown, both are empty.
  if (!isImageJob(job)) {
    const prompt = visiblePromptText(job.request.prompt) ?? '';
    return { originalPrompt: prompt, actualPrompt: prompt, reconstructed: false };
  }
  // Has to come before the steps below, which would build a missing prompt from a recovered
  // request.
  const recovered = readRecoveredPromptInfo(job, presetId, result);
  if (recovered) return recovered;
  const { request } = job;
  const template = presetId || request.presetIds?.[0] || 'custom';
  // Blank texts and the cloud's placeholder become undefined here, so neither stops the search nor
  // passes for a recorded prompt.
  const recorded = visiblePromptText(job.promptSnapshots?.[template]) ?? visiblePromptText(result?.promptUsed);
  return {
    originalPrompt: visiblePromptText(request.productBrief) ?? '',
    actualPrompt:
      recorded ?? buildProductShotPrompt({ ...request, presetId: template, outputFormat: request.exportFormat }),
    reconstructed: recorded === undefined,
  };
}
