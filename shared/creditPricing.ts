import { clamp } from './clamp.ts';
import { maxGenerationOutputCount } from './maxGenerationOutputCount.ts';
import { getModelPrice, getVideoModelPrice } from './modelPrices.ts';
import type { ProductShotRequest, VideoGenerationRequest } from './records/generation.ts';
import type { ImageQuality, ManagedImageModel } from './records/models.ts';

// The backend decides what a job costs; these estimates are shown before it is asked. Every amount counts credits, also
// where an older name says "Cents".

export const creditRatePerYuan = 10;

export const imageQualities: readonly { id: ImageQuality; label: string }[] = [
  { id: 'standard', label: '标准' },
  { id: 'high', label: '高清' },
  { id: 'ultra', label: '超清' },
];

type PricedImageModel = Pick<ProductShotRequest, 'providerId' | 'modelId' | 'quality'>;
type PricedImageRequest = PricedImageModel & Pick<ProductShotRequest, 'presetIds' | 'outputCount'>;
type PricedVideoModel = Pick<VideoGenerationRequest, 'providerId' | 'modelId'>;
type PricedVideoRequest = PricedVideoModel & Pick<VideoGenerationRequest, 'durationSeconds'>;

/** Credits for one image. */
export function getUnitPriceCents(
  { providerId, modelId, quality }: PricedImageModel,
  managedModels: readonly ManagedImageModel[] = [],
): number {
  if (providerId !== 'tovira-cloud') return getModelPrice(providerId, modelId)?.pointsPerImage ?? 0;
  const model = managedModels.find((candidate) => candidate.modelId === modelId);
  return toWholeCredits(model?.pointsByQuality?.[quality || model.defaultQuality || 'standard']);
}

/** Credits for all images of a request: each template, as often as asked. */
export function estimateRequestCostCents(
  request: PricedImageRequest,
  managedModels: readonly ManagedImageModel[] = [],
): number {
  const outputCount = clamp(Math.floor(readNumber(request.outputCount, 1)), 1, maxGenerationOutputCount);
  return getUnitPriceCents(request, managedModels) * (request.presetIds?.length ?? 0) * outputCount;
}

/** Credits for one second of video. */
export function getVideoUnitPriceCents({ providerId, modelId }: PricedVideoModel): number {
  return getVideoModelPrice(providerId, modelId).pointsPerSecond;
}

export function estimateVideoRequestCostCents(request: PricedVideoRequest): number {
  const seconds = clamp(Math.ceil(readNumber(request.durationSeconds, 1)), 1, 15);
  return getVideoUnitPriceCents(request) * seconds;
}

// Made once: the ledger formats hundreds of amounts at a time.
const numberFormat = new Intl.NumberFormat('zh-CN');

/** "1,234积分" */
export function formatCredits(credits: number): string {
  return `${numberFormat.format(toWholeCredits(credits))}积分`;
}

export const formatUsdCents = formatCredits;

/** "¥1,234.5" */
export function formatYuan(yuan: number): string {
  return `¥${numberFormat.format(Math.max(0, readNumber(yuan, 0)))}`;
}

function toWholeCredits(value: number | undefined): number {
  return Math.max(0, Math.floor(readNumber(value, 0)));
}

/** Amounts and counts come from saved state and from the backend, where they may be missing or text. */
function readNumber(value: unknown, fallback: number): number {
  return Number(value) || fallback;
}
