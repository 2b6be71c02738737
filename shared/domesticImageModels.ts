/** The generation modes in the order that every list of modes follows. */
export const DOMESTIC_IMAGE_CAPABILITIES = [
  'text_to_image_single',
  'text_to_image_batch',
  'image_to_image_single',
  'image_to_image_batch',
  'multi_ref_to_image_single',
  'multi_ref_to_image_batch',
] as const;

export type ImageGenerationCapability = (typeof DOMESTIC_IMAGE_CAPABILITIES)[number];
export type SeriesGenerationStrategy = 'native' | 'orchestrated';

export interface ImageSizePreset {
  id: string;
  label: string;
  upstreamValue: string;
}

export interface ImageModelLimits {
  minMultiReferenceInputImages: number;
  maxInputImages: number;
  minOutputImages: number;
  maxOutputImages: number;
  maxFileBytes: number;
  maxTaskBytes: number;
  maxTotalInputAndOutput?: number;
}

export interface ModelVerification {
  configuredEnabled: boolean;
  specVerification: string;
  pricingVerification: string;
  authorizationVerification: string;
  smokeTestVerification: string;
}

/** A server-managed image model, as shipped and as the backend's catalogue describes it. */
export interface DomesticImageModelDefinition {
  id: string;
  name: string;
  provider: 'aliyun' | 'volcano';
  apiModelId: string;
  description: string;
  recommendedScenes: string[];
  tags: string[];
  aspectRatios: string[];
  capabilities: ImageGenerationCapability[];
  nativeCapabilities: ImageGenerationCapability[];
  seriesGenerationStrategy: SeriesGenerationStrategy;
  defaultParams: {
    capability: ImageGenerationCapability;
    sizePresetId: string;
    outputFormat: 'png' | 'jpeg';
    outputCount: number;
  };
  limits: ImageModelLimits;
  sizePresets: ImageSizePreset[];
  generatedFormats: ('png' | 'jpeg')[];
  supportsOutputFormatParameter: boolean;
  recommended: boolean;
  serverManaged: boolean;
  verification: ModelVerification;
  enabled: boolean;
  disabledReason?: string;
  /** Credits per image by size preset; only the backend sends it. */
  pointsBySize?: Record<string, number>;
}
