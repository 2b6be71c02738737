import { randomUUID } from 'node:crypto';
import type { CanvasProject, CanvasProjectTombstone } from '../../shared/records/canvas.ts';
import type { CloudSyncKind } from '../../shared/records/library.ts';
import type { CloudLibraryItem } from '../cloud/cloudLibraryRecords.ts';
import type { CanvasTakeover, CloudCanvasSnapshot } from '../library/createCloudCanvasSnapshots.ts';
import type { CloudFileCache } from './CloudFileCache.ts';
import {
  entityFromItem,
  localIdForCloudItem,
  makeCanvasConflictCopy,
  readCanvasSnapshot,
  readGalleryItem,
  readHistoryJob,
} from './cloudPayloads.ts';
import type { PreparedCandidate } from './CloudSyncCandidates.ts';
import {
  CLOUD_ASSET_PREFIX,
  collectPathReferences,
  isPlaceholder,
  replaceCloudPlaceholders,
  toLocalOnlyPlaceholder,
} from './filePlaceholders.ts';
import type { SyncedLibrary } from './SyncedLibrary.ts';
import { listFileUses } from './SharedFiles.ts';

/** Makes the records here what the items in the cloud are. */
export class ReceivedItems {
  readonly #library: SyncedLibrary;
  readonly #cache: Pick<CloudFileCache, 'ensureCachedAsset'>;

  constructor(library: SyncedLibrary, cache: Pick<CloudFileCache, 'ensureCachedAsset'>) {
    this.#library = library;
    this.#cache = cache;
  }

  /** `own` is the record that the item takes the place of, or that a conflict copy was split from. */
  async applyRemoteItem(item: CloudLibraryItem, own?: PreparedCandidate, takeover: CanvasTakeover = {}): Promise<void> {
    const library = this.#library;
    library.assertSession();
    const localId = localIdForCloudItem(item);
    library.receivedIds.push(localId);
    // Removing one gallery picture moves the others: that is no change by the user.
    const replaced = own?.localId === localId && own.kind !== 'gallery_item' ? own : undefined;
    if (item.deletedAt) {
      if (replaced) library.assertUnchanged(replaced);
      await this.removeLocalItem(item.kind, localId);
      // A record that is as it was is not sent again: its files may have been deleted for good elsewhere.
      const known = library.findEntity(item.kind, localId)?.contentHash;
      const contentHash = own?.contentHash === known ? known : undefined;
      return library.storeEntity(entityFromItem(library.userId, localId, item, contentHash));
    }
    if (await this.trashTombstonedCanvasItem(item)) return;
    const payload = await this.resolveCloudPaths(item, own);
    library.assertSession();
    // The files took their time: the record may have been deleted or changed meanwhile.
    if (await this.trashTombstonedCanvasItem(item)) return;
    if (replaced) library.assertUnchanged(replaced);
    // Without a link, what this version cannot read is not taken for something that was deleted here.
    if (await this.#materialize(item, localId, payload, takeover)) {
      await library.storeEntity(entityFromItem(library.userId, localId, item));
    }
  }

