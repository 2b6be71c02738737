/*
 * Holds price tables in points for image and video models and looks prices up by provider and
 * model. The tables are built once, when the module loads, from short rows that two helpers expand
 * into full records. A lookup tries the exact model first and then falls back on the order of the
 * rows, so moving a provider's first row changes the estimate for its unlisted models.
 */
import { isManagedDomesticImageModel } from './domesticImageModels.ts';
import type { ProviderId } from './imageModelChoices.ts';

interface ModelPrice {
  providerId: ProviderId;
  modelId: string;
  displayName: string;
  /** The public price document behind the estimate. */
  sourceUrl: string;
  note: string;
}

/**
 * The unit is in the field's name, so a price per image can't pass for one per second.
 */
export interface ImageModelPrice extends ModelPrice {
  pointsPerImage: number;
}

export interface VideoModelPrice extends ModelPrice {
  pointsPerSecond: number;
}

const arkPrices = 'https://www.volcengine.com/docs/82379/1544106';
const hunyuanImagePrices = 'https://cloud.tencent.com/document/product/1729/97731';
const modelStudioPrices = 'https://help.aliyun.com/zh/model-studio/model-pricing';
const tencentVodPrices = 'https://cloud.tencent.com/document/product/266/2838';

/**
 * The points are per image or per second, depending on the helper that expands the row.
 */
type PriceRow = [modelId: string, displayName: string, points: number];

/** For estimates: the backend names what is paid. A model without a row costs as much as the first of its provider. */
export const modelPrices: readonly ImageModelPrice[] = [
  ...priceImages('volcano', arkPrices, '积分按火山方舟 Seedream 公开价格约 1.5 倍并向上取偶数估算。', [
    ['doubao-seedream-5-0-260128', 'Doubao Seedream 5.0', 4],
    ['doubao-seedream-4-0-250828', 'Doubao Seedream 4.0', 4],
    ['doubao-seedream-3-0-t2i-250415', 'Doubao Seedream 3.0', 4],
  ]),
  ...priceImages('tencent', hunyuanImagePrices, '积分按腾讯混元公开生图价格约 1.5 倍并向上取偶数估算。', [
    ['hunyuan-image-rapid', 'Hunyuan Image Rapid', 2],
    ['hunyuan-image', 'Hunyuan Image', 8],
  ]),
];

/** A model without a row costs as much as the first of its provider, or else as the first of all. */
export const videoModelPrices: readonly VideoModelPrice[] = [
  ...priceVideos('aliyun', modelStudioPrices, [
    ['wanx2.1-i2v-turbo', 'Wanx 2.1 I2V Turbo', 4],
    ['wanx2.1-i2v-plus', 'Wanx 2.1 I2V Plus', 16],
    ['wan2.2-i2v-plus', 'Wan 2.2 I2V Plus', 30],
    ['wan2.2-i2v-flash', 'Wan 2.2 I2V Flash', 4],
  ]),
  ...priceVideos('volcano', arkPrices, [
    ['doubao-seedance-2-0-260128', 'Doubao Seedance 2.0', 16],
    ['doubao-seedance-2-0-fast-260128', 'Doubao Seedance 2.0 Fast', 12],
    ['doubao-seedance-1-0-pro-250528', 'Doubao Seedance 1.0 Pro', 12],
    ['doubao-seedance-1-0-pro-fast-251015', 'Doubao Seedance 1.0 Pro Fast', 4],
    ['doubao-seedance-1-0-lite-i2v-250428', 'Doubao Seedance 1.0 Lite I2V', 4],
    ['doubao-seedance-1-5-pro-251215', 'Doubao Seedance 1.5 Pro', 6],
  ]),
  ...priceVideos('tencent', tencentVodPrices, [
    ['tencent-vod-hunyuan-1.5', 'Tencent VOD Hunyuan 1.5', 6],
    ['tencent-vod-kling-3.0', 'Tencent VOD Kling 3.0', 10],
    ['tencent-vod-vidu-2.0', 'Tencent VOD Vidu 2.0', 6],
    ['tencent-vod-hailuo-2.3', 'Tencent VOD Hailuo 2.3', 6],
    ['tencent-vod-mingmou-1.5', 'Tencent VOD Mingmou 1.5', 6],
    ['tencent-vod-pixverse-4.5', 'Tencent VOD PixVerse 4.5', 4],
  ]),
];

/**
 * For example, an unlisted and unmanaged 'tencent' model gets the 2 points of the first Tencent
 * row. A provider without rows, such as 'aliyun' here, gives undefined, which callers must handle.
 */
export function getModelPrice(providerId: string, modelId: string): ImageModelPrice | undefined {
  const row = findModel(modelPrices, providerId, modelId);
  // The backend prices the managed models itself; a guess would only mislead.
  if (row || isManagedDomesticImageModel(providerId, modelId)) return row;
  return modelPrices.find((price) => price.providerId === providerId);
}

/**
 * Unlike the image lookup this one has an answer for whatever it is given: an unlisted 'volcano'
 * model costs 16 points a second, and an unknown provider leads to the first row of all, with 4.
 * The table must therefore keep at least one row.
 */
export function getVideoModelPrice(providerId: string, modelId: string): VideoModelPrice {
  return (
    findModel(videoModelPrices, providerId, modelId) ??
    videoModelPrices.find((price) => price.providerId === providerId) ??
    videoModelPrices[0]!
  );
}

/**
 * Both ids have to match exactly, case included.
 */
function findModel<Price extends ModelPrice>(
  prices: readonly Price[],
  providerId: string,
  modelId: string,
): Price | undefined {
  return prices.find((price) => price.providerId === providerId && price.modelId === modelId);
}

function priceImages(providerId: ProviderId, sourceUrl: string, note: string, rows: PriceRow[]): ImageModelPrice[] {
  return rows.map(([modelId, displayName, pointsPerImage]) => ({
    providerId,
    modelId,
    displayName,
    sourceUrl,
    pointsPerImage,
    note,
  }));
}

/**
 * The shared note speaks of 5 seconds, but the record holds the price of one: at 16 points, 5
 * seconds come to 80.
 */
function priceVideos(providerId: ProviderId, sourceUrl: string, rows: PriceRow[]): VideoModelPrice[] {
  return rows.map(([modelId, displayName, pointsPerSecond]) => ({
    providerId,
    modelId,
    displayName,
    sourceUrl,
    pointsPerSecond,
    note: '默认按 5 秒视频展示，生成时按实际秒数扣费。',
  }));
}
