import type { ImageGenerationCapability } from '../domesticImageModels.ts';
import type { PartialImport } from '../importPictures.ts';
import type { Obstacle } from '../obstacles.ts';
import type { ImageDerivative, ImageDimensions } from './images.ts';
import type { ImageQuality, VideoResolution } from './models.ts';

export type GenerationJobStatus = 'queued' | 'running' | 'completed' | 'partial' | 'failed' | 'canceled';
export type ImageExportFormat = 'png' | 'jpg' | 'webp';

export interface ProductShotRequest {
  providerId: string;
  modelId: string;
  /** "" for text to image. */
  sourceImagePath: string;
  /** How the source was made from the photo of the product, when it is not the photo itself. */
  sourceDerivative?: ImageDerivative;
  /** What the user calls the product. */
  productName?: string;
  maskImagePath?: string;
  /** Older form of a list of one. */
  referenceImagePath?: string;
  referenceImagePaths?: string[];
  idempotencyKey?: string;
  /** Absent for ordinary product shots. */
  purpose?: 'canvas_ai_edit' | 'ratio_outpaint';
  background?: 'auto' | 'transparent';
  generationCapability?: ImageGenerationCapability;
  presetIds: string[];
  fidelity: string;
  quality?: ImageQuality;
  sizePresetId?: string;
  productBrief?: string;
  styleGuide?: string;
  posterCopy?: string;
  /** Images per preset. */
  outputCount: number;
  aspectRatio: string;
  exportFormat: ImageExportFormat;
}

/** What makes an order what it is. Whoever copies, compares or restores orders names each of these, or nothing compiles. */
export type ProductShotField = Exclude<keyof ProductShotRequest, 'idempotencyKey'>;
/** Where the source comes from. Orders that differ in nothing else are the same. */
export type ProductOriginField = 'sourceDerivative' | 'productName';

export interface VideoGenerationRequest {
  /** The first frame. */
  sourceImagePath: string;
  /** What the user calls the product. */
  productName?: string;
  idempotencyKey?: string;
  providerId: string;
  modelId: string;
  prompt: string;
  aspectRatio: string;
  durationSeconds: number;
  resolution: VideoResolution;
  watermark: boolean;
  enableAudio: boolean;
}

/** One failure of a job, or of one preset of it. */
export interface ProviderError {
  providerId: string;
  presetId?: string;
  code: string;
  message: string;
  retryable: boolean;
}

export interface ImageGenerationResult {
  resultId: string;
  presetId: string;
  providerId: string;
  modelId: string;
  imagePath: string;
  promptUsed: string;
  /** 0 × 0 when no size can be read. */
  dimensions: ImageDimensions;
  warnings: string[];
  createdAt: string;
}

export interface VideoGenerationResult {
  providerId: string;
  modelId: string;
  videoPath: string;
  promptUsed: string;
  aspectRatio: string;
  durationSeconds: number;
  resolution: string;
  warnings: string[];
  createdAt: string;
}

/** The cloud side of a result in the recycle bin. */
export interface CloudResultReference {
  cloudItemId?: string;
  cloudAssetId?: string;
  sha256?: string;
  cloudState: 'not-synced' | 'trashed' | 'failed';
  cloudError?: string;
}

export interface TrashedJobResult extends Partial<CloudResultReference> {
  resultId: string;
  result: ImageGenerationResult;
  /** Its place in the full list, trashed results included. */
  originalIndex: number;
  deletedAt: string;
  /** This deletion took the job's last result and therefore put the whole job into the bin. */
  autoTrashedJob?: true;
}

interface GenerationJobBase {
  id: string;
  userId: string;
  sourceImagePath: string;
  status: GenerationJobStatus;
  errors: ProviderError[];
  createdAt: string;
  updatedAt: string;
  remoteJobId?: string;
  /** Time of the first stop request; never cleared. */
  cancelRequestedAt?: string;
  /** What the cloud has taken for it; of videos it doesn't tell. */
  chargedPoints?: number;
}

export interface ImageGenerationJob extends GenerationJobBase {
  mediaType: 'image';
  request: ProductShotRequest;
  results: ImageGenerationResult[];
  trashedResults?: TrashedJobResult[];
  /** The prompt of each preset as it was when the job was made. */
  promptSnapshots?: Record<string, string>;
  seriesGenerationStrategy?: 'native' | 'orchestrated';
  browserRecoveredMetadata?: { warning?: string };
}

/** As lists have it: without `promptSnapshots`, and "" in `promptUsed` of each result. */
export interface ImageJobWithoutPrompts extends ImageGenerationJob {
  arePromptsOmitted: true;
}

export interface VideoGenerationJob extends GenerationJobBase {
  mediaType: 'video';
  request: VideoGenerationRequest;
  results: VideoGenerationResult[];
}

/** One generation with everything that it made; stored whole. */
export type GenerationJob = ImageGenerationJob | VideoGenerationJob;

/**
 * A long history travels in parts: what has changed since the state that the page knows, the ids of all jobs when some
 * have come or gone, and the jobs with the ids that it names. These lack their prompts, which one job brings by itself.
 */
export type HistoryPart = 'without-prompts' | { since: string } | 'ids' | string[] | { jobId: string };

export interface HistoryChanges {
  state: string;
  /** Whether the history still lists each job that has changed; null when the state is not of this history. */
  listed: Record<string, boolean> | null;
}

export type TrashedGenerationJob = GenerationJob & {
  /** The job as a whole is in the bin, not only some of its results. */
  wholeJobTrashed: boolean;
};

export type GenerationProgressStatus = 'running' | 'completed' | 'failed' | 'canceled';

export interface VideoProgress {
  jobId: string;
  status: GenerationProgressStatus;
  message: string;
  /** The idempotency key of the request that the report belongs to. */
  requestId?: string;
}

export interface GenerationProgress extends VideoProgress {
  presetId: string;
  /** What keeps the cloud from taking the order, which is sent again and again. */
  obstacle?: Obstacle;
}

/** What has become of the library or of an import. It travels with the reports of jobs, but is of none. */
export type LibraryNews =
  | {
      /** Records that have just come or gone because of the user's other computers. */
      receivedIds: string[];
      /** What was changed here and elsewhere: by its id that of the copy that now holds the changes of this computer. */
      copyIds: Record<string, string>;
    }
  | {
      /** What became of a choice of several files when not all were pictures. */
      partialImport: PartialImport;
    };

export interface HistoryResultRequest {
  jobId: string;
  resultId?: string;
  resultPath: string;
  mediaType?: 'image' | 'video';
}

export interface TrashedResultRequest {
  jobId: string;
  resultId: string;
}

export interface JobResultDeletion {
  removed: boolean;
  movedToTrash: boolean;
  job?: GenerationJob;
  trashedResult?: TrashedJobResult;
}

export interface TrashedResultChange {
  changed: boolean;
  job?: GenerationJob;
  trashedResult?: TrashedJobResult;
}

export interface PermanentResultDeletion extends TrashedResultChange {
  cloudDeleted?: boolean;
  localFileDeleted?: boolean;
}
