/*
 * Describes the catalogue entries of image and video models and the price questions asked before
 * paid work. An entry bounds what can be chosen, a quote request carries the choice, and the quote
 * brings back the estimated points. For work that needs consent, `QuoteConfirmation` then carries
 * the user's answer.
 */
import type { DomesticImageModelDefinition, ImageGenerationCapability } from '../domesticImageModels.ts';

export type ImageQuality = 'standard' | 'high' | 'ultra';
export type VideoResolution = '720p' | '1080p';
export type VideoSettlementMode = 'duration_seconds' | 'completion_tokens';

/** An entry of the cloud image catalogue, as the backend client hands it out. */
export interface ManagedImageModel {
  providerId: string;
  modelId: string;
  displayName: string;
  qualities: ImageQuality[];
  defaultQuality: ImageQuality;
  /**
   * Partial, so a quality listed in `qualities` can lack a price: with `['standard', 'high']` and
   * `{ standard: 3 }`, reading `high` gives undefined.
   */
  pointsByQuality: Partial<Record<ImageQuality, number>>;
  outputFormats: string[];
  /**
   * After `normalizeManagedImageModelForSoftware` this lists every mode of the application,
   * whatever the model can do; `nativeCapabilities` tells what it does in one call.
   */
  capabilities: ImageGenerationCapability[];
  nativeCapabilities: ImageGenerationCapability[];
  /**
   * The normalizer keeps a published value; otherwise it sets "native" if `nativeCapabilities` has
   * a batch mode, and "orchestrated" if not.
   */
  seriesGenerationStrategy?: 'native' | 'orchestrated';
  defaultCapability: ImageGenerationCapability;
  aspectRatios: string[];
  defaultAspectRatio: string;
  supportsReferenceImage: boolean;
  maxReferenceImages: number;
  catalogCapabilitiesVersion?: number;
  pricingVersion?: string;
}

/** An entry of the video catalogue, as the backend client hands it out. */
export interface ManagedVideoModel {
  providerId: 'aliyun' | 'volcano' | 'tencent' | 'tovira-cloud';
  modelId: string;
  displayName: string;
  serverManaged: true;
  enabled: boolean;
  disabledReason?: string;
  sourceMode: 'first_frame';
  aspectRatioMode: 'source' | 'selectable';
  audioMode: 'model_native' | 'selectable' | 'none';
  aspectRatios: string[];
  durations: number[];
  resolutions: VideoResolution[];
  minDurationSeconds: number;
  maxDurationSeconds: number;
  defaultDurationSeconds: number;
  defaultResolution: VideoResolution;
  supportsImageToVideo: true;
  supportsAudio: boolean;
  pointsPerSecondByResolution: Partial<Record<VideoResolution, number>>;
  settlementMode: VideoSettlementMode;
  reservationPoints?: number;
  reservationPointsByResolution?: Partial<Record<VideoResolution, number>>;
  maxReservationCompletionTokens?: number;
  pricingVersion: string;
  sourceUrl: string;
}

/** What the image page asks for a server-managed model. */
export interface DomesticImageQuoteRequest {
  modelId: string;
  capability: ImageGenerationCapability;
  prompt: string;
  aspectRatio: string;
  sizePresetId: string;
  outputFormat: DomesticImageModelDefinition['defaultParams']['outputFormat'];
  outputCount: number;
  inputImageCount: number;
}

/** What the paid edits and outpaints ask. */
export interface ManagedImageQuoteRequest {
  purpose: 'canvas_ai_edit' | 'ratio_outpaint';
  modelId: string;
  capability: ImageGenerationCapability;
  /**
   * Cloud models go by `quality` and server-managed ones by `sizePresetId`; the type itself allows
   * both or neither.
   */
  quality?: ImageQuality;
  sizePresetId?: string;
  outputFormat?: string;
  aspectRatio: string;
  /**
   * The literal type fixes this quote to one picture; a larger count does not compile.
   */
  outputCount: 1;
  presetCount: 1;
  inputImageCount: number;
  referenceImageCount: number;
}

export interface ManagedImageQuote {
  providerId: string;
  modelId: string;
  targetCount: number;
  estimatedPoints: number;
  unitPoints: number;
  pricingVersion: string;
}

export interface VideoQuoteRequest {
  providerId: string;
  modelId: string;
  durationSeconds: number;
  resolution: VideoResolution;
  aspectRatio: string;
}

export interface ManagedVideoQuote {
  providerId: string;
  modelId: string;
  estimatedPoints: number;
  settlementMode: VideoSettlementMode;
  pricingVersion?: string;
}

/** The page's answer to a price quote; a quote starts at most one task. */
export interface QuoteConfirmation {
  /**
   * This and the token come from a quote that has them, such as `CanvasAiEditQuote`;
   * `ManagedImageQuote` and `ManagedVideoQuote` carry neither.
   */
  quoteId: string;
  confirmationToken: string;
  /** The credits that the user saw. */
  expectedPoints: number;
}
