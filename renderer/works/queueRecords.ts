import type { ProductShotRequest, VideoGenerationRequest } from '../../shared/records/generation.ts';
import type { ImportedImage } from '../../shared/records/images.ts';
import type { VideoSettlementMode } from '../../shared/records/models.ts';

export type GenerationQueueStatus = 'draft' | 'queued' | 'running' | 'completed' | 'partial' | 'failed' | 'canceled';
export type RatioAdaptationMode = 'none' | 'local-background' | 'ai-outpaint';

/** Everything that one queued image generation needs, frozen when the entry is made. */
export interface ImageQueueSnapshot {
  /** None for text to image. */
  sourceImage: ImportedImage | null;
  referenceImages: ImportedImage[];
  /** Never with an idempotency key. */
  request: ProductShotRequest;
  ratioAdaptationMode: RatioAdaptationMode;
  /** An empty prompt is a problem for this entry. */
  promptRequired: boolean;
  modelDisplayName: string;
  qualityDisplayName: string;
  /** In credits. */
  estimatedCostCents: number;
}

export interface VideoQueueSnapshot {
  sourceImage: ImportedImage | null;
  request: Omit<VideoGenerationRequest, 'idempotencyKey'>;
  presetId: string;
  modelDisplayName: string;
  estimatedCostPoints: number;
  settlementMode: VideoSettlementMode;
}

interface QueueItem<Snapshot> {
  id: string;
  createdAt: string;
  updatedAt: string;
  status: GenerationQueueStatus;
  snapshot: Snapshot;
  /** How often it has been ordered anew. Each time is a wish of its own. */
  attempt?: number;
  jobId?: string;
  resultCount?: number;
  errorMessage?: string;
  completedAt?: string;
}

export type ImageQueueItem = QueueItem<ImageQueueSnapshot>;

export interface VideoQueueItem extends QueueItem<VideoQueueSnapshot> {
  /** The key of the order under way; only while the entry runs. */
  requestId?: string;
}

/** An entry whose parameters are open in the workspace. */
export interface EditedItem {
  id: string;
  /** What it is again when its editing ends without saving. */
  formerStatus: GenerationQueueStatus;
}
