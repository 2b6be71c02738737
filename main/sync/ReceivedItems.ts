import { createReadStream } from 'node:fs';
import { mapWithConcurrency, mapWithLimit } from '../../shared/mapWithLimit.ts';
import { writeFileAtomically } from '../../shared/node/writeFileAtomically.ts';
import { LOCAL_ONLY_PREFIX } from '../../shared/localOnlyPaths.ts';
import type { CloudSyncKind } from '../../shared/records/library.ts';
import type { CloudLibraryAsset, CloudLibraryItem } from '../cloud/cloudLibraryRecords.ts';
import type { CloudCanvasSnapshot } from '../library/createCloudCanvasSnapshots.ts';
import type { CloudFileCache } from './CloudFileCache.ts';
import {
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
import type { CloudSyncFile } from './LocalFiles.ts';
import type { SyncedLibrary } from './SyncedLibrary.ts';
import { listFileUses } from './SharedFiles.ts';

const filesAtOnce = 8;

/** Makes the records here what the items in the cloud are. */
export class ReceivedItems {
  readonly #library: SyncedLibrary;
  readonly #cache: Pick<CloudFileCache, 'ensureCachedAsset'>;

  constructor(library: SyncedLibrary, cache: Pick<CloudFileCache, 'ensureCachedAsset'>) {
    this.#library = library;
    this.#cache = cache;
  }

  /**
   * `own` is the record that the item takes the place of, and `version` what it becomes: the item itself, or the item with
   * what was changed here.
   */
  async applyRemoteItem(item: CloudLibraryItem, own?: PreparedCandidate, version = item): Promise<void> {
    const library = this.#library;
    const localId = localIdForCloudItem(item);
    // Works that were once here keep their files for the recycle bin, also if the library has lost them. All else goes.
    const isInBin = own ?? (version.assets.length > 0 && library.hasEverSent(item.kind, localId));
    const isGone = Boolean(version.deletedAt) && (item.kind !== 'history_job' || !isInBin);
    const payload = isGone ? undefined : await this.resolveCloudPaths(version, own);
    // The files took their time: the record may have been deleted or changed meanwhile.
    library.assertSession();
    if (own) library.assertUnchanged(own);
    if (isGone) await this.removeLocalItem(item.kind, localId);
    // Without a link, what this version cannot read is not taken for something that was deleted here.
    else if (!(await this.materialize(version, payload))) return;
    await (version === item ? library.agreeOnTaken(item) : library.agreeOn(item));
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

  /** The item's payload with the files that the record has here already, and with all others fetched. */
  async resolveCloudPaths(item: CloudLibraryItem, own?: PreparedCandidate): Promise<unknown> {
    const { userId, sharedFiles } = this.#library;
    const paths = own ? listOwnPaths(own) : new Map<string, string>();
    const uses = listFileUses(item.kind, item.payload);
    const takeFile = async (asset: CloudLibraryAsset): Promise<void> => {
      const { role, sha256 } = asset;
      const use = uses.get(CLOUD_ASSET_PREFIX + role);
      const home = paths.get(role) ?? (use && sharedFiles.find(userId, use, sha256));
      const isHere = home !== undefined && (await this.#library.localFiles.hasContent(home, sha256));
      const path = isHere ? home : await this.#fetch(item, asset, home);
      if (use) sharedFiles.add(userId, use, sha256, path);
      paths.set(role, path);
    };
    const ready = item.assets.filter(({ status }) => status === 'ready');
    await mapWithConcurrency(ready, filesAtOnce, takeFile);
    return replaceCloudPlaceholders(item.payload, paths);
  }

  /** The files of works that are about to be taken over. Whatever fails here is told then. */
  async fetchAhead(items: CloudLibraryItem[]): Promise<void> {
    const { userId, sharedFiles } = this.#library;
    const wanted = new Map<string, () => Promise<string>>();
    for (const item of items.filter(({ kind, deletedAt }) => kind === 'history_job' && !deletedAt)) {
      for (const asset of item.assets.filter(({ status }) => status === 'ready')) {
        const isHere =
          sharedFiles.find(userId, 'work', asset.sha256) ?? sharedFiles.find(userId, 'source', asset.sha256);
        if (!isHere && !wanted.has(asset.sha256))
          wanted.set(asset.sha256, () => this.#cache.ensureCachedAsset(userId, item.id, asset));
      }
    }
    await mapWithLimit([...wanted.values()], filesAtOnce, (fetch) => fetch());
  }

  /** The file again if it has vanished here, but the cloud has it with another record. */
  async recoverFile(file: CloudSyncFile): Promise<CloudSyncFile> {
    const { isLost, ...found } = file;
    if (!isLost) return file;
    for (const { cloudItemId: id, assetRefs } of this.#library.records.listCloudSyncEntities(this.#library.userId)) {
      const asset = assetRefs.find(({ sha256 }) => sha256 === file.sha256);
      if (!asset) continue;
      const path = await this.#fetch({ id }, { ...asset, status: 'ready' }, file.filePath).catch(() => undefined);
      if (path) return { ...found, filePath: path };
    }
    return file;
  }

  /** To where it was among the app's files, so that all records find it again. */
  async #fetch(item: Pick<CloudLibraryItem, 'id'>, asset: CloudLibraryAsset, home?: string): Promise<string> {
    const path = await this.#cache.ensureCachedAsset(this.#library.userId, item.id, asset);
    if (home === undefined || home === path || !(await this.#library.localFiles.isOwn(home))) return path;
    return writeFileAtomically(home, createReadStream(path)).then(
      () => home,
      () => path,
    );
  }

  /** Writes the record, with its files in place. False when nothing was stored, as for a payload of no known form. */
  async materialize(item: CloudLibraryItem, payload: unknown): Promise<boolean> {
    const { userId, records, receivedIds } = this.#library;
    const id = localIdForCloudItem(item);
    if (records.isIdOfOtherUser(item.kind, id, userId)) return false;
    if (item.kind === 'history_job') {
      const job = readHistoryJob(payload);
      if (!job) return false;
      records.forgetDeletion(userId, item.kind, id);
      await records.upsertJob({ ...job, id, userId });
      await (item.deletedAt ? records.trashJob(id, userId) : records.restoreJob(id, userId));
    } else if (item.kind === 'gallery_item') {
      const received = readGalleryItem(payload);
      if (!received) return false;
      // Pinned on two computers, a picture keeps the same pin on both. The other one's item goes with the deletions.
      const twin = records.getGalleryItemByPath(userId, received.imagePath);
      if (twin && twin.id !== id) {
        if (`${twin.createdAt} ${twin.id}` > `${received.createdAt} ${id}`) {
          records.noteDeletion(userId, 'gallery_item', id);
          return true;
        }
        await records.removeGalleryItem(userId, twin.id);
      }
      records.forgetDeletion(userId, item.kind, id);
      const { title } = item.conflictOfId ? item : received;
      await records.upsertCloudGalleryItem({ ...received, id, userId, title });
      this.#library.galleryPlaces.receive(id, received.sortOrder);
    } else {
      const snapshot = readCanvasSnapshot(payload);
      if (!snapshot) return false;
      records.forgetDeletion(userId, item.kind, id);
      // A list that is missing says nothing about what is here.
      const replacedLists = (['versions', 'queue'] as const).filter((list) => list in (payload as object));
      await records.upsertCloudCanvasSnapshot(this.#toOwnCanvas(item, snapshot, id), replacedLists);
    }
    receivedIds.push(id);
    return true;
  }

  #toOwnCanvas(item: CloudLibraryItem, snapshot: CloudCanvasSnapshot, id: string): CloudCanvasSnapshot {
    const { userId, records } = this.#library;
    // Only a new copy still has the id of the other canvas. Later it is a canvas like any other, with work of its own.
    const isNewCopy = item.conflictOfId && snapshot.project.id !== id;
    if (isNewCopy) return makeCanvasConflictCopy(snapshot, id, userId, item.title);
    const { project, queue, runs, versions, ...lists } = snapshot;
    // Editors that still show what was here before are refused when they save.
    const own = records.getCanvasProject(userId, id);
    const graphRevision = own ? Math.max(own.graphRevision + 1, project.graphRevision) : project.graphRevision;
    const place = { projectId: id, userId };
    return {
      ...lists,
      project: { ...project, id, userId, graphRevision },
      queue: queue.map((queued) => ({ ...queued, ...place })),
      runs: runs.map((run) => ({ ...run, ...place })),
      ...(versions && {
        versions: versions.map((version) => ({
          ...version,
          ...place,
          snapshot: { ...version.snapshot, id, userId },
        })),
      }),
    };
  }

  async removeLocalItem(kind: CloudSyncKind, localId: string): Promise<void> {
    const { userId, records, receivedIds } = this.#library;
    if (kind === 'history_job') await records.trashJob(localId, userId);
    else if (kind === 'gallery_item') await records.removeGalleryItem(userId, localId);
    else await records.deleteCanvasProject(userId, localId);
    receivedIds.push(localId);
  }
}

/** Where the record's files lie here, as `replaceCloudPlaceholders` takes them. */
function listOwnPaths({ payload, files }: PreparedCandidate): Map<string, string> {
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
  for (const { role, filePath } of files) {
    paths.set(role, filePath);
    paths.set(LOCAL_ONLY_PREFIX + role, filePath); // the cloud has dropped it
  }
  return paths;
}
