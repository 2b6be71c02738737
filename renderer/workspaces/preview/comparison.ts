/*
 * Holds the state of a picture comparison as plain data, together with the functions that change
 * it. These return a new comparison, or the same object when there is nothing to do, and never
 * alter the one they are given. openComparison makes the first state; pictures from the library or
 * from picked files are turned into entries first and then go in through addEntries. Entries are
 * told apart by id instead of by file, and the active id is moved along when its entry is removed.
 */
import type { ImportedImage } from '../../../shared/records/images.ts';
import { withoutImportTime } from '../../../shared/withoutImportTime.ts';
import { previewImageKey, withPreviewFileNames } from '../createPreviewRecords.ts';
import { fileNameFromPath, givenFileName } from '../../../shared/fileNames.ts';
import type { ComparisonLibraryImage, ImagePreviewRecord } from '../../works/previewRecords.ts';
import type { PreviewViewState } from './previewViewport.ts';

/** A picture of the preview. The same file may be there twice. */
export interface PreviewEntry extends ImagePreviewRecord {
  /**
   * Begins with the way the picture came in, and is the key of its view. For added pictures it
   * also holds the time and the place among those added.
   */
  id: string;
}

export type ComparisonLayout = 'adaptive' | 'grid-2x2' | 'grid-3x3' | 'grid-4x4' | 'custom';

/** Everything that begins anew when the preview is handed another picture. */
export interface Comparison {
  entries: PreviewEntry[];
  activeId: string;
  /** Stays on when only one picture is left. */
  isComparing: boolean;
  layout: ComparisonLayout;
  customColumns: number;
  /** By entry, those that the user has changed. */
  views: Record<string, PreviewViewState>;
  fitScales: Record<string, number>;
}

function toEntry(record: ImagePreviewRecord, id: string): PreviewEntry {
  // A record without a file name uses its title for both.
  const { title, fileName = title, ...named } = withPreviewFileNames(record, record.title);
  const name = (path: string): string => givenFileName(path, record.title);
  return { ...named, title: name(title), fileName: name(fileName), id };
}

/**
 * Pictures with the key of an earlier one are left out. Opening A with the others A, B, B, C gives
 * A, B and C, where B has position 1 and C position 3: the position counts the skipped ones too.
 */
export function openComparison(image: ImagePreviewRecord, others: readonly ImagePreviewRecord[]): Comparison {
  const key = previewImageKey(image);
  // Starts with the opened picture, because the others may include it.
  const known = new Set([key]);
  const entries = [toEntry(image, `source:${key}`)];
  for (const [position, record] of others.entries()) {
    const otherKey = previewImageKey(record);
    if (known.has(otherKey)) continue;
    known.add(otherKey);
    entries.push(toEntry(record, `compare:${otherKey}:${position}`));
  }
  return {
    entries,
    activeId: `source:${key}`,
    isComparing: entries.length > 1,
    layout: 'adaptive',
    customColumns: 5,
    views: {},
    fitScales: {},
  };
}

export function libraryEntries(images: readonly ComparisonLibraryImage[]): PreviewEntry[] {
  // The time lets a library image that is added again later have another id than before.
  const now = Date.now();
  return images.map((image, n) => toEntry(image, `library:${image.libraryId}:${now}:${n}`));
}

/** Entries for files that were picked just now; `position` is the number of pictures before them. */
export function fileEntries(images: readonly ImportedImage[], position: number): PreviewEntry[] {
  const now = Date.now();
  return images.map(({ sourceImagePath, previewDataUrl, dimensions }, n) => {
    // The numbered name is the fallback handed to fileNameFromPath: with two pictures already
    // there, the first new one would be comparison-3.png.
    const fileName = withoutImportTime(fileNameFromPath(sourceImagePath, `comparison-${position + n + 1}.png`));
    return {
      id: `compare:${sourceImagePath}:${now}:${n}`,
      src: previewDataUrl,
      filePath: sourceImagePath,
      title: fileName,
      fileName,
      subtitle: `${dimensions.width} x ${dimensions.height}`,
    };
  });
}

export function addEntries(comparison: Comparison, added: readonly PreviewEntry[]): Comparison {
  // The first new picture becomes the active one. An empty list keeps the active one, but
  // comparing is switched on even then.
  const activeId = added[0]?.id ?? comparison.activeId;
  return { ...comparison, entries: [...comparison.entries, ...added], activeId, isComparing: true };
}

/** The last picture stays. */
export function removeEntry(comparison: Comparison, id: string): Comparison {
  const index = comparison.entries.findIndex((entry) => entry.id === id);
  const entries = comparison.entries.filter((entry) => entry.id !== id);
  // With the entry gone, its index points to the one that followed: B removed from A, B, C gives
  // C. After the last one nothing follows, so removing C gives B.
  const neighbour = entries[index] ?? entries.at(-1);
  // An unknown id, or a removal that would leave no picture, gives back the same comparison.
  if (index < 0 || !neighbour) return comparison;
  // Takes the removed picture's view out of a copy, leaving the former state untouched.
  const { [id]: _view, ...views } = comparison.views;
  return { ...comparison, entries, views, activeId: comparison.activeId === id ? neighbour.id : comparison.activeId };
}

/** Puts one picture where another one is. */
export function moveEntry(comparison: Comparison, id: string, targetId: string): Comparison {
  const { entries } = comparison;
  const moved = entries.find((entry) => entry.id === id);
  const targetIndex = entries.findIndex((entry) => entry.id === targetId);
  if (!moved || targetIndex < 0 || id === targetId) return comparison;
  // The target's index is taken before the picture is lifted out, so the picture ends up exactly
  // where the target was. In A, B, C, D, moving A to C gives B, C, A, D, and moving D to B gives
  // A, D, B, C.
  return { ...comparison, entries: entries.filter((entry) => entry !== moved).toSpliced(targetIndex, 0, moved) };
}

export function showsSamePicture(a: ImagePreviewRecord, b: ImagePreviewRecord): boolean {
  // The file path decides when there is one, so two records of one file match even if their src
  // differs.
  return (a.filePath || a.src) === (b.filePath || b.src);
}
