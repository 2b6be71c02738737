/*
 * Lists the prompt models with their costs and derives from them the configuration that names a
 * default.
 */
import { pricingVersion } from './pricingVersion.ts';

/** The language models that write prompts; with pictures to look at they cost more. */
export const promptModels = [
  {
    providerId: 'volcano',
    modelId: 'doubao-seed-2-1-pro',
    displayName: '豆包 2.1 Pro',
    costPoints: 4,
    textOnlyCostPoints: 2,
    imageInputCostPoints: 4,
    pricingVersion,
    supportsImages: true,
  },
  {
    providerId: 'aliyun',
    modelId: 'qwen3.7-max-2026-06-08',
    displayName: '千问 3.7 Max',
    costPoints: 6,
    textOnlyCostPoints: 4,
    imageInputCostPoints: 6,
    pricingVersion,
    supportsImages: true,
  },
] as const;

/**
 * The first model is the default, so reordering the list changes the default IDs and the cost
 * shown with them, at present 4 points.
 */
const [{ providerId, modelId, costPoints }] = promptModels;

export const promptConfig = {
  available: true,
  defaultProviderId: providerId,
  defaultModelId: modelId,
  providerId,
  modelId,
  costPoints,
  pricingVersion,
  models: promptModels,
};
