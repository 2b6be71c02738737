import type { CloudSyncKind } from '../../../shared/records/library.ts';
import { fileExists } from '../../utils/fileExists.ts';
import { collectPathReferences } from './filePlaceholders.ts';

/**
 * Where the pictures and videos of each user's works lie here, by their content. A work keeps one path in all records
 * that show it: by its path, the gallery, the canvases and the retouch editor know it again.
 */
export class WorkFiles {
  readonly #paths = new Map<string, string>();

  add(userId: string, sha256: string, path: string): void {
    const key = `${userId} ${sha256}`;
    if (!this.#paths.has(key)) this.#paths.set(key, path);
  }

  async find(userId: string, sha256: string): Promise<string | undefined> {
    const key = `${userId} ${sha256}`;
    const path = this.#paths.get(key);
    if (path !== undefined && (await fileExists(path))) return path;
    this.#paths.delete(key);
    return undefined;
  }
}

/**
 * The files of a record that others may show too. What a job was made from is a copy of its own, and a canvas draws its
 * thumbnail anew into the same file.
 */
export function collectWorkPaths(kind: CloudSyncKind, payload: unknown): Set<string> {
  const { job } = payload as { job?: { results?: unknown } };
  const references = collectPathReferences(kind === 'history_job' ? job?.results : payload);
  return new Set(references.flatMap(({ key, path }) => (key === 'thumbnailPath' ? [] : path)));
}
