import type { CanvasRepairSource } from '../../shared/records/canvas.ts';
import type { ImageGenerationJob } from '../../shared/records/generation.ts';

export interface ImagePreviewRecord {
  src: string;
  /** The file on disk; needed to export by file, to retouch and to delete from the history. */
  filePath?: string;
  resultId?: string;
  title: string;
  subtitle?: string;
  fileName?: string;
  promptUsed?: string;
  /** As the page lists it, without prompts: that of the picture is asked for when it is shown. */
  promptJob?: ImageGenerationJob;
  modelLabel?: string;
  dimensionsLabel?: string;
  createdAt?: string;
  warnings?: string[];
  parametersLabel?: string;
  jobId?: string;
  galleryItemId?: string;
  exportOriginalName?: string;
  exportTemplateName?: string;
  repairSource?: CanvasRepairSource;
}

export interface VideoPreviewRecord {
  src: string;
  filePath?: string;
  title?: string;
  subtitle?: string;
  fileName?: string;
  posterSrc?: string;
  modelLabel?: string;
  promptUsed?: string;
  createdAt?: string;
  warnings?: string[];
  audioLabel?: string;
  parametersLabel?: string;
}

/** A picture that the comparison can add. */
export interface ComparisonLibraryImage extends ImagePreviewRecord {
  libraryId: string;
  source: 'current' | 'history' | 'gallery';
  createdAt: string;
}
