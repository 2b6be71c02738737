/*
 * Builds queue entries that order the failed templates of a job again, one entry for each template
 * that still lacks pictures. The job's own request is the base, while pictures, model facts and
 * prices come from the page's state, with a minimal record for a picture that the page no longer
 * holds. Separate entries are needed because outputCount holds for a whole request, and templates
 * can lack different numbers of pictures.
 */
import { getUnitPriceCents } from '../../shared/creditPricing.ts';
import { findProductPhoto } from '../../shared/productOrigins.ts';
import type { ImageGenerationJob, ProductShotRequest } from '../../shared/records/generation.ts';
import type { ImportedImage } from '../../shared/records/images.ts';
import type { AppState } from '../page/AppState.ts';
import { qualityOption } from '../works/displayNames.ts';
import { findItemJob, readItemPrice } from '../works/generationQueue.ts';
import { generationCapabilityOrder, resolveCapabilityForOutputCount } from '../works/generationModes.ts';
import { failedPresetIds, listMadeWorks } from '../works/jobRecords.ts';
import type { ImageQueueSnapshot } from '../works/queueRecords.ts';
import { findImageModelFacts } from './deriveImageWorkspace.ts';

/** What a job still owes: its failed templates once more, less the pictures of them that have come and been paid. */
export function createRetrySnapshots(
  state: AppState,
  job: ImageGenerationJob,
  toFileUrl: (path: string) => string,
): ImageQueueSnapshot[] {
  // The old idempotency key stays out, so that the new order can't be taken for a repeat of the
  // first.
  const { idempotencyKey: _key, ...ordered } = job.request;
  const { importedImages, referenceImages, ratioAdaptedImages, managedImageModels, imageQueue } = state;
  const knownImages = [...importedImages, ...referenceImages, ...Object.values(ratioAdaptedImages)];
  /** The page may have forgotten it; its file is what counts. */
  const findImage = (path: string, originalPath = path, originalName?: string): ImportedImage =>
    knownImages.find(({ sourceImagePath }) => sourceImagePath === path) ?? {
      sourceImagePath: path,
      originalPath,
      ...(originalName && { originalName }),
      previewDataUrl: toFileUrl(path),
      mimeType: 'image/png',
      sizeBytes: 0,
      dimensions: { width: 0, height: 0 },
    };
  const { sourceImagePath, referenceImagePaths = [], providerId, modelId, productName } = ordered;
  const { domesticModel, displayName } = findImageModelFacts(state, providerId, modelId);
  const size = domesticModel?.sizePresets.find(({ id }) => id === ordered.sizePresetId);
  const works = listMadeWorks(job);
  const listPrice = domesticModel
    ? (domesticModel.pointsBySize?.[ordered.sizePresetId ?? ''] ?? 0)
    : getUnitPriceCents(ordered, managedImageModels);
  /** What the user has agreed to for each picture, as long as its entry tells. */
  const item = imageQueue.find((each) => findItemJob([job], each));
  // The entry's price covers the whole order, so it is divided by templates times pictures. A
  // price of 240 for 2 templates with 3 pictures each gives 40, and 2 missing pictures then cost
  // 80. Without an entry, the list price counts.
  const unitPrice = item ? readItemPrice(item) / (ordered.presetIds.length * ordered.outputCount) : listPrice;

  return failedPresetIds(job).flatMap((presetId) => {
    const outputCount =
      ordered.outputCount - works.filter((work) => 'presetId' in work && work.presetId === presetId).length;
    // With 4 ordered and 3 made, 1 is left to order. If nothing is left, the empty array makes
    // flatMap skip the template.
    if (outputCount <= 0) return [];
    const mode = ordered.generationCapability;
    // The mode is chosen again for the smaller number of pictures; a job without a mode stays
    // without one.
    const fittingMode = mode && resolveCapabilityForOutputCount(mode, outputCount, generationCapabilityOrder);
    const request: ProductShotRequest = {
      ...ordered,
      presetIds: [presetId],
      outputCount,
      ...(fittingMode && { generationCapability: fittingMode }),
    };
    return {
      sourceImage: sourceImagePath ? findImage(sourceImagePath, findProductPhoto(job), productName) : null,
      referenceImages: referenceImagePaths.map((path) => findImage(path)),
      request,
      ratioAdaptationMode: 'none', // the job has got the photo in its ratio already
      promptRequired: false,
      modelDisplayName: displayName,
      qualityDisplayName: size?.label ?? qualityOption(modelId, ordered.quality ?? 'standard').label,
      estimatedCostCents: unitPrice * outputCount,
    };
  });
}
