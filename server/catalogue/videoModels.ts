import type { VideoResolution, VideoSettlementMode } from '../../shared/records/models.ts';
import { pricingVersion } from './pricingVersion.ts';

/** A video model as the server offers it; a price by the second or, when tokens are billed, what is held back. */
export interface VideoModelOffer {
  providerId: string;
  modelId: string;
  displayName: string;
  enabled: boolean;
  sourceMode: 'first_frame';
  resolutions: VideoResolution[];
  defaultResolution: VideoResolution;
  durations: number[];
  minDurationSeconds: number;
  maxDurationSeconds: number;
  defaultDurationSeconds: number;
  aspectRatioMode: 'source' | 'selectable';
  aspectRatios: string[];
  audioMode: 'model_native' | 'selectable';
  supportsImageToVideo: boolean;
  supportsAudio: boolean;
  settlementMode: VideoSettlementMode;
  pointsPerSecondByResolution?: Partial<Record<VideoResolution, number>>;
  reservationPointsByResolution?: Partial<Record<VideoResolution, number>>;
  maxReservationCompletionTokens?: number;
  pricingVersion: string;
  sourceUrl: string;
}

/** The video keeps the ratio of its first frame. */
export const sourceRatio = '跟随首帧';

const common = {
  enabled: true,
  sourceMode: 'first_frame',
  resolutions: ['720p', '1080p'] as VideoResolution[],
  defaultResolution: '720p',
  defaultDurationSeconds: 5,
  supportsImageToVideo: true,
  supportsAudio: true,
  pricingVersion,
  sourceUrl: '',
} as const;

const durations = (from: number, to: number) => ({
  durations: Array.from({ length: to - from + 1 }, (_, index) => from + index),
  minDurationSeconds: from,
  maxDurationSeconds: to,
});

export const videoModels: VideoModelOffer[] = [
  {
    ...common,
    ...durations(3, 15),
    providerId: 'aliyun',
    modelId: 'happyhorse-1.1-i2v',
    displayName: 'HappyHorse 1.1',
    aspectRatioMode: 'source',
    aspectRatios: [sourceRatio],
    audioMode: 'model_native',
    settlementMode: 'duration_seconds',
    pointsPerSecondByResolution: { '720p': 8, '1080p': 14 },
  },
  {
    ...common,
    ...durations(4, 15),
    providerId: 'volcano',
    modelId: 'doubao-seedance-2-0-260128',
    displayName: 'Doubao Seedance 2.0',
    aspectRatioMode: 'selectable',
    aspectRatios: [sourceRatio, '16:9', '4:3', '1:1', '3:4', '9:16', '21:9'],
    audioMode: 'selectable',
    settlementMode: 'duration_seconds',
    pointsPerSecondByResolution: { '720p': 10, '1080p': 16 },
  },
  {
    ...common,
    ...durations(4, 30),
    providerId: 'volcano',
    modelId: 'doubao-seedance-2-5-260628',
    displayName: 'Doubao Seedance 2.5',
    resolutions: ['720p'],
    aspectRatioMode: 'source',
    aspectRatios: [sourceRatio],
    audioMode: 'selectable',
    settlementMode: 'completion_tokens',
    reservationPointsByResolution: { '720p': 360 },
    maxReservationCompletionTokens: 720_000,
  },
];