  /**
   * A canvas that was deleted here never comes back: its item goes into the cloud's recycle bin. So does a copy that a
   * conflict has split from it before the cloud knew. Any other copy is a canvas of its own, which outlives the first.
   * What was done after the deletion, on a computer that did not know of it, is kept.
   */
  async trashTombstonedCanvasItem(item: CloudLibraryItem): Promise<boolean> {
    if (item.kind !== 'canvas_project' || item.deletedAt) return false;
    const { userId, records, cloud } = this.#library;
    const localId = localIdForCloudItem(item);
    const { project } = item.payload as { project?: Partial<CanvasProject> };
    const findDeletion = (id = '') => records.getCanvasProjectTombstone(userId, id);
    const isNewerThan = (deletion: CanvasProjectTombstone): boolean => (project?.updatedAt ?? '') > deletion.deletedAt;
    const isDeletedOnlyHere = (id: string | undefined): boolean => {
      const deletion = findDeletion(id);
      if (!deletion || isNewerThan(deletion)) return false;
      return this.#library.findEntity('canvas_project', deletion.projectId)?.status !== 'deleted';
    };
    const [, splitFrom] = /^(.+?):conflict:/s.exec(item.sourceEntityId) ?? [];
    const isOrphanedCopy = (): boolean =>
      records.getCanvasProject(userId, localId) === null &&
      [item.conflictOfId, item.sourceEntityId, splitFrom].some(isDeletedOnlyHere);
    const ownDeletion = findDeletion(localId);
    if (!ownDeletion && !isOrphanedCopy()) return false;
    const isKept = ownDeletion !== null && isNewerThan(ownDeletion);
    const newId = isKept && (await this.#addAsNewCanvas(readCanvasSnapshot(await this.resolveCloudPaths(item))));
    const trashed = await cloud.trashCloudLibraryItem(item.id).catch(async (error: unknown) => {
      // The next run finds the item again, and adds it then.
      if (newId) await records.deleteCanvasProject(userId, newId, { recordTombstone: false });
      throw error;
    });
    await this.#library.storeEntity({ ...entityFromItem(userId, localId, trashed), status: 'deleted' });
    return true;
  }

  /** Adds the cloud's versions and tasks to a canvas that was linked before canvases kept them. */
  async hydrateCanvas(item: CloudLibraryItem, own: PreparedCandidate): Promise<PreparedCandidate> {
    const { records } = this.#library;
    const snapshot = readCanvasSnapshot(await this.resolveCloudPaths(item, own));
    this.#library.assertSession();
    if (!snapshot) throw new Error('Cloud canvas metadata is unavailable; local edits were preserved.');
    await records.hydrateCloudCanvasExtensions(this.#toOwnCanvas(item, snapshot, own.localId));
    const current = await this.#library.readCandidate('canvas_project', own.localId);
    if (!current) throw new Error('Local canvas changed during metadata hydration.');
    return current;
  }

  /** A canvas that was changed here while it was deleted elsewhere. Its id is dead, so the work goes on under another. */
  async keepAsNewCanvas(own: PreparedCandidate): Promise<void> {
    const { userId, records } = this.#library;
    this.#library.assertUnchanged(own); // The deletion is put off then, and the next run would add another one.
    await this.#addAsNewCanvas(records.getCloudSyncCanvasSnapshot(userId, own.localId));
  }

  /** Answers its id. */
  async #addAsNewCanvas(snapshot: CloudCanvasSnapshot | null | undefined): Promise<string | undefined> {
    if (!snapshot) return undefined;
    const { userId, records } = this.#library;
    const title = `${snapshot.project.title}（冲突副本）`;
    const { project, ...lists } = makeCanvasConflictCopy(snapshot, randomUUID(), userId, title);
    // Created now, it takes part in the sync by itself.
    const createdAt = new Date().toISOString();
    await records.upsertCloudCanvasSnapshot({ ...lists, project: { ...project, createdAt } });
    return project.id;
  }

  /** The item's payload with the files that the record has here already, and with all others fetched. */
  async resolveCloudPaths(item: CloudLibraryItem, own?: PreparedCandidate): Promise<unknown> {
    const { userId, sharedFiles } = this.#library;
    const paths = own ? listOwnPaths(own, own.localId !== localIdForCloudItem(item)) : new Map<string, string>();
    const uses = item.conflictOfId ? undefined : listFileUses(item.kind, item.payload);
    for (const asset of item.assets) {
      if (asset.status !== 'ready' || paths.has(asset.role)) continue;
      const use = uses?.get(CLOUD_ASSET_PREFIX + asset.role);
      const known = use && (await sharedFiles.find(userId, use, asset.sha256));
      const path = known ?? (await this.#cache.ensureCachedAsset(userId, item.id, asset));
      if (use) sharedFiles.add(userId, use, asset.sha256, path);
      paths.set(asset.role, path);
    }
    return replaceCloudPlaceholders(item.payload, paths);
  }

  /** False when nothing was stored, as for a payload of no known form. */
  async #materialize(item: CloudLibraryItem, id: string, payload: unknown, takeover: CanvasTakeover): Promise<boolean> {
    const { userId, records } = this.#library;
    if (item.kind === 'history_job') {
      const job = readHistoryJob(payload);
      if (!job) return false;
      await records.upsertJob({ ...job, id, userId });
      await records.restoreJob(id, userId);
    } else if (item.kind === 'gallery_item') {
      const received = readGalleryItem(payload);
      if (!received) return false;
      const { title } = item.conflictOfId ? item : received;
      // When the picture was pinned on two computers, both keep the newer pin: it may have replaced the older one.
      const twin = records.getGalleryItemByPath(userId, received.imagePath);
      if (twin && twin.id !== id) {
        if (twin.createdAt >= received.createdAt) return false;
        await records.removeGalleryItem(userId, twin.id);
      }
      await records.upsertCloudGalleryItem({ ...received, id, userId, title });
    } else {
      const snapshot = readCanvasSnapshot(payload);
      if (!snapshot) return false;
      await records.upsertCloudCanvasSnapshot(this.#toOwnCanvas(item, snapshot, id), takeover);
    }
    return true;
  }

  #toOwnCanvas(item: CloudLibraryItem, snapshot: CloudCanvasSnapshot, id: string): CloudCanvasSnapshot {
    const { userId } = this.#library;
    // Only a new copy still has the id of the other canvas. Later it is a canvas like any other, with work of its own.
    const isNewCopy = item.conflictOfId && snapshot.project.id !== id;
    if (isNewCopy) return makeCanvasConflictCopy(snapshot, id, userId, item.title);
    const { project, queue, runs, ...lists } = snapshot;
    const place = { projectId: id, userId };
    return {
      ...lists,
      project: { ...project, id, userId, graphRevision: this.#chooseRevision(id, project) },
      queue: queue.map((queued) => ({ ...queued, ...place })),
      runs: runs.map((run) => ({ ...run, ...place })),
    };
  }

  /** Editors that still show what was here before must be refused when they save. */
  #chooseRevision(id: string, { graphRevision, updatedAt }: CanvasProject): number {
    const own = this.#library.records.getCanvasProject(this.#library.userId, id);
    const isReplaced = own && own.updatedAt !== updatedAt && own.graphRevision >= graphRevision;
    return isReplaced ? own.graphRevision + 1 : graphRevision;
  }

  async removeLocalItem(kind: CloudSyncKind, localId: string): Promise<void> {
    const { userId, records } = this.#library;
    if (kind === 'history_job') await records.trashJob(localId, userId);
    else if (kind === 'gallery_item') await records.removeGalleryItem(userId, localId);
    else await records.deleteCanvasProject(userId, localId);
  }
}

/** Where the record's files lie here, as `replaceCloudPlaceholders` takes them. */
function listOwnPaths({ payload, files }: PreparedCandidate, isForCopy: boolean): Map<string, string> {
  const paths = new Map<string, string>();
  const ambiguous = new Set<string>();
  for (const { path } of collectPathReferences(payload)) {
    if (isPlaceholder(path)) continue;
    const placeholder = toLocalOnlyPlaceholder(path);
    if ((paths.get(placeholder) ?? path) !== path) ambiguous.add(placeholder);
    paths.set(placeholder, path);
  }
  // Of two files with one name, neither is meant for sure.
  for (const placeholder of ambiguous) paths.delete(placeholder);
  // A copy gets files of its own wherever it can: deleting one of the two must not harm the other.
  const kept = isForCopy ? [] : files.filter(({ isLost }) => !isLost);
  for (const { role, filePath } of kept) paths.set(role, filePath);
  return paths;
}
