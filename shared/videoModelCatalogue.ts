/*
 * Holds the video models that the application knows and fits a user's wishes to what a model
 * allows. The functions for ratio, length and resolution first settle on a reference entry: the
 * model itself, or else the first suitable one of its provider. They then return the wanted value
 * if that entry lists it, and a substitute otherwise, so they always answer with something usable
 * as a setting. The order of the entries and of their lists therefore decides the defaults.
 * Nothing here changes at run time.
 */
import type { ProviderId } from './imageModelChoices.ts';
import type { VideoResolution } from './records/models.ts';

/** A video model as the application knows it. The backend's list alone says which ones can be used. */
export interface VideoModelCatalogEntry {
  /**
   * One provider id is ruled out by the type, so no entry can be filed under it.
   */
  providerId: Exclude<ProviderId, 'tovira-cloud'>;
  modelId: string;
  displayName: string;
  /**
   * The first ratio replaces a wanted one that isn't listed.
   */
  aspectRatios: readonly string[];
  /** Whole seconds, rising. */
  durations: readonly number[];
  /**
   * Here too the first is the substitute, so a reordering changes the default.
   */
  resolutions: readonly VideoResolution[];
  /**
   * False would keep the model out of its provider's list and from being the default, though
   * `getVideoModelMeta` would still find it.
   */
  supportsImageToVideo: boolean;
  supportsAudio?: boolean;
  serverManaged?: boolean;
  aspectRatioMode?: 'source' | 'selectable';
  audioMode?: 'model_native' | 'selectable';
  /** The provider's page on the model. */
  sourceUrl: string;
  tencentVod?: { modelName: string; modelVersion: string; fileUsage: 'FirstFrame' | 'Reference' };
}

/** Stands for the ratio of the picture that the video starts from. */
export const firstFrameRatio = '跟随首帧';

export const standardVideoRatios: readonly string[] = ['16:9', '9:16', '1:1', '4:5'];
/**
 * The first frame's ratio leads, so it is what an unknown or missing choice becomes.
 */
export const seedance2SelectableRatios: readonly string[] = [
  firstFrameRatio,
  '16:9',
  '4:3',
  '1:1',
  '3:4',
  '9:16',
  '21:9',
];
export const standardVideoResolutions: readonly VideoResolution[] = ['720p', '1080p'];
/**
 * `listSeconds` can be called above its definition because function declarations are hoisted; as a
 * `const` arrow function it would fail here when the module loads.
 */
export const standardVideoDurations = listSeconds(1, 15);
export const happyHorseDurations = listSeconds(3, 15);
export const seedance20Durations = listSeconds(4, 15);
export const seedance25Durations = listSeconds(4, 30);

/**
 * Shared values for the entries below. What an entry states after the spread replaces them, so the
 * spread must come first.
 */
const standard = {
  aspectRatios: standardVideoRatios,
  durations: standardVideoDurations,
  resolutions: standardVideoResolutions,
  supportsImageToVideo: true,
} as const;

/**
 * `as const` keeps the provider id a literal; widened to `string`, it wouldn't fit the type of an
 * entry.
 */
const wan = {
  ...standard,
  providerId: 'aliyun',
  sourceUrl: 'https://help.aliyun.com/zh/model-studio/image-to-video-api-reference',
} as const;

const seedance = {
  ...standard,
  providerId: 'volcano',
  sourceUrl: 'https://www.volcengine.com/docs/82379/1520757',
} as const;

const tencentVod = {
  ...standard,
  providerId: 'tencent',
  sourceUrl: 'https://cloud.tencent.com/document/product/266/126239',
} as const;

/**
 * The first entry of each provider with image-to-video is its default and the yardstick for
 * unknown models: HappyHorse 1.1 for "aliyun", Doubao Seedance 2.0 for "volcano", Hunyuan 1.5 for
 * "tencent". Add others below these unless the default is to change.
 */
