/**
 * Describes how prompts are ordered and answered, for one request or for several nodes at once. A
 * batch answer names each prompt's node by id, and a delivery joins an answer to the receipt that
 * identifies it. The service configuration offers the models with their prices. These are types
 * alone, so nothing here checks data at run time.
 */
export interface PromptGenerationRequest {
  idempotencyKey: string;
  /** "image" when absent; "text" asks for a direct answer. */
  mediaType?: 'image' | 'video' | 'text';
  providerId: string;
  modelId: string;
  productName?: string;
  style?: string;
  scene?: string;
  extraRequirements?: string;
  productImagePath?: string;
  referenceImagePath?: string;
}

export interface PromptBatchTarget {
  nodeId: string;
  title?: string;
  presetId?: string;
  currentPrompt?: string;
  requirements?: string;
}

/**
 * All targets share one key, provider and model, and a batch can't name a media type.
 */
export interface PromptBatchGenerationRequest extends Omit<PromptGenerationRequest, 'mediaType'> {
  targets: PromptBatchTarget[];
}

/**
 * A failure doesn't fit this type, since `success` can only be true.
 */
interface PromptAnswer {
  success: true;
  costPoints: number;
  remainingPoints: number;
  createdAt: string;
}

export interface PromptGenerationResult extends PromptAnswer {
  prompt: string;
}

export interface PromptBatchGenerationResult extends PromptAnswer {
  prompts: { nodeId: string; prompt: string }[];
}

/** Names a delivered answer that the page has yet to confirm. */
export interface PromptDeliveryReceipt {
  registryId: string;
  deliveryId: string;
  userId: string;
}

export interface PromptDelivery<Result = PromptGenerationResult> {
  payload: Result;
  receipt: PromptDeliveryReceipt;
}

export interface PromptServiceModel {
  providerId: string;
  modelId: string;
  displayName: string;
  costPoints: number;
  textOnlyCostPoints?: number;
  imageInputCostPoints?: number;
  pricingVersion?: string;
  supportsImages?: boolean;
}

export interface PromptServiceConfig {
  available: boolean;
  models?: PromptServiceModel[];
  defaultProviderId?: string;
  defaultModelId?: string;
  /** The one model of older servers. */
  providerId?: string;
  modelId?: string;
  costPoints?: number;
  pricingVersion?: string;
}
