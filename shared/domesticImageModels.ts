/*
 * Holds the table of server-managed image models together with the modes, ratios, limits and
 * defaults that describe them. Each short row passes through `defineModel` while the module loads,
 * which adds what the models share and works out the rest; the lookups then scan the finished
 * table. The constants that the rows and `defineModel` read must stay above the table, since a
 * `const` can't be read before its line has run. `defineModel` may stand below it because function
 * declarations are hoisted.
 */
import { MEBIBYTE } from './imageFileValidation.ts';

/** The generation modes in the order that every list of modes follows. */
export const DOMESTIC_IMAGE_CAPABILITIES = [
  'text_to_image_single',
  'text_to_image_batch',
  'image_to_image_single',
  'image_to_image_batch',
  'multi_ref_to_image_single',
  'multi_ref_to_image_batch',
] as const;

/**
 * Follows the list above, so a mode added there is accepted here at once.
 */
export type ImageGenerationCapability = (typeof DOMESTIC_IMAGE_CAPABILITIES)[number];

/**
 * `satisfies` rejects an entry that is not a known mode, yet keeps the exact literals. A model
 * whose native modes are just these gets the strategy 'orchestrated'.
 */
export const SINGLE_CAPABILITIES = [
  'text_to_image_single',
  'image_to_image_single',
  'multi_ref_to_image_single',
] as const satisfies ImageGenerationCapability[];

/** Whether the mode makes a series of images. */
export function isBatchCapability(capability: string): boolean {
  // Goes by the ending alone, so an unknown text such as 'x_batch' passes too; a new series mode
  // has to keep this suffix.
  return capability.endsWith('_batch');
}

/** A series of images comes from one call of the upstream model, or from one call for each image. */
export type SeriesGenerationStrategy = 'native' | 'orchestrated';

export const SOFTWARE_IMAGE_ASPECT_RATIOS = [
  '1:1',
  '4:5',
  '5:4',
  '2:3',
  '3:2',
  '3:4',
  '4:3',
  '9:16',
  '16:9',
  '21:9',
  '1:4',
  '4:1',
] as const;

export type ImageAspectRatio = (typeof SOFTWARE_IMAGE_ASPECT_RATIOS)[number];

/**
 * Copies the full list, so a ratio added there is offered by this model too. The Doubao list below
 * is picked by hand and has to be extended separately.
 */
export const QWEN_ASPECT_RATIOS: readonly ImageAspectRatio[] = [...SOFTWARE_IMAGE_ASPECT_RATIOS];
export const DOUBAO_ASPECT_RATIOS: readonly ImageAspectRatio[] = ['1:1', '4:5', '2:3', '3:2', '16:9', '9:16', '1:4'];

export const DOMESTIC_PROVIDER_ID = 'volcano';
export const ALIYUN_MANAGED_PROVIDER_ID = 'aliyun';
/**
 * Serves as the `id` of its row as well, so default and table can't drift apart; after a change,
 * lookups by the former id find nothing.
 */
export const DEFAULT_ALIYUN_IMAGE_MODEL_ID = 'qwen-image-2.0-pro-2026-06-22';
export const DEFAULT_DOMESTIC_MODEL_ID = 'doubao-seedream-5-lite';
export const DEFAULT_DISABLED_REASON = '模型规格、价格、授权和真实生成尚未全部核验，暂未开放。';

export interface ImageSizePreset {
  id: string;
  label: string;
  /**
   * Keeps the spelling of the label, '2K', whereas `id` is the lower-case '2k'.
   */
  upstreamValue: string;
}

/**
 * The limits apply together. With a total of 15, 14 input images leave room for one output,
 * although `maxOutputImages` alone would allow 15.
 */
