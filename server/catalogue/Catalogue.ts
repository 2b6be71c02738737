/*
 * Looks up the models on offer by their IDs. The two image families name their sizes and prices
 * differently, and findImageModel brings both to ImageModelTerms so that callers can treat them
 * alike. Cloud models are searched first and would win if both families had the same ID.
 */
import type { ImageGenerationCapability } from '../../shared/domesticImageModels.ts';
import { cloudImageModels } from './cloudImageModels.ts';
import { managedImageModels } from './managedImageModels.ts';
import { videoModels, type VideoModelOffer } from './videoModels.ts';

/** Both families of image models, as far as prices and orders are concerned. */
export interface ImageModelTerms {
  providerId: string;
  modelId: string;
  capabilities: ImageGenerationCapability[];
  aspectRatios: string[];
  /** The member of a request that names the size. */
  sizeField: 'quality' | 'sizePresetId';
  defaultSize: string;
  pointsBySize: Partial<Record<string, number>>;
  pricingVersion: string;
}

/** The models on offer. */
export class Catalogue {
  cloudImageModels = cloudImageModels;
  managedImageModels = managedImageModels;
  videoModels = videoModels;

  findImageModel(modelId: string): ImageModelTerms | undefined {
    const cloudModel = this.cloudImageModels.find((model) => model.modelId === modelId);
    if (cloudModel) {
      const { defaultQuality, pointsByQuality } = cloudModel;
      // For "gpt-image-2" this gives the default size "standard" and the prices 8, 16 and 32.
      return { ...cloudModel, sizeField: 'quality', defaultSize: defaultQuality, pointsBySize: pointsByQuality };
    }
    const model = this.managedImageModels.find(({ id, enabled }) => enabled && id === modelId);
    // The members after the spread must stay there, because they replace any of the same name. An
    // unknown or disabled model gives undefined.
    return (
      model && {
        ...model,
        providerId: model.provider,
        modelId,
        sizeField: 'sizePresetId',
        defaultSize: model.defaultParams.sizePresetId,
      }
    );
  }

  findVideoModel(providerId: string, modelId: string): VideoModelOffer | undefined {
    return this.videoModels.find(
      (model) => model.enabled && model.providerId === providerId && model.modelId === modelId,
    );
  }
}
