import type { ImageGenerationResult } from '../../shared/records/generation.ts';
import type { ImportedImage } from '../../shared/records/images.ts';
import type { ImageExportEntry } from '../../shared/records/library.ts';
import { isLocalOnlyPath, readLocalOnlyName } from '../../shared/localOnlyPaths.ts';
import { findProductName, type Work } from '../../shared/productOrigins.ts';
import { withoutImportTime } from '../../shared/withoutImportTime.ts';
import { presetName } from './displayNames.ts';

const unnamedPaths = ['/api/library/assets', '/api/generation/', 'browser-input://'];

/** The last part of a path; the fallback for paths that carry no name of their own. */
export function fileNameFromPath(path: string | undefined, fallback: string): string {
  const trimmed = path?.trim() ?? '';
  if (!trimmed || unnamedPaths.some((prefix) => trimmed.startsWith(prefix))) return fallback;
  if (isLocalOnlyPath(trimmed)) return readLocalOnlyName(trimmed) || fallback;
  return trimmed.split(/[/\\]/).findLast(Boolean) ?? fallback;
}

export const stripExtension = (fileName: string): string => fileName.replace(/\.[^.]+$/, '');

/** A digest, as queued pictures and works are called, or an id, as files from other computers are. */
const nameless = /^(?:[\da-f]{64}|(?:image|video)-[\da-f]{16,24}|[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})$/;

/** The name that somebody has given a file; the fallback for one that is called after what it holds. */
export function givenFileName(path: string | undefined, fallback: string): string {
  const name = withoutImportTime(fileNameFromPath(path, fallback));
  return nameless.test(stripExtension(name)) ? fallback : name;
}

/** The name that the user gave a picture, without what the import and other steps added to it. */
export function exportOriginalName(sourcePath: string | undefined, imagePath?: string): string {
  const name = fileNameFromPath(sourcePath || imagePath, '图片')
    .replace(/\.[a-z0-9]{1,10}$/i, '')
    .replace(/-prepared$/i, '');
  return (!nameless.test(name) && withoutImportTime(name)) || '图片';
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
