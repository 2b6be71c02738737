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

/** What the user has ordered in so many words. Nothing else of a queue is ever sent to the cloud. */
interface QueueOrder {
  /** Whatever is lost or cut off, the order is sent under the same key, and is made and paid once. */
  key: string;
  /** In credits, as the user has seen it. */
  price: number;
  /** The credits were not enough, or the price has risen. It waits until the user orders it again. */
  isUnpaid?: boolean;
}

interface QueueItem<Snapshot> {
  id: string;
  createdAt: string;
  updatedAt: string;
  status: GenerationQueueStatus;
  snapshot: Snapshot;
  /** The latest; none as long as the user has not decided. */
  order?: QueueOrder;
  /** While its parameters are open in the workspace: what it is again when they are left without saving. */
  editedFrom?: GenerationQueueStatus;
  /** Photos were added beside it meanwhile: whose the next one is, only the user can say. */
  hasOtherPhotos?: boolean;
  /** Its prompt has changed, and the cursor is still in it: half a sentence must not be ordered, at the next start either. */
  isBeingTyped?: boolean;
  jobId?: string;
  /** So many works of its job have come to the page. */
  resultCount?: number;
  errorMessage?: string;
  completedAt?: string;
}

export type ImageQueueItem = QueueItem<ImageQueueSnapshot>;

export interface VideoQueueItem extends QueueItem<VideoQueueSnapshot> {
  /** The key of the order under way; only while the entry runs. */
  requestId?: string;
}

export type AnyQueueItem = ImageQueueItem | VideoQueueItem;
