import type {
  ImageExportFormat,
  ImageGenerationResult,
  VideoGenerationRequest,
} from '../../shared/records/generation.ts';
import type { VideoResolution } from '../../shared/records/models.ts';
import type { VideoModelCatalogEntry } from '../../shared/videoModelCatalogue.ts';

export interface ProviderRunContext {
  jobId: string;
  presetId: string;
  /** The user's own: an API key, for Tencent Cloud "SecretId:SecretKey". */
  apiKey: string;
  prompt: string;
  /** Best a folder of the job's own: results of the same name replace each other. */
  outputDir: string;
  sourceMimeType: string;
}

/** Whoever keeps a result gives it its id. */
export type ProviderImageResult = Omit<ImageGenerationResult, 'resultId'>;

export interface ProviderVideoRequest extends VideoGenerationRequest {
  tencentVodSubAppId?: string;
}

export interface ProviderCapabilities {
  providerId: string;
  displayName: string;
  models: readonly string[];
  aspectRatios: readonly string[];
  outputFormats: readonly ImageExportFormat[];
  supportsImageEdit: true;
  supportsCancel: true;
  videoModelDetails?: VideoModelCatalogEntry[];
  videoModels?: string[];
  videoAspectRatios?: string[];
  videoDurations?: number[];
  videoResolutions?: VideoResolution[];
  supportsVideoGeneration?: true;
}