export const videoModelCatalog: readonly VideoModelCatalogEntry[] = [
  {
    providerId: 'aliyun',
    modelId: 'happyhorse-1.1-i2v',
    displayName: 'HappyHorse 1.1',
    aspectRatios: [firstFrameRatio],
    durations: happyHorseDurations,
    resolutions: standardVideoResolutions,
    supportsImageToVideo: true,
    supportsAudio: true,
    serverManaged: true,
    aspectRatioMode: 'source',
    audioMode: 'model_native',
    sourceUrl: 'https://bailian.console.aliyun.com/?tab=model#/model-market/detail/happyhorse-1.1-i2v',
  },
  { ...wan, modelId: 'wanx2.1-i2v-turbo', displayName: 'Wanx 2.1 I2V Turbo' },
  { ...wan, modelId: 'wanx2.1-i2v-plus', displayName: 'Wanx 2.1 I2V Plus' },
  { ...wan, modelId: 'wan2.2-i2v-plus', displayName: 'Wan 2.2 I2V Plus' },
  { ...wan, modelId: 'wan2.2-i2v-flash', displayName: 'Wan 2.2 I2V Flash', resolutions: ['720p'] },
  {
    providerId: 'volcano',
    modelId: 'doubao-seedance-2-0-260128',
    displayName: 'Doubao Seedance 2.0',
    aspectRatios: seedance2SelectableRatios,
    durations: seedance20Durations,
    resolutions: standardVideoResolutions,
    supportsImageToVideo: true,
    supportsAudio: true,
    serverManaged: true,
    aspectRatioMode: 'selectable',
    audioMode: 'selectable',
    sourceUrl: 'https://console.volcengine.com/ark/region:ark+cn-beijing/model/detail?Id=doubao-seedance-2-0',
  },
  {
    providerId: 'volcano',
    modelId: 'doubao-seedance-2-5-260628',
    displayName: 'Doubao Seedance 2.5',
    aspectRatios: [firstFrameRatio],
    durations: seedance25Durations,
    resolutions: ['720p'],
    supportsImageToVideo: true,
    supportsAudio: true,
    serverManaged: true,
    aspectRatioMode: 'source',
    audioMode: 'selectable',
    sourceUrl: 'https://console.volcengine.com/ark/region:ark+cn-beijing/model/detail?Id=doubao-seedance-2-5',
  },
  {
    ...seedance,
    modelId: 'doubao-seedance-2-0-fast-260128',
    displayName: 'Doubao Seedance 2.0 Fast',
    sourceUrl: 'https://console.volcengine.com/ark/region:ark+cn-beijing/model/detail?Id=doubao-seedance-2-0-fast',
  },
  {
    ...seedance,
    modelId: 'doubao-seedance-1-0-pro-250528',
    displayName: 'Doubao Seedance 1.0 Pro',
    resolutions: ['1080p'],
  },
  {
    ...seedance,
    modelId: 'doubao-seedance-1-0-pro-fast-251015',
    displayName: 'Doubao Seedance 1.0 Pro Fast',
    resolutions: ['1080p'],
  },
  {
    ...seedance,
    modelId: 'doubao-seedance-1-0-lite-i2v-250428',
    displayName: 'Doubao Seedance 1.0 Lite I2V',
    resolutions: ['720p'],
  },
  {
    ...seedance,
    modelId: 'doubao-seedance-1-5-pro-251215',
    displayName: 'Doubao Seedance 1.5 Pro',
    resolutions: ['1080p'],
  },
  {
    ...tencentVod,
    modelId: 'tencent-vod-hunyuan-1.5',
    displayName: 'Tencent VOD Hunyuan 1.5',
    supportsAudio: true,
    tencentVod: { modelName: 'Hunyuan', modelVersion: '1.5', fileUsage: 'FirstFrame' },
  },
  {
    ...tencentVod,
    modelId: 'tencent-vod-kling-3.0',
    displayName: 'Tencent VOD Kling 3.0',
    tencentVod: { modelName: 'Kling', modelVersion: '3.0', fileUsage: 'FirstFrame' },
  },
  {
    ...tencentVod,
    modelId: 'tencent-vod-vidu-2.0',
    displayName: 'Tencent VOD Vidu 2.0',
    resolutions: ['720p'],
    tencentVod: { modelName: 'Vidu', modelVersion: '2.0', fileUsage: 'FirstFrame' },
  },
  {
    ...tencentVod,
    modelId: 'tencent-vod-hailuo-2.3',
    displayName: 'Tencent VOD Hailuo 2.3',
    resolutions: ['720p'],
    tencentVod: { modelName: 'Hailuo', modelVersion: '2.3', fileUsage: 'Reference' },
  },
  {
    ...tencentVod,
    modelId: 'tencent-vod-mingmou-1.5',
    displayName: 'Tencent VOD Mingmou 1.5',
    resolutions: ['720p'],
    tencentVod: { modelName: 'Mingmou', modelVersion: '1.5', fileUsage: 'Reference' },
  },
  {
    ...tencentVod,
    modelId: 'tencent-vod-pixverse-4.5',
    displayName: 'Tencent VOD PixVerse 4.5',
    tencentVod: { modelName: 'PixVerse', modelVersion: '4.5', fileUsage: 'FirstFrame' },
  },
];

