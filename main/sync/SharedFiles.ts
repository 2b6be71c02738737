import type { CloudSyncKind } from '../../shared/records/library.ts';
import { collectPathReferences } from './filePlaceholders.ts';

/** A job's source may look like a work, but is a copy of its own: it stays when the work is deleted. */
type FileUse = 'work' | 'source';

/**
 * Where each user's works, and what they were made from, lie here by their content. A file keeps one path in all records
 * that name it: by its path, the gallery, the canvases and the retouch editor know a work again. One that has vanished is
 * fetched to where it was.
 */
export class SharedFiles {
  readonly #paths = new Map<string, string>();

  add(userId: string, use: FileUse, sha256: string, path: string): void {
    const key = [userId, use, sha256].join(' ');
    if (!this.#paths.has(key)) this.#paths.set(key, path);
  }

  find(userId: string, use: FileUse, sha256: string): string | undefined {
    return this.#paths.get([userId, use, sha256].join(' '));
  }
}

/** The record's files that others may name too, by path. A canvas draws its thumbnail anew into the same file. */
export function listFileUses(kind: CloudSyncKind, payload: unknown): Map<string, FileUse> {
  const listPaths = (value: unknown): string[] =>
    collectPathReferences(value).flatMap(({ key, path }) => (key === 'thumbnailPath' ? [] : path));
  const { job } = payload as { job?: { results?: unknown } };
  const works = listPaths(kind === 'history_job' ? job?.results : payload);
  return new Map([
    ...listPaths(payload).map((path) => [path, 'source'] as const),
    ...works.map((path) => [path, 'work'] as const),
  ]);
}
