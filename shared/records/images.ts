import type { ImageQuality } from './models.ts';

export type ImageMimeType = 'image/png' | 'image/jpeg' | 'image/webp';

export interface ImageDimensions {
  width: number;
  height: number;
}

/** Where a derived image came from. */
export interface ImageDerivative {
  kind: 'ratio-background-extension' | 'ai-outpaint';
  sourceImagePath: string;
  /** In lowest terms, such as "16:9". */
  targetAspectRatio: string;
  createdAt: string;
  /** Only for "ai-outpaint": the credits charged. */
  billedPoints?: number;
}

/** An image that the system keeps and the page works with. */
export interface ImportedImage {
  sourceImagePath: string;
  /** The picked file, or the image that a derivative was made from. */
  originalPath: string;
  /** What the user calls it, where `originalPath` doesn't tell. */
  originalName?: string;
  contentHash?: string;
  /** A PNG for display, at most 720 pixels wide. */
  previewDataUrl: string;
  mimeType: ImageMimeType;
  sizeBytes: number;
  dimensions: ImageDimensions;
  derivative?: ImageDerivative;
}

export interface LocalCanvasImage {
  bytes: Uint8Array;
  mimeType: ImageMimeType;
}

export interface LocalRatioAdaptationRequest {
  sourceImagePath: string;
  targetAspectRatio: string;
  dataUrl: string;
}

export interface AiRatioAdaptationModelOption {
  providerId: string;
  modelId: string;
  displayName: string;
  targetAspectRatio: string;
  /** Cloud models. */
  quality?: ImageQuality;
  /** Server-managed models. */
  sizePresetId?: string;
  outputFormat: string;
  recommended: boolean;
}

export interface AiRatioAdaptationQuoteRequest {
  sourceImagePath: string;
  targetAspectRatio: string;
  providerId: string;
  modelId: string;
}

export interface AiRatioAdaptationQuote {
  quoteId: string;
  confirmationToken: string;
  expiresAt: string;
  sourceImagePath: string;
  targetAspectRatio: string;
  model: AiRatioAdaptationModelOption;
  estimatedPoints: number;
  unitPoints: number;
  pricingVersion: string;
}

export interface AiRatioAdaptationTask {
  id: string;
  userId: string;
  status: 'creating' | 'queued' | 'running' | 'completed' | 'failed' | 'canceled';
  sourceImagePath: string;
  targetAspectRatio: string;
  model: AiRatioAdaptationModelOption;
  estimatedPoints: number;
  chargedPoints: number;
  pricingVersion: string;
  idempotencyKey: string;
  /** A failed task may run again. */
  recoverable: boolean;
  /** The last failure was a refusal: only the user's wish starts the task again. */
  isRefused?: boolean;
  /** The user has stopped it, and the cloud has not confirmed that yet. */
  isStopOpen?: boolean;
  createdAt: string;
  updatedAt: string;
  remoteJobId?: string;
  warning?: string;
  errorMessage?: string;
  derivative?: ImportedImage;
  ratioMatched?: boolean;
}

export interface AiRatioAdaptationProgress {
  task: AiRatioAdaptationTask;
}
