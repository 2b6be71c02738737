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

const disabled = { enabled: false, disabledReason: '该模型正在维护，暂未开放。' };

/** The models on offer. */
export class Catalogue {
  /** Models that are taken off the offer for now. */
  readonly closedModels = new Set<string>();

  listImageModels() {
    return {
      capabilitiesVersion: 2,
      items: cloudImageModels.filter(({ modelId }) => !this.closedModels.has(modelId)),
      domesticItems: managedImageModels.map((model) =>
        this.closedModels.has(model.id) ? { ...model, ...disabled } : model,
      ),
    };
  }

  listVideoModels() {
    const items = videoModels.map((model) =>
      this.closedModels.has(model.modelId) ? { ...model, ...disabled } : model,
    );
    return { items };
  }

  findImageModel(modelId: string): ImageModelTerms | undefined {
    if (this.closedModels.has(modelId)) return undefined;
    const cloudModel = cloudImageModels.find((model) => model.modelId === modelId);
    if (cloudModel) {
      const { defaultQuality, pointsByQuality } = cloudModel;
      return { ...cloudModel, sizeField: 'quality', defaultSize: defaultQuality, pointsBySize: pointsByQuality };
    }
    const model = managedImageModels.find(({ id }) => id === modelId);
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
    if (this.closedModels.has(modelId)) return undefined;
    return videoModels.find((model) => model.providerId === providerId && model.modelId === modelId);
  }
}
