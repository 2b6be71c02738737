import { randomUUID } from 'node:crypto';
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import type { CloudSyncKind } from '../../../shared/records/library.ts';
import type { AppDatabase } from '../AppDatabase.ts';
import type { CloudLibraryItem } from '../backend/cloudLibraryRecords.ts';
import type { CanvasTakeover } from '../library/createCloudCanvasSnapshots.ts';
import type { CloudFileCache } from './CloudFileCache.ts';
import { makeCanvasConflictCopy, readCanvasSnapshot, readGalleryItem, readHistoryJob } from './cloudPayloads.ts';
import type { PreparedCandidate } from './CloudSyncCandidates.ts';
import {
  CLOUD_ASSET_PREFIX,
  collectPathReferences,
  isPlaceholder,
  replaceCloudPlaceholders,
  toLocalOnlyPlaceholder,
} from './filePlaceholders.ts';

/** Makes local records of items of the cloud library. */
export class ReceivedItems {
  readonly #userId: string;
  /** The library's operations; the caller writes the file. */
  readonly #records: AppDatabase['unsaved'];
  readonly #cache: Pick<CloudFileCache, 'ensureCachedAsset'>;

  constructor(userId: string, records: AppDatabase['unsaved'], cache: Pick<CloudFileCache, 'ensureCachedAsset'>) {
    this.#userId = userId;
    this.#records = records;
    this.#cache = cache;
  }

  /** The item's payload with the files that the record has here already, and with all others fetched. */
  async resolveCloudPaths(item: CloudLibraryItem, own?: PreparedCandidate): Promise<unknown> {
    const paths = own ? listOwnPaths(own) : new Map<string, string>();
    // A copy has files of its own: deleting one of the two must not harm the other.
    if (own && !item.conflictOfId)
      for (const { role, filePath } of own.files) paths.set(CLOUD_ASSET_PREFIX + role, filePath);
    for (const asset of item.assets) {
      const placeholder = CLOUD_ASSET_PREFIX + asset.role;
      if (asset.status !== 'ready' || paths.has(placeholder)) continue;
      paths.set(placeholder, await this.#cache.ensureCachedAsset(this.#userId, item.id, asset));
    }
    return replaceCloudPlaceholders(item.payload, paths);
  }

  /** False when the payload is of no known form. */
  async materialize(item: CloudLibraryItem, id: string, payload: unknown, takeover: CanvasTakeover): Promise<boolean> {
    const userId = this.#userId;
    if (item.kind === 'history_job') {
      const job = readHistoryJob(payload);
      if (!job) return false;
      await this.#records.upsertJob({ ...job, id, userId });
      await this.#records.restoreJob(id, userId);
    } else if (item.kind === 'gallery_item') {
      const received = readGalleryItem(payload);
      if (!received) return false;
      const { title } = item.conflictOfId ? item : received;
      await this.#records.upsertCloudGalleryItem({ ...received, id, userId, title });
    } else {
      const snapshot = readCanvasSnapshot(payload);
      if (!snapshot) return false;
      const place = { projectId: id, userId };
      const own = item.conflictOfId
        ? makeCanvasConflictCopy(snapshot, id, userId, item.title)
        : {
            ...snapshot,
            project: { ...snapshot.project, id, userId, graphRevision: this.#chooseRevision(id, snapshot.project) },
            queue: snapshot.queue.map((entry) => ({ ...entry, ...place })),
            runs: snapshot.runs.map((run) => ({ ...run, ...place })),
          };
      await this.#records.upsertCloudCanvasSnapshot(own, takeover);
    }
    return true;
  }

  /** Editors that still show what was here before must be refused when they save. */
  #chooseRevision(id: string, { graphRevision, updatedAt }: CanvasProject): number {
    const own = this.#records.getCanvasProject(this.#userId, id);
    const isReplaced = own && own.updatedAt !== updatedAt && own.graphRevision >= graphRevision;
    return isReplaced ? own.graphRevision + 1 : graphRevision;
  }

  async removeLocalItem(kind: CloudSyncKind, localId: string): Promise<void> {
    if (kind === 'history_job') await this.#records.trashJob(localId, this.#userId);
    else if (kind === 'gallery_item') await this.#records.removeGalleryItem(this.#userId, localId);
    else await this.#records.deleteCanvasProject(this.#userId, localId);
  }

  /** A canvas that was changed here while it was deleted elsewhere. Its id is dead, so the work goes on under another. */
  async keepAsNewCanvas(localId: string): Promise<void> {
    const snapshot = this.#records.getCloudSyncCanvasSnapshot(this.#userId, localId);
    if (!snapshot) return;
    const title = `${snapshot.project.title}（冲突副本）`;
    const { project, ...lists } = makeCanvasConflictCopy(snapshot, randomUUID(), this.#userId, title);
    // Created now, it takes part in the sync by itself.
    const createdAt = new Date().toISOString();
    await this.#records.upsertCloudCanvasSnapshot({ ...lists, project: { ...project, createdAt } });
  }
}

/** Where the files lie that never travel, by their placeholders. Of two with one name, neither is meant for sure. */
function listOwnPaths({ payload }: PreparedCandidate): Map<string, string> {
  const paths = new Map<string, string>();
  const ambiguous = new Set<string>();
  for (const { path } of collectPathReferences(payload)) {
    if (isPlaceholder(path)) continue;
    const placeholder = toLocalOnlyPlaceholder(path);
    if ((paths.get(placeholder) ?? path) !== path) ambiguous.add(placeholder);
    paths.set(placeholder, path);
  }
  for (const placeholder of ambiguous) paths.delete(placeholder);
  return paths;
}
