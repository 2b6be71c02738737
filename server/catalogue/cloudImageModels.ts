/*
 * Defines the cloud image models through one helper, so that they differ only in ID, display name
 * and points. Whatever is set inside the helper, such as the single reference image, holds for
 * each of them.
 */
import { DOMESTIC_IMAGE_CAPABILITIES, SOFTWARE_IMAGE_ASPECT_RATIOS } from '../../shared/domesticImageModels.ts';
import type { ImageQuality, ManagedImageModel } from '../../shared/records/models.ts';
import { pricingVersion } from './pricingVersion.ts';

export type CloudImageModelOffer = ManagedImageModel & { pricingVersion: string };

/**
 * The price type demands points for every quality. The shared lists are copied, so changing one
 * model's list leaves the others alone.
 */
const createModel = (
  modelId: string,
  displayName: string,
  pointsByQuality: Record<ImageQuality, number>,
): CloudImageModelOffer => ({
  providerId: 'tovira-cloud',
  modelId,
  displayName,
  qualities: ['standard', 'high', 'ultra'],
  defaultQuality: 'standard',
  pointsByQuality,
  outputFormats: ['png', 'jpeg', 'webp'],
  capabilities: [...DOMESTIC_IMAGE_CAPABILITIES],
  nativeCapabilities: [...DOMESTIC_IMAGE_CAPABILITIES],
  defaultCapability: 'image_to_image_single',
  aspectRatios: [...SOFTWARE_IMAGE_ASPECT_RATIOS],
  defaultAspectRatio: '1:1',
  supportsReferenceImage: true,
  maxReferenceImages: 1,
  pricingVersion,
});

/** The vendor's own image models. */
export const cloudImageModels = [
  createModel('gpt-image-2', 'GPT Image 2', { standard: 8, high: 16, ultra: 32 }),
  createModel('gemini-3.1-flash-image', 'Nano Banana 2', { standard: 6, high: 10, ultra: 18 }),
  createModel('gemini-3-pro-image', 'Nano Banana Pro', { standard: 12, high: 16, ultra: 28 }),
];
