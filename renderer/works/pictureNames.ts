import type { ImageGenerationResult } from '../../shared/records/generation.ts';
import type { ImportedImage } from '../../shared/records/images.ts';
import type { ImageExportEntry } from '../../shared/records/library.ts';
import { fileNameFromPath, isNameless } from '../../shared/fileNames.ts';
import { findProductName, type Work } from '../../shared/productOrigins.ts';
import { withoutImportTime } from '../../shared/withoutImportTime.ts';
import { presetName } from './displayNames.ts';

/** The name that the user gave a picture, without what the import and other steps added to it. */
export function exportOriginalName(sourcePath: string | undefined, imagePath?: string): string {
  const name = fileNameFromPath(sourcePath || imagePath, '图片')
    .replace(/\.[a-z0-9]{1,10}$/i, '')
    .replace(/-prepared$/i, '');
  return (!isNameless(name) && withoutImportTime(name)) || '图片';
}

/** What the user calls a picture that was brought in. */
export function importedImageName(image: ImportedImage, fallback: string): string {
  const path = image.originalName || image.originalPath || image.sourceImagePath;
  if (/[/\\]$/.test(path)) return fallback; // a folder's name says nothing of the picture
  return withoutImportTime(fileNameFromPath(path, fallback)) || fallback;
}

/** Exports of a work are called after its product. */
export const workExportName = (job: Work | null | undefined, imagePath: string): string =>
  exportOriginalName(job ? findProductName(job) : undefined, imagePath);

export function toExportImageEntry(
  result: Pick<ImageGenerationResult, 'imagePath' | 'presetId'>,
  job?: Work | null,
): ImageExportEntry {
  return {
    imagePath: result.imagePath,
    originalName: workExportName(job, result.imagePath),
    templateName: presetName(result.presetId),
  };
}
