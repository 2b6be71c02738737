/*
 * Reads the mode, references and picture count of a product shot request, brings it into the form
 * that a job stores, and decides whether two requests ask for the same thing. The mode lies in the
 * beginning and the ending of generationCapability, which are tested apart, so one request can be
 * both text-to-image and a series. Comparing does not normalize first: size presets that differ
 * only in case are equal only after normalizeRequest has run on both.
 */
import { createHash } from 'node:crypto';
import { normalize } from 'node:path';
import { clamp } from '../../shared/clamp.ts';
import { isManagedDomesticImageModel } from '../../shared/domesticImageModels.ts';
import { maxGenerationOutputCount } from '../../shared/maxGenerationOutputCount.ts';
import type { ProductOriginField, ProductShotField, ProductShotRequest } from '../../shared/records/generation.ts';

export const MAX_SERIES_OUTPUT_COUNT = maxGenerationOutputCount;

export const isSeriesRequest = ({ generationCapability }: ProductShotRequest): boolean =>
  generationCapability?.endsWith('_batch') ?? false;
export const isTextToImageRequest = ({ generationCapability }: ProductShotRequest): boolean =>
  generationCapability?.startsWith('text_to_image') ?? false;
export const isServerManagedRequest = ({ providerId, modelId }: ProductShotRequest): boolean =>
  isManagedDomesticImageModel(providerId, modelId);
/**
 * A list that is present wins even when it is empty; the single path counts only when there is no
 * list.
 */
export const listReferencePaths = ({ referenceImagePaths, referenceImagePath }: ProductShotRequest): string[] =>
  referenceImagePaths ?? (referenceImagePath ? [referenceImagePath] : []);

/** Pictures ordered for each template; without a mode it is one. */
export function countOrderedImages(request: ProductShotRequest): number {
  return isSeriesRequest(request) ? clampCount(request.outputCount, 2) : 1;
}

/**
 * Fractions are cut off, and zero or anything that is no number becomes 1 before the limits apply.
 * For a series "abc" thus gives 2, and 3.7 gives 3.
 */
const clampCount = (value: unknown, min: number): number =>
  clamp(Math.trunc(Number(value)) || 1, min, MAX_SERIES_OUTPUT_COUNT);

/** The request as the job keeps it. */
export function normalizeRequest(request: ProductShotRequest): ProductShotRequest {
  // The copy is shallow: fields are replaced or deleted on it, never changed in place, so the
  // caller's request and its arrays stay as they were.
  const normalized: ProductShotRequest = { ...request, outputCount: clampCount(request.outputCount, 1) };
  if (request.generationCapability) normalized.outputCount = countOrderedImages(request);
  const isManaged = request.providerId === 'tovira-cloud' || isServerManagedRequest(request);
  // Pictures left over from another mode would otherwise be stored with an order that is made from
  // text alone. The empty list also makes listReferencePaths return nothing.
  if (isManaged && isTextToImageRequest(request)) {
    delete normalized.maskImagePath;
    delete normalized.referenceImagePath;
    normalized.sourceImagePath = '';
    normalized.referenceImagePaths = [];
    normalized.presetIds = request.presetIds.slice(0, 1);
  }
  // Must follow the cut to one template above, so that a job has at least one preset id in either
  // case.
  if (normalized.presetIds.length === 0) normalized.presetIds = ['custom'];
  const sizePresetId = request.sizePresetId?.trim().toLowerCase();
  if (sizePresetId) normalized.sizePresetId = sizePresetId;
  else delete normalized.sizePresetId;
  return normalized;
}

/** What makes two requests the same, whatever their keys. */
export function normalizeRequestForComparison(
  request: ProductShotRequest,
): Record<Exclude<ProductShotField, ProductOriginField>, unknown> {
  // normalize turns an empty string into ".", so a missing path is kept as "" here. The source
  // path skips this helper, but missing and empty still come out alike.
  const path = (value?: string): string => (value ? normalize(value) : '');
  // The return type demands each field that is not an origin field, so a new request field does
  // not compile until it is added here or declared as origin. Defaults of "" make a missing field
  // equal to an empty one.
  return {
    providerId: request.providerId,
    modelId: request.modelId,
    sourceImagePath: normalize(request.sourceImagePath ?? ''),
    maskImagePath: path(request.maskImagePath),
    referenceImagePath: path(request.referenceImagePath),
    referenceImagePaths: (request.referenceImagePaths ?? []).map((value) => normalize(value)),
    generationCapability: request.generationCapability ?? '',
    purpose: request.purpose ?? '',
    background: request.background ?? '',
    presetIds: request.presetIds,
    fidelity: request.fidelity,
    quality: request.quality ?? '',
    productBrief: request.productBrief ?? '',
    styleGuide: request.styleGuide ?? '',
    posterCopy: request.posterCopy ?? '',
    aspectRatio: request.aspectRatio,
    sizePresetId: request.sizePresetId ?? '',
    exportFormat: request.exportFormat,
    outputCount: isServerManagedRequest(request) && !isSeriesRequest(request) ? 1 : request.outputCount,
  };
}

/**
 * The literal above fixes the key order, so equal content gives equal JSON and an equal digest.
 * The order of presetIds and of the references counts.
 */
export function createProductShotRequestSignature(request: ProductShotRequest): string {
  return createHash('sha256')
    .update(JSON.stringify(normalizeRequestForComparison(request)))
    .digest('hex');
}

export function requestsMatchForIdempotency(a: ProductShotRequest, b: ProductShotRequest): boolean {
  return createProductShotRequestSignature(a) === createProductShotRequestSignature(b);
}
