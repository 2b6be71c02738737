import { parse } from 'node:path';
import type { ImageExportEntry } from '../../shared/records/library.ts';
import { forbiddenCharacters } from './exportFileNames.ts';

const imageExtensions = ['png', 'jpg', 'jpeg', 'webp', 'gif', 'bmp', 'avif'];

/** What an image is called inside an archive; `position` counts from 1. */
export function buildArchiveName(
  { imagePath, originalName, templateName }: ImageExportEntry,
  position: number,
): string {
  const source = parse(imagePath);
  const stem = [originalName, templateName].filter(Boolean).join('_') || source.name || `图片-${position}`;
  return `${sanitizeArchiveFileName(stem)}.${normalizeImageExtension(imagePath)}`;
}

export function normalizeImageExtension(fileName: string): string {
  const extension = fileName.replace(/^.*\./s, '').toLowerCase();
  return imageExtensions.includes(extension) ? extension : 'png';
}

/** Unlike the names of exported files, these keep their blanks. */
export function sanitizeArchiveFileName(name: string): string {
  const cleaned = name
    .replace(forbiddenCharacters, '-')
    .replace(/\s+/g, ' ')
    .replace(/[. ]+$/, '')
    .trim();
  return cleaned.slice(0, 120) || '图片';
}

/** Some systems don't tell capitals apart, so neither does the archive. */
export function makeUniqueArchiveName(name: string, usedNames: Set<string>): string {
  const { name: stem, ext } = parse(name);
  let uniqueName = name;
  for (let number = 2; usedNames.has(uniqueName.toLowerCase()); number += 1) uniqueName = `${stem}_${number}${ext}`;
  usedNames.add(uniqueName.toLowerCase());
  return uniqueName;
}
