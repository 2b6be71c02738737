import { getManagedDomesticImageModel, type SeriesGenerationStrategy } from '../../shared/domesticImageModels.ts';
import { buildProductShotPrompt } from '../../shared/buildProductShotPrompt.ts';
import type { ProductShotRequest } from '../../shared/records/generation.ts';
import { isSeriesRequest, isServerManagedRequest, isTextToImageRequest } from './productShotRequests.ts';

const roleInstruction = [
  'Input image roles: the first/source image is the authoritative product subject.',
  "Preserve the source product's identity, species or product category, shape, colors, markings, proportions and recognizable details.",
  'The second/reference image is style guidance only for composition, lighting, background, framing and graphic layout.',
  'Do not copy, substitute or merge the product shown in the reference image into the result.',
].join(' ');

/** Tells the model which picture shows the product and which only the style. */
export function bindSourceAndReferenceImageRoles(prompt: string): string {
  return `${roleInstruction} ${prompt.trim()}`.trim();
}

/** The prompt goes out as the user wrote it, without a template around it. */
export function isPromptVerbatim(request: ProductShotRequest): boolean {
  return isTextToImageRequest(request) || request.purpose !== undefined;
}

export function buildPresetPrompt(request: ProductShotRequest, presetId: string): string {
  return buildProductShotPrompt({ ...request, presetId, outputFormat: request.exportFormat });
}

/** The prompts as they were when the job was made. Templates that exist no longer have none. */
export function buildProductShotPromptSnapshots(request: ProductShotRequest): Record<string, string> {
  if (isServerManagedRequest(request) || isPromptVerbatim(request)) {
    const [presetId] = request.presetIds;
    return presetId ? { [presetId]: request.productBrief ?? '' } : {};
  }
  const snapshots: Record<string, string> = {};
  for (const presetId of request.presetIds) {
    try {
      snapshots[presetId] = buildPresetPrompt(request, presetId);
    } catch {
      // An unknown template fails when the job is submitted, with its own message.
    }
  }
  return snapshots;
}

export function resolveSeriesGenerationStrategy(request: ProductShotRequest): SeriesGenerationStrategy | undefined {
  if (!isSeriesRequest(request)) return undefined;
  if (isServerManagedRequest(request)) {
    return (
      getManagedDomesticImageModel(request.providerId, request.modelId)?.seriesGenerationStrategy ?? 'orchestrated'
    );
  }
  return request.providerId === 'tovira-cloud' && request.modelId === 'gpt-image-2' ? 'native' : 'orchestrated';
}