export interface ImageModelLimits {
  /** Input images count the product image and the references together. */
  minMultiReferenceInputImages: number;
  maxInputImages: number;
  minOutputImages: number;
  /** Of one upstream call. */
  maxOutputImages: number;
  maxFileBytes: number;
  /**
   * Set separately from the limit per file: the default of 100 MiB is less than 14 images of 20
   * MiB, while Qwen's 30 MiB is exactly 3 of 10 MiB.
   */
  maxTaskBytes: number;
  /** Of one upstream call; bounds a native series. */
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
  /** The provider's own id, for reference; requests name the model by `id`. */
  apiModelId: string;
  description: string;
  recommendedScenes: string[];
  tags: string[];
  /**
   * Wider than `ImageAspectRatio`: the rows are checked against that type, but readers of a
   * definition get plain strings.
   */
  aspectRatios: string[];
  /** What the application offers with the model. */
  capabilities: ImageGenerationCapability[];
  /** What the upstream model does in one call. */
  nativeCapabilities: ImageGenerationCapability[];
  seriesGenerationStrategy: SeriesGenerationStrategy;
  defaultParams: {
    capability: ImageGenerationCapability;
    /**
     * Has to be the `id` of one of `sizePresets`. The shared default is '2k', so each shipped row
     * lists '2K' among its sizes.
     */
    sizePresetId: string;
    outputFormat: 'png' | 'jpeg';
    outputCount: number;
  };
  limits: ImageModelLimits;
  sizePresets: ImageSizePreset[];
  generatedFormats: ('png' | 'jpeg')[];
  /**
   * The shipped rows that leave this false generate one format each, which is also their default.
   */
  supportsOutputFormatParameter: boolean;
  recommended: boolean;
  serverManaged: boolean;
  verification: ModelVerification;
  enabled: boolean;
  disabledReason?: string;
  /** Credits per image by size preset; only the backend sends it. */
  pointsBySize?: Record<string, number>;
}

/**
 * Copied into each model, so that changing the verification of one leaves the others as they are.
 */
export const DEFAULT_PENDING_VERIFICATION: Readonly<ModelVerification> = {
  configuredEnabled: false,
  specVerification: 'pending',
  pricingVerification: 'pending',
  authorizationVerification: 'pending',
  smokeTestVerification: 'pending',
};

/** The models as shipped, all disabled: only the backend's catalogue opens one. Read-only for callers. */
export const domesticImageModelDefinitions: readonly DomesticImageModelDefinition[] = [
  defineModel({
    id: DEFAULT_ALIYUN_IMAGE_MODEL_ID,
    name: 'Qwen Image 2.0 Pro',
    provider: 'aliyun',
    apiModelId: 'qwen-image-2.0-pro-2026-06-22',
    description: '阿里云百炼托管的高质量图片生成与编辑模型。',
    recommendedScenes: ['高质量商品图', '商品图编辑', '多参考图创作'],
    tags: ['最新', '高质量', '千问'],
    aspectRatios: QWEN_ASPECT_RATIOS,
    nativeCapabilities: DOMESTIC_IMAGE_CAPABILITIES,
    defaultFormat: 'png',
    limits: {
      maxInputImages: 3,
      maxOutputImages: 4,
      maxTotalInputAndOutput: 7,
      maxFileBytes: 10 * MEBIBYTE,
      maxTaskBytes: 30 * MEBIBYTE,
    },
    sizes: ['1K', '2K'],
    generatedFormats: ['png'],
    recommended: true,
  }),
  defineModel({
    id: 'doubao-seedream-5-pro',
    name: 'Doubao Seedream 5.0 Pro',
    provider: 'volcano',
    apiModelId: 'doubao-seedream-5-0-pro-260628',
    description: '面向精细图像编辑和高质量正式出图。',
    recommendedScenes: ['高质量商业海报', '商品主图', '精细图像编辑'],
    tags: ['高质量', '商业海报', '精细编辑'],
    aspectRatios: DOUBAO_ASPECT_RATIOS,
    nativeCapabilities: SINGLE_CAPABILITIES,
    defaultFormat: 'jpeg',
    limits: { maxInputImages: 10, maxOutputImages: 1 },
    sizes: ['1K', '2K'],
    generatedFormats: ['png', 'jpeg'],
    supportsOutputFormatParameter: true,
  }),
  defineModel({
    id: DEFAULT_DOMESTIC_MODEL_ID,
    name: 'Doubao Seedream 5.0 Lite',
    provider: 'volcano',
    apiModelId: 'doubao-seedream-5-0-260128',
    description: '兼顾效果与效率的通用商品图模型。',
    recommendedScenes: ['日常商品图', '电商场景图', '生成一组系列图'],
    tags: ['推荐', '通用', '快速', '系列组图'],
    aspectRatios: DOUBAO_ASPECT_RATIOS,
    nativeCapabilities: DOMESTIC_IMAGE_CAPABILITIES,
    defaultFormat: 'jpeg',
    limits: { maxTotalInputAndOutput: 15 },
    sizes: ['2K', '3K', '4K'],
    generatedFormats: ['png', 'jpeg'],
    supportsOutputFormatParameter: true,
    recommended: true,
  }),
  defineModel({
    id: 'doubao-seedream-4-5',
    name: 'Doubao Seedream 4.5',
    provider: 'volcano',
    apiModelId: 'doubao-seedream-4-5-251128',
    description: '适合多参考图融合与主体一致性要求较高的场景。',
    recommendedScenes: ['多参考图融合', '主体一致性', '商品系列图'],
    tags: ['多参考图', '稳定', '系列组图'],
    aspectRatios: DOUBAO_ASPECT_RATIOS,
    nativeCapabilities: DOMESTIC_IMAGE_CAPABILITIES,
    defaultFormat: 'jpeg',
    limits: { maxTotalInputAndOutput: 15 },
    sizes: ['2K', '4K'],
    generatedFormats: ['jpeg'],
  }),
  defineModel({
    id: 'doubao-seedream-4',
    name: 'Doubao Seedream 4.0',
    provider: 'volcano',
    apiModelId: 'doubao-seedream-4-0-250828',
    description: '用于基础生图和旧版豆包工作流兼容。',
    recommendedScenes: ['基础商品图', '旧工作流兼容', '商品系列图'],
    tags: ['基础', '稳定', '兼容'],
    aspectRatios: DOUBAO_ASPECT_RATIOS,
    nativeCapabilities: DOMESTIC_IMAGE_CAPABILITIES,
    defaultFormat: 'jpeg',
    limits: { maxTotalInputAndOutput: 15 },
    sizes: ['1K', '2K', '4K'],
    generatedFormats: ['jpeg'],
  }),
];

