import type { ImageGenerationCapability } from '../../shared/domesticImageModels.ts';
import type { ImageExportFormat, VideoGenerationRequest } from '../../shared/records/generation.ts';
import type { ImageQuality } from '../../shared/records/models.ts';

// The backend's jobs as its calls take and answer them.

export type ManagedJobStatus = 'queued' | 'running' | 'completed' | 'partial' | 'failed' | 'canceled';

export interface ManagedImageArtifact {
  id: string;
  presetId?: string;
  outputIndex: number;
  mimeType: string;
  /** Nobody compares what is not declared. */
  sizeBytes?: number;
}

export interface ManagedImageJob {
  id: string;
  /** Without one that the app knows, the job goes on. */
  status?: ManagedJobStatus;
  /** What it has made so far. */
  artifacts?: ManagedImageArtifact[];
  errorMessage?: string;
  chargedPoints?: number;
}

export interface ManagedVideoArtifact {
  id: string;
  mimeType: string;
  sizeBytes?: number;
  downloadUrl: string;
}

export interface ManagedVideoJob {
  id: string;
  /** Without one that the app knows, the job goes on. */
  status?: ManagedJobStatus;
  artifacts?: ManagedVideoArtifact[];
  errorMessage?: string;
  actualDurationSeconds?: number;
  durationSeconds?: number;
  resolution?: string;
  completionTokens?: number;
}

/** Whose work a call belongs to, and how to end it. */
export interface ManagedRequestContext {
  expectedUserId?: string;
  signal?: AbortSignal;
  timeoutMs?: number;
}

export interface ManagedOrderContext extends ManagedRequestContext {
  expectedUserId: string;
  /** Called before anything of the order is sent. */
  beforeFiles?: () => void;
  /** Called once all files are there. What it throws keeps the order back. */
  beforeOrder?: () => Promise<void>;
}

/** What the job's record says about the file, and the most that the caller takes. */
export interface ManagedArtifactContext extends ManagedRequestContext {
  expectedMimeType: string;
  /** 0 when the record tells none. */
  expectedSize?: number;
  maximumBytes: number;
  /** Hands a video on piece by piece as it arrives. */
  inPieces?: boolean;
}

/** For cloud models: one prompt for each template. */
export interface CloudImageJobRequest {
  modelId: string;
  purpose?: 'canvas_ai_edit' | 'ratio_outpaint';
  capability: ImageGenerationCapability;
  quality: ImageQuality;
  aspectRatio: string;
  exportFormat: ImageExportFormat;
  background?: 'auto' | 'transparent';
  outputCount: number;
  presetPrompts: { presetId: string; prompt: string }[];
}

/** For server-managed models: the one prompt exactly as the user sees it. */
export interface DomesticImageJobRequest {
  modelId: string;
  purpose?: 'ratio_outpaint';
  capability: ImageGenerationCapability;
  aspectRatio: string;
  outputCount: number;
  prompt: string;
  sizePresetId: string;
  outputFormat: string;
}

export type ManagedImageJobRequest = CloudImageJobRequest | DomesticImageJobRequest;

export interface ManagedImageJobInput extends ManagedOrderContext {
  idempotencyKey: string;
  request: ManagedImageJobRequest;
  sourceImagePath?: string;
  maskImagePath?: string;
  referenceImagePaths?: string[];
  /** Counts only without a list. */
  referenceImagePath?: string;
}

export type ManagedVideoJobRequest = Omit<VideoGenerationRequest, 'sourceImagePath' | 'idempotencyKey'>;

export interface ManagedVideoJobInput extends ManagedOrderContext {
  idempotencyKey: string;
  sourceImagePath: string;
  request: ManagedVideoJobRequest;
}
