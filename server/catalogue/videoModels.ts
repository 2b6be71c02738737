import type { VideoResolution, VideoSettlementMode } from '../../shared/records/models.ts';
import { type VideoModelCatalogEntry, videoModelCatalog } from '../../shared/videoModelCatalogue.ts';
import { pricingVersion } from './pricingVersion.ts';

type PointsByResolution = Partial<Record<VideoResolution, number>>;

/** Billed by the second, or by tokens with the most that can come of it held back. */
interface VideoPrice {
  settlementMode: VideoSettlementMode;
  pointsPerSecondByResolution?: PointsByResolution;
  reservationPointsByResolution?: PointsByResolution;
  maxReservationCompletionTokens?: number;
}

export interface VideoModelOffer extends VideoModelCatalogEntry, VideoPrice {
  enabled: boolean;
  sourceMode: 'first_frame';
  minDurationSeconds: number;
  maxDurationSeconds: number;
  defaultDurationSeconds: number;
  defaultResolution: VideoResolution;
  pricingVersion: string;
}

const prices: Record<string, VideoPrice> = {
  'happyhorse-1.1-i2v': {
    settlementMode: 'duration_seconds',
    pointsPerSecondByResolution: { '720p': 8, '1080p': 14 },
  },
  'doubao-seedance-2-0-260128': {
    settlementMode: 'duration_seconds',
    pointsPerSecondByResolution: { '720p': 10, '1080p': 16 },
  },
  'doubao-seedance-2-5-260628': {
    settlementMode: 'completion_tokens',
    reservationPointsByResolution: { '720p': 360 },
    maxReservationCompletionTokens: 720_000,
  },
};

/** Of the models that the app knows, those that the server has a price for. */
export const videoModels: VideoModelOffer[] = videoModelCatalog.flatMap((model) => {
  const price = prices[model.modelId];
  if (!price) return [];
  const offer = {
    ...model,
    ...price,
    // The name stands in every choice and confirmation: nobody orders moving hands or products unawares.
    displayName: `${model.displayName} · 仅运镜`,
    enabled: true,
    sourceMode: 'first_frame' as const,
    minDurationSeconds: Math.min(...model.durations),
    maxDurationSeconds: Math.max(...model.durations),
    defaultDurationSeconds: 5,
    defaultResolution: '720p' as const,
    pricingVersion,
  };
  return [offer];
});
