/*
 * Describes the user's gallery items, the requests that export pictures and videos with their
 * answers, and the records that tie local data to the cloud library and the disk. An export
 * request names works by path or, for an edited picture, carries the picture itself, and may bring
 * file preferences with it. The declarations are types only and vanish at run time, so data from
 * outside must be checked where it arrives.
 */
import type { ImageExportFormat } from './generation.ts';
import type { ImageDimensions } from './images.ts';

/** A work pinned to the user's gallery. `imagePath` also names videos. */
export interface GalleryItem {
  id: string;
  userId: string;
  imagePath: string;
  mediaType: 'image' | 'video';
  title: string;
  providerId?: string;
  modelId?: string;
  jobId?: string;
  presetId?: string;
  sortOrder: number;
  createdAt: string;
  /** Read from the file when the page asks; never stored with the item. */
  dimensions?: ImageDimensions;
}

/**
 * Has no id, owner, `sortOrder` or `createdAt`, and `mediaType` may be absent; whoever turns it
 * into a `GalleryItem` must supply all five.
 */
export interface GalleryItemRequest {
  imagePath: string;
  title: string;
  mediaType?: 'image' | 'video';
  providerId?: string;
  modelId?: string;
  jobId?: string;
  presetId?: string;
}

/** The part of the export settings that decides file names. */
export interface ExportFilePreferences {
  /**
   * Both patterns hold the same four parts and differ only in the date, which stands third in one
   * and first in the other.
   */
  namingPattern?: 'source-template-date-sequence' | 'date-source-template-sequence';
  collisionPolicy?: 'append-sequence' | 'skip';
}

export interface ImageExportEntry {
  imagePath: string;
  originalName?: string;
  templateName?: string;
}

export interface ExportImagesRequest {
  /** Empty: the user is asked. */
  targetDir?: string;
  format: ImageExportFormat;
  images?: ImageExportEntry[];
  /** Used only without `images`. */
  imagePaths?: string[];
  filePreferences?: ExportFilePreferences;
}

export interface ExportImagesZipRequest {
  targetDir?: string;
  images: ImageExportEntry[];
  archiveName?: string;
  filePreferences?: ExportFilePreferences;
}

export interface ExportVideosRequest {
  targetDir?: string;
  videoPaths: string[];
  filePreferences?: ExportFilePreferences;
}

export interface SaveEditedImageRequest {
  targetDir?: string;
  dataUrl: string;
  originalName?: string;
  fileName?: string;
  templateName?: string;
  filePreferences?: ExportFilePreferences;
}

export interface ExportedFile {
  fileName: string;
  fullPath: string;
}

export interface ExportResponse {
  /**
   * The type ties no field to another: `success` can be true while `warnings` is filled, so read
   * both.
   */
  success: boolean;
  exportedFiles: ExportedFile[];
  exportedPaths: string[];
  warnings: string[];
}

export interface SaveEditedImageResult {
  success: boolean;
  fileName: string;
  imagePath: string;
}

export type CloudSyncKind = 'history_job' | 'gallery_item' | 'canvas_project';

export interface CloudAssetRef {
  id: string;
  role: string;
  sha256: string;
}

/** How one local record relates to its item in the cloud library. */
export interface CloudSyncEntity {
  userId: string;
  kind: CloudSyncKind;
  localId: string;
  cloudItemId: string;
  revision: number;
  contentHash: string;
  assetRefs: CloudAssetRef[];
  /**
   * A plain string, so the compiler won't point out a status that a comparison forgets or
   * misspells.
   */
  status: string;
  lastLocalUpdatedAt?: string;
  lastCloudUpdatedAt?: string;
  error?: string;
}

export type StorageLocationKind = 'appData' | 'export';
export type StorageCleanupKind = 'local-ratio' | 'cloud-over-limit';

export interface StorageStatus {
  appDataPath: string;
  exportPath: string;
  localRatioCacheBytes: number;
  cloudCacheBytes: number;
  cloudCacheLimitBytes: number;
}

export interface StorageCleanupResult {
  kind: StorageCleanupKind;
  removedFiles: number;
  freedBytes: number;
  status: StorageStatus;
}
