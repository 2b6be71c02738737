import {
  DOMESTIC_IMAGE_CAPABILITIES,
  isBatchCapability,
  SINGLE_CAPABILITIES,
  SOFTWARE_IMAGE_ASPECT_RATIOS,
} from './domesticImageModels.ts';
import type { ManagedImageModel } from './records/models.ts';
import { uniqueValues } from './uniqueValues.ts';

type FittedFields = 'capabilities' | 'nativeCapabilities' | 'seriesGenerationStrategy' | 'aspectRatios';
type PublishedImageModel = Omit<ManagedImageModel, FittedFields> & Partial<Pick<ManagedImageModel, FittedFields>>;

/**
 * Fits a cloud model to the application's six modes: all are offered, and what the model cannot do in one call is made
 * image by image. Only "gpt-image-2" makes series itself.
 */
export function normalizeManagedImageModelForSoftware(model: PublishedImageModel): ManagedImageModel {
  const published = [model.nativeCapabilities, model.capabilities].find(Array.isArray) ?? [];
  const native =
    model.modelId === 'gpt-image-2'
      ? DOMESTIC_IMAGE_CAPABILITIES
      : published.filter((capability) => !isBatchCapability(capability));
  const hasRatios = Array.isArray(model.aspectRatios) && model.aspectRatios.length > 0;
  const nativeCapabilities = uniqueValues(native.length > 0 ? native : SINGLE_CAPABILITIES);
  return {
    ...model,
    capabilities: [...DOMESTIC_IMAGE_CAPABILITIES],
    nativeCapabilities,
    seriesGenerationStrategy:
      model.seriesGenerationStrategy ?? (nativeCapabilities.some(isBatchCapability) ? 'native' : 'orchestrated'),
    aspectRatios: uniqueValues(hasRatios ? model.aspectRatios! : SOFTWARE_IMAGE_ASPECT_RATIOS),
  };
}