/**
 * Finds a disabled model as well, and hands out the table's own object rather than a copy.
 * Undefined for an unknown id.
 */
export function getDomesticImageModelById(modelId: string): DomesticImageModelDefinition | undefined {
  return domesticImageModelDefinitions.find(({ id }) => id === modelId);
}

export const getDomesticModelDefinition = getDomesticImageModelById;

export function getManagedDomesticImageModel(
  providerId: string,
  modelId: string,
): DomesticImageModelDefinition | undefined {
  // Both must match: 'aliyun' with 'doubao-seedream-4' finds nothing, although the id exists.
  return domesticImageModelDefinitions.find(({ provider, id }) => provider === providerId && id === modelId);
}

export function isManagedDomesticImageModel(providerId: string, modelId: string): boolean {
  // An unknown pair gives false. Says nothing about `enabled`: a shipped model counts as managed
  // while it is still disabled.
  return getManagedDomesticImageModel(providerId, modelId)?.serverManaged === true;
}

/** What tells one shipped model from another; the rest is the same for all. */
type ModelRow = Pick<
  DomesticImageModelDefinition,
  'id' | 'name' | 'provider' | 'apiModelId' | 'description' | 'recommendedScenes' | 'tags' | 'generatedFormats'
> &
  Partial<Pick<DomesticImageModelDefinition, 'supportsOutputFormatParameter' | 'recommended'>> & {
    aspectRatios: readonly ImageAspectRatio[];
    nativeCapabilities: readonly ImageGenerationCapability[];
    defaultFormat: DomesticImageModelDefinition['defaultParams']['outputFormat'];
    /**
     * Only what differs from the defaults in `defineModel`; Seedream 5.0 Pro gives 10 inputs and 1
     * output and keeps 20 MiB per file.
     */
    limits: Partial<ImageModelLimits>;
    sizes: string[];
  };

/**
 * Takes out the three fields that need converting, so that `row` holds only what can be copied as
 * it stands. The lists are copied because several rows share one constant. One native series mode
 * is enough for 'native'.
 */
function defineModel({ defaultFormat, limits, sizes, ...row }: ModelRow): DomesticImageModelDefinition {
  // The order of the spreads decides who wins: a row overrides the two defaults above it, but not
  // the fields below it, and its own limits come after the shared ones. A size '2K' becomes the
  // preset '2k' with label and upstream value '2K'.
  return {
    supportsOutputFormatParameter: false,
    recommended: false,
    ...row,
    aspectRatios: [...row.aspectRatios],
    capabilities: [...DOMESTIC_IMAGE_CAPABILITIES],
    nativeCapabilities: [...row.nativeCapabilities],
    seriesGenerationStrategy: row.nativeCapabilities.some(isBatchCapability) ? 'native' : 'orchestrated',
    defaultParams: {
      capability: 'image_to_image_single',
      sizePresetId: '2k',
      outputFormat: defaultFormat,
      outputCount: 1,
    },
    limits: {
      minMultiReferenceInputImages: 2,
      maxInputImages: 14,
      minOutputImages: 1,
      maxOutputImages: 15,
      maxFileBytes: 20 * MEBIBYTE,
      maxTaskBytes: 100 * MEBIBYTE,
      ...limits,
    },
    sizePresets: sizes.map((label) => ({ id: label.toLowerCase(), label, upstreamValue: label })),
    serverManaged: true,
    verification: { ...DEFAULT_PENDING_VERIFICATION },
    enabled: false,
    disabledReason: DEFAULT_DISABLED_REASON,
  };
}
