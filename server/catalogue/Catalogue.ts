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

const priceTables = ['pointsByQuality', 'pointsBySize', 'pointsPerSecondByResolution', 'reservationPointsByResolution'];

function multiplyPrices<Offer extends object>(offers: readonly Offer[], factor: number): Offer[] {
  const multiply = (points: Record<string, number>): Record<string, number> =>
    Object.fromEntries(Object.entries(points).map(([size, price]) => [size, price * factor]));
  return offers.map((offer) => {
    const tables = Object.entries(offer).filter(([name]) => priceTables.includes(name));
    return { ...offer, ...Object.fromEntries(tables.map(([name, points]) => [name, multiply(points)])) };
  });
}

const disabled = { enabled: false, disabledReason: '该模型正在维护，暂未开放。' };

/** The models on offer. */
export class Catalogue {
  /** Models that are taken off the offer for now. */
  readonly closedModels = new Set<string>();
  /** What everything costs now, as a multiple of its usual price. */
  priceFactor = 1;

  listImageModels() {
    return {
      capabilitiesVersion: 2,
      items: multiplyPrices(cloudImageModels, this.priceFactor).filter(
        ({ modelId }) => !this.closedModels.has(modelId),
      ),
      domesticItems: multiplyPrices(managedImageModels, this.priceFactor).map((model) =>
        this.closedModels.has(model.id) ? { ...model, ...disabled } : model,
      ),
    };
  }

  listVideoModels() {
    const items = multiplyPrices(videoModels, this.priceFactor).map((model) =>
      this.closedModels.has(model.modelId) ? { ...model, ...disabled } : model,
    );
    return { items };
  }

  findImageModel(modelId: string): ImageModelTerms | undefined {
    if (this.closedModels.has(modelId)) return undefined;
    const cloudModel = multiplyPrices(cloudImageModels, this.priceFactor).find((model) => model.modelId === modelId);
    if (cloudModel) {
      const { defaultQuality, pointsByQuality } = cloudModel;
      return { ...cloudModel, sizeField: 'quality', defaultSize: defaultQuality, pointsBySize: pointsByQuality };
    }
    const model = multiplyPrices(managedImageModels, this.priceFactor).find(({ id }) => id === modelId);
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
    return multiplyPrices(videoModels, this.priceFactor).find(
      (model) => model.providerId === providerId && model.modelId === modelId,
    );
  }
}
