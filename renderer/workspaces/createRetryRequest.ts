import type { ImageGenerationJob, ProductShotRequest } from '../../shared/records/generation.ts';
import { generationCapabilityOrder, resolveCapabilityForOutputCount } from '../works/generationModes.ts';
import { failedPresetIds } from '../works/jobRecords.ts';

/** Orders the failed templates of a job once more, less the pictures of them that have come and been paid. */
export function createRetryRequest(job: ImageGenerationJob): ProductShotRequest {
  const { idempotencyKey: _key, ...request } = job.request;
  const presetIds = failedPresetIds(job);
  const countMade = (id: string): number => job.results.filter(({ presetId }) => presetId === id).length;
  const outputCount = Math.max(1, ...presetIds.map((id) => request.outputCount - countMade(id)));
  const mode = request.generationCapability;
  const fittingMode = mode && resolveCapabilityForOutputCount(mode, outputCount, generationCapabilityOrder);
  return { ...request, presetIds, outputCount, ...(fittingMode && { generationCapability: fittingMode }) };
}
