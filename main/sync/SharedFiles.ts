import type { CloudSyncKind } from '../../shared/records/library.ts';
import type { CanvasProject } from '../../shared/records/canvas.ts';
import type { GenerationJob } from '../../shared/records/generation.ts';
import { queueImageFolder } from '../files/canvasAssetNames.ts';
import { collectPathReferences, type PathReference } from './filePlaceholders.ts';

/**
 * What jobs and workflows start from may look like a work, but is a copy of its own: it stays when the work is deleted.
 */
type FileUse = 'work' | 'source';

/** Where workflows name what they start from, beside their queue. In retouch projects these fields name works. */
const sourceFields = ['sourcePath', 'referenceImagePath', 'queueImagePaths', 'selectedQueueImagePaths'];

/**
 * Where each user's works, and what they were made from, lie here by their content. A file keeps one path in all records
 * that name it: by its path, the gallery, the canvases and the retouch editor know a work again. One that has vanished is
 * fetched to where it was.
 */
export class SharedFiles {
  readonly #paths = new Map<string, string>();

  /** The pictures of a queue go with their canvas: no other record can rely on them. */
  add(userId: string, use: FileUse, sha256: string, path: string): void {
    if (path.includes(queueImageFolder)) return;
    const key = [userId, use, sha256].join(' ');
    if (!this.#paths.has(key)) this.#paths.set(key, path);
  }

  find(userId: string, use: FileUse, sha256: string): string | undefined {
    return this.#paths.get([userId, use, sha256].join(' '));
  }
}

/** The record's files that others may name too, by path. A canvas draws its thumbnail anew into the same file. */
export function listFileUses(kind: CloudSyncKind, payload: unknown): Map<string, FileUse> {
  const { job, project, queue } = payload as { job?: GenerationJob; project?: CanvasProject; queue?: unknown };
  const references = collectPathReferences(payload).filter(({ field }) => field !== 'thumbnailPath');
  const uses = new Map<string, FileUse>();
  const note = (use: FileUse, noted: readonly PathReference[]): void => {
    for (const { path } of noted) uses.set(path, use);
  };
  note(kind === 'history_job' ? 'source' : 'work', references);
  if (kind === 'history_job') note('work', collectPathReferences(job?.results));
  if (project?.canvasKind === 'infinite') {
    note('source', [
      ...references.filter(({ field }) => sourceFields.includes(field)),
      ...collectPathReferences(queue),
    ]);
  }
  return uses;
}
