/*
 * Reduces an image or video order to the fields that a price request carries, filling gaps from
 * the definition of the model. Both functions only build the object; sending it is left to the
 * caller.
 */
import type { DomesticImageModelDefinition } from '../../../shared/domesticImageModels.ts';
import type { ProductShotRequest, VideoGenerationRequest } from '../../../shared/records/generation.ts';
import type {
  DomesticImageQuoteRequest,
  ManagedVideoModel,
  VideoQuoteRequest,
} from '../../../shared/records/models.ts';

// What the server is asked for the price of an order.

export function buildDomesticQuoteRequest(
  request: ProductShotRequest,
  { id: modelId, generatedFormats, defaultParams }: DomesticImageModelDefinition,
): DomesticImageQuoteRequest {
  // Missing references become an empty list, so they can be counted below: a source picture and
  // two references make an inputImageCount of 3.
  const { sourceImagePath, referenceImagePaths = [], aspectRatio, sizePresetId = '', outputCount } = request;
  // Every export format but png is asked for as jpeg. If the model doesn't generate that format,
  // its default output format is used instead.
  const format = request.exportFormat === 'png' ? 'png' : 'jpeg';
  return {
    modelId,
    capability: request.generationCapability ?? defaultParams.capability,
    prompt: '',
    aspectRatio,
    sizePresetId,
    outputFormat: generatedFormats.includes(format) ? format : defaultParams.outputFormat,
    outputCount,
    inputImageCount: Number(Boolean(sourceImagePath)) + referenceImagePaths.length,
  };
}

export function buildVideoQuoteRequest(
  { durationSeconds, resolution, aspectRatio }: Omit<VideoGenerationRequest, 'idempotencyKey'>,
  { providerId, modelId, aspectRatioMode, aspectRatios }: ManagedVideoModel,
): VideoQuoteRequest {
  // In source mode the ratio of the order gives way to the first one the model lists. The order's
  // own ratio is used only if that list is empty.
  const ratio = aspectRatioMode === 'source' ? (aspectRatios[0] ?? aspectRatio) : aspectRatio;
  return { providerId, modelId, durationSeconds, resolution, aspectRatio: ratio };
}