/**
 * Both ids must match exactly, including case.
 */
export function getVideoModelMeta(providerId: string, modelId: string): VideoModelCatalogEntry | undefined {
  return videoModelCatalog.find((model) => model.providerId === providerId && model.modelId === modelId);
}

/**
 * Keeps the catalogue's order, on which the default relies. An unknown provider gives an empty
 * list.
 */
export function getVideoModelsForProvider(providerId: string): VideoModelCatalogEntry[] {
  return videoModelCatalog.filter((model) => model.providerId === providerId && model.supportsImageToVideo);
}

/**
 * Empty when the provider has no entry, so callers must expect a text that names no model.
 */
export function getDefaultVideoModelId(providerId: string): string {
  return getVideoModelsForProvider(providerId)[0]?.modelId ?? '';
}

/**
 * "16 : 9" counts as "16:9". A model that only follows the first frame turns "16:9" into
 * `firstFrameRatio`; an unknown provider has no list, so that any wish ends as "16:9".
 */
export function getAllowedVideoAspectRatio(providerId: string, modelId: string, value?: string | null): string {
  const ratios = getReferenceModel(providerId, modelId)?.aspectRatios ?? [];
  const ratio = (value ?? '').replace(/\s+/g, '');
  return ratios.includes(ratio) ? ratio : (ratios[0] ?? '16:9');
}

/** The allowed length nearest to the wanted one; of two equally near, the shorter. */
export function getAllowedVideoDuration(providerId: string, modelId: string, value?: number | string | null): number {
  const durations = getReferenceModel(providerId, modelId)?.durations ?? standardVideoDurations;
  // Missing, empty, zero and unreadable values all become 5 seconds. Fractions are rounded up:
  // "4.2" asks for 5.
  const wanted = Math.ceil(Number(value) || 5);
  // The strict comparison keeps the earlier of two equals, which is the shorter one only while the
  // list rises. Wishes out of range end at its limits: with 4 to 30 seconds, 40 gives 30 and 2
  // gives 4. An empty list would throw, as `reduce` has no start value.
  return durations.reduce((nearest, duration) =>
    Math.abs(duration - wanted) < Math.abs(nearest - wanted) ? duration : nearest,
  );
}

/**
 * The match is exact, so "1080P" is not "1080p" and gives the first listed resolution. Where only
 * "720p" is listed, "1080p" becomes "720p".
 */
export function getAllowedVideoResolution(providerId: string, modelId: string, value?: string | null): VideoResolution {
  const resolutions = getReferenceModel(providerId, modelId)?.resolutions ?? [];
  return resolutions.find((resolution) => resolution === value) ?? resolutions[0] ?? '720p';
}

/** A model that the catalogue lacks is judged like the first of its provider. */
function getReferenceModel(providerId: string, modelId: string): VideoModelCatalogEntry | undefined {
  // An unknown "volcano" model thus gets 4 to 15 seconds, as Seedance 2.0 does. Undefined remains
  // only for a provider without suitable entries; the callers then use their own standard values.
  return getVideoModelMeta(providerId, modelId) ?? getVideoModelsForProvider(providerId)[0];
}

/**
 * Both ends are included: 3 to 15 makes 13 values, index 0 giving 3 and index 12 giving 15.
 */
function listSeconds(from: number, to: number): readonly number[] {
  return Array.from({ length: to - from + 1 }, (_, index) => from + index);
}
