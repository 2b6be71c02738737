/*
 * Turns the ids of templates, providers, video models and qualities into the words shown for them.
 * The names come from shared catalogues or small tables here, and a lookup that finds nothing
 * falls back to a general text or, for video models, to the id, so that old records can still be
 * drawn.
 */
import { getOwnValue } from '../../shared/getOwnValue.ts';
import { providerConfigs } from '../../shared/imageModelChoices.ts';
import { productShotPresets } from '../../shared/productShotPresets.ts';
import type { ImageDimensions } from '../../shared/records/images.ts';
import type { ImageQuality } from '../../shared/records/models.ts';
import { getVideoModelMeta } from '../../shared/videoModelCatalogue.ts';
import { uiTexts } from '../ui/uiTexts.ts';

export { imageModelDisplayName } from '../../shared/imageModelChoices.ts';

// How the page names models, templates and qualities, also those that exist no longer.

export const presetNamesById: Readonly<Record<string, { name: string; description: string }>> = Object.fromEntries(
  productShotPresets.map(({ id, name, description }) => [id, { name, description }]),
);

/** The templates as the image page shows them: the user's own prompt comes first. */
export const orderedImagePresets = [
  ...productShotPresets.filter(({ id }) => id === 'custom'),
  ...productShotPresets.filter(({ id }) => id !== 'custom'),
];

/**
 * Asks for own keys only, so that an inherited name such as toString does not pass as a template.
 */
export const isKnownPreset = (value: unknown): value is string =>
  typeof value === 'string' && Object.hasOwn(presetNamesById, value);

export const presetName = (presetId: string): string =>
  getOwnValue(presetNamesById, presetId)?.name ?? uiTexts.unknownPreset;

export const providerDisplayName = (providerId: string): string =>
  getOwnValue(providerConfigs, providerId)?.displayName ?? uiTexts.unknownProvider;

/** Works that came from elsewhere may not tell theirs. */
export const pixelSizeLabel = ({ width, height }: Partial<ImageDimensions> = {}): string =>
  width && height ? `${width} × ${height}` : unknownSize;
/**
 * May stand below pixelSizeLabel, which reads it only when called.
 */
export const unknownSize = '—';

export const videoModelDisplayName = (providerId: string, modelId: string): string =>
  getVideoModelMeta(providerId, modelId)?.displayName ?? modelId;

export const imageQualityIds: readonly ImageQuality[] = ['standard', 'high', 'ultra'];
/**
 * Uses some because includes on this typed list would not accept a plain string.
 */
export const isImageQuality = (value: string): value is ImageQuality => imageQualityIds.some((id) => id === value);

const qualityLabels: Record<string, string> = { ultra: '超清', high: '高清' };
/**
 * The quality standard has no entry in the table and gets its label from the fallback.
 */
export const qualityLabel = (quality: string): string => qualityLabels[quality] ?? '标准';

const modelsNamedBySize = ['gemini-3.1-flash-image', 'gemini-3-pro-image'];
const sizeLabels: Record<string, string> = { ultra: '4K', high: '2K' };

export function qualityOption<Quality extends string>(
  modelId: string,
  quality: Quality,
): { value: Quality; label: string } {
  // For gemini-3-pro-image, high gives 2K and standard, which sizeLabels lacks, gives 1K; for a
  // model outside the list, high gives 高清.
  const label = modelsNamedBySize.includes(modelId) ? (sizeLabels[quality] ?? '1K') : qualityLabel(quality);
  return { value: quality, label };
}
