import {
  DOMESTIC_IMAGE_CAPABILITIES,
  type DomesticImageModelDefinition,
  type ImageModelLimits,
} from '../../shared/domesticImageModels.ts';
import { cloudAspectRatios } from './cloudImageModels.ts';
import { pricingVersion } from './pricingVersion.ts';

/** An image model of an outside provider that the server calls for the user. */
export interface ManagedImageModelOffer extends DomesticImageModelDefinition {
  pointsBySize: Record<string, number>;
  pricingVersion: string;
}

const mebibyte = 1024 * 1024;
const capabilities = [...DOMESTIC_IMAGE_CAPABILITIES];
const singleCapabilities = capabilities.filter((capability) => capability.endsWith('_single'));

const common = {
  aspectRatios: ['1:1', '4:5', '2:3', '3:2', '16:9', '9:16', '1:4'],
  capabilities,
  nativeCapabilities: capabilities,
  seriesGenerationStrategy: 'native',
  generatedFormats: ['jpeg'],
  supportsOutputFormatParameter: false,
  recommended: false,
  serverManaged: true,
  verification: {
    configuredEnabled: true,
    specVerification: 'verified',
    pricingVerification: 'verified',
    authorizationVerification: 'verified',
    smokeTestVerification: 'verified',
  },
  enabled: true,
  disabledReason: '',
  pricingVersion,
} as const satisfies Partial<ManagedImageModelOffer>;

const seriesLimits: ImageModelLimits = {
  minMultiReferenceInputImages: 2,
  maxInputImages: 14,
  minOutputImages: 1,
  maxOutputImages: 15,
  maxFileBytes: 20 * mebibyte,
  maxTaskBytes: 100 * mebibyte,
  maxTotalInputAndOutput: 15,
};

/** The sizes of a model with their prices; "2k" is the size that every model starts with. */
const sizes = (pointsBySize: Record<string, number>, outputFormat: 'png' | 'jpeg') => ({
  pointsBySize,
  sizePresets: Object.keys(pointsBySize).map((id) => {
    const label = id.toUpperCase();
    return { id, label, upstreamValue: label };
  }),
  defaultParams: {
    capability: 'image_to_image_single' as const,
    sizePresetId: '2k',
    outputFormat,
    outputCount: 1,
  },
});

export const managedImageModels = [
  {
    ...common,
    ...sizes({ '1k': 6, '2k': 8 }, 'png'),
    id: 'qwen-image-2.0-pro-2026-06-22',
    name: 'Qwen Image 2.0 Pro',
    provider: 'aliyun',
    apiModelId: 'qwen-image-2.0-pro-2026-06-22',
    description: '阿里云百炼托管的高质量图片生成与编辑模型。',
    recommendedScenes: ['高质量商品图', '商品图编辑', '多参考图创作'],
    tags: ['最新', '高质量', '千问'],
    aspectRatios: cloudAspectRatios,
    generatedFormats: ['png'],
    recommended: true,
    limits: {
      ...seriesLimits,
      maxInputImages: 3,
      maxOutputImages: 4,
      maxTotalInputAndOutput: 7,
      maxFileBytes: 10 * mebibyte,
      maxTaskBytes: 30 * mebibyte,
    },
  },
  {
    ...common,
    ...sizes({ '1k': 8, '2k': 12 }, 'jpeg'),
    id: 'doubao-seedream-5-pro',
    name: 'Doubao Seedream 5.0 Pro',
    provider: 'volcano',
    apiModelId: 'doubao-seedream-5-0-pro-260628',
    description: '面向精细图像编辑和高质量正式出图。',
    recommendedScenes: ['高质量商业海报', '商品主图', '精细图像编辑'],
    tags: ['高质量', '商业海报', '精细编辑'],
    nativeCapabilities: singleCapabilities,
    seriesGenerationStrategy: 'orchestrated',
    generatedFormats: ['png', 'jpeg'],
    supportsOutputFormatParameter: true,
    limits: { ...seriesLimits, maxInputImages: 10, maxOutputImages: 1, maxTotalInputAndOutput: undefined },
  },
  {
    ...common,
    ...sizes({ '2k': 4, '3k': 6, '4k': 8 }, 'jpeg'),
    id: 'doubao-seedream-5-lite',
    name: 'Doubao Seedream 5.0 Lite',
    provider: 'volcano',
    apiModelId: 'doubao-seedream-5-0-260128',
    description: '兼顾效果与效率的通用商品图模型。',
    recommendedScenes: ['日常商品图', '电商场景图', '生成一组系列图'],
    tags: ['推荐', '通用', '快速', '系列组图'],
    generatedFormats: ['png', 'jpeg'],
    supportsOutputFormatParameter: true,
    recommended: true,
    limits: seriesLimits,
  },
  {
    ...common,
    ...sizes({ '2k': 4, '4k': 8 }, 'jpeg'),
    id: 'doubao-seedream-4-5',
    name: 'Doubao Seedream 4.5',
    provider: 'volcano',
    apiModelId: 'doubao-seedream-4-5-251128',
    description: '适合多参考图融合与主体一致性要求较高的场景。',
    recommendedScenes: ['多参考图融合', '主体一致性', '商品系列图'],
    tags: ['多参考图', '稳定', '系列组图'],
    limits: seriesLimits,
  },
  {
    ...common,
    ...sizes({ '1k': 4, '2k': 4, '4k': 8 }, 'jpeg'),
    id: 'doubao-seedream-4',
    name: 'Doubao Seedream 4.0',
    provider: 'volcano',
    apiModelId: 'doubao-seedream-4-0-250828',
    description: '用于基础生图和旧版豆包工作流兼容。',
    recommendedScenes: ['基础商品图', '旧工作流兼容', '商品系列图'],
    tags: ['基础', '稳定', '兼容'],
    limits: seriesLimits,
  },
] satisfies ManagedImageModelOffer[] as ManagedImageModelOffer[];
