import type { CloudAssetRef, CloudSyncEntity, CloudSyncKind } from '../../../shared/records/library.ts';
import type { AppDatabase } from '../AppDatabase.ts';
import type { CloudLibraryItem, CloudLibraryItemInput } from '../backend/cloudLibraryRecords.ts';
import type { BackendClient } from '../BackendClient.ts';
import type { CloudFileCache } from './CloudFileCache.ts';
import {
  entityFromItem,
  entityKey,
  localIdForCloudItem,
  makeCanvasConflictCopy,
  readCanvasSnapshot,
  readGalleryItem,
  readHistoryJob,
} from './cloudPayloads.ts';
import { canvasCandidate, type CloudSyncCandidates, type PreparedCandidate } from './CloudSyncCandidates.ts';
import { replaceCloudPlaceholders } from './filePlaceholders.ts';
import { hashJson } from './hashJson.ts';

export interface CloudSyncRunDependencies {
  database: AppDatabase;
  backendClient: BackendClient;
  cache: CloudFileCache;
  candidates: CloudSyncCandidates;
  isStopped: () => boolean;
}

const pageSize = 100;
/** One record that cannot be synchronised must not keep all others from it; many failures mean that none can be. */
const toleratedFailures = 20;

/** Brings one user's library here and in the cloud together, once. */
export class CloudSyncRun {
  readonly #userId: string;
  readonly #dependencies: CloudSyncRunDependencies;
  /** The library's operations; the file is written at certain points of the run only. */
  readonly #records: AppDatabase['unsaved'];
  #local = new Map<string, PreparedCandidate>();
  /** Canvases whose versions and tasks in the cloud this computer does not know yet. */
  #incomplete = new Set<string>();
  readonly #delivered = new Set<string>();
  readonly #handled = new Set<string>();
  readonly #failures: unknown[] = [];

  constructor(userId: string, dependencies: CloudSyncRunDependencies) {
    this.#userId = userId;
    this.#dependencies = dependencies;
    this.#records = dependencies.database.unsaved;
  }

  async runSync(): Promise<void> {
    const { database, backendClient, cache, candidates } = this.#dependencies;
    const state = await database.ensureCloudSyncState(this.#userId);
    const { enabled } = await backendClient.getCloudLibraryStatus();
    this.assertSession();
    if (!enabled) return;
    const changesBefore = database.countChanges(['cloud_sync_entities']);
    this.#local = await candidates.prepareCandidates(this.#userId, state.startedAt);
    this.#incomplete = this.#listIncompleteCanvases();

    const cursor = await this.#pull(this.#incomplete.size > 0 ? undefined : state.cursor);
    await database.persist();
    for (const [key, candidate] of this.#local) {
      if (this.#handled.has(key) || (this.#incomplete.has(key) && !this.#delivered.has(key))) continue;
      await this.#attempt(() => this.pushCandidate(candidate, this.#findEntity(candidate.kind, candidate.localId)));
    }
    await this.#pushDeletions();
    await database.persist();
    await cache.enforceCacheLimit(this.#userId, state.cacheLimitBytes);
    if (this.#failures.length > 0) throw this.#failures[0];
    // Without news nothing is written: the whole library would go to the disk for a time of day.
    const hasNews = cursor !== state.cursor || database.countChanges(['cloud_sync_entities']) !== changesBefore;
    if (!hasNews && state.lastSyncAt) return;
    await database.updateCloudSyncState(this.#userId, { cursor: cursor ?? null, lastSyncAt: new Date().toISOString() });
  }

  /** The backend, as long as the account is signed in that the run began with. */
  get #cloud(): BackendClient {
    this.assertSession();
    return this.#dependencies.backendClient;
  }

  assertSession(): void {
    const { backendClient, isStopped } = this.#dependencies;
    if (isStopped() || backendClient.getSession()?.userId !== this.#userId) throw new AccountChangedError();
  }

  async #attempt(step: () => Promise<void>): Promise<void> {
    try {
      await step();
    } catch (error) {
      this.#failures.push(error);
      if (error instanceof AccountChangedError || this.#failures.length > toleratedFailures) throw error;
    }
  }

  #findEntity(kind: CloudSyncKind, localId: string): CloudSyncEntity | null {
    return this.#records.getCloudSyncEntity(this.#userId, kind, localId);
  }

  async #storeEntity(entity: CloudSyncEntity): Promise<void> {
    await this.#records.upsertCloudSyncEntity(entity);
    this.#handled.add(entityKey(entity.kind, entity.localId));
  }

  #listIncompleteCanvases(): Set<string> {
    const isIncomplete = ({ kind, status, localId }: CloudSyncEntity): boolean =>
      kind === 'canvas_project' &&
      status !== 'deleted' &&
      this.#records.getCanvasProject(this.#userId, localId) !== null &&
      !this.#records.hasHydratedCloudCanvasExtensions(this.#userId, localId);
    const entities = this.#records.listCloudSyncEntities(this.#userId).filter(isIncomplete);
    return new Set(entities.map(({ kind, localId }) => entityKey(kind, localId)));
  }

  /** Reads the cloud's changes from the position on. Answers the position behind them. */
  async #pull(from: string | undefined): Promise<string | undefined> {
    let cursor = from;
    for (;;) {
      const page = await this.#cloud.listCloudLibraryChanges(cursor, pageSize);
      this.assertSession();
      for (const item of page.items) await this.#attempt(() => this.#receive(item));
      cursor = page.nextCursor ?? cursor;
      if (!page.hasMore) return cursor;
    }
  }

  async #receive(item: CloudLibraryItem): Promise<void> {
    const localId = localIdForCloudItem(item);
    const key = entityKey(item.kind, localId);
    const entity = this.#findEntity(item.kind, localId);
    const isNews = !entity || item.revision > entity.revision;
    // What this computer has sent comes back with the changes.
    if (!isNews && !this.#incomplete.has(key)) return;
    this.#delivered.add(key);
    if (!item.deletedAt && (await this.trashTombstonedCanvasItem(item))) return;

    let candidate = this.#local.get(key);
    const isChangedHere = candidate !== undefined && entity !== null && candidate.contentHash !== entity.contentHash;
    if (candidate && isChangedHere && this.#incomplete.has(key) && !item.deletedAt) {
      candidate = await this.#hydrate(item, candidate);
      this.#local.set(key, candidate);
      if (candidate.contentHash === hashJson(item.payload)) return this.applyRemoteItem(item);
    }
    if (candidate && isChangedHere) {
      // The newer item in the cloud makes this a conflict, and the conflict two records.
      if (isNews) await this.pushCandidate(candidate, entity);
    } else if (candidate && !entity && !item.conflictOfId) {
      await this.#records.upsertCloudSyncEntity(entityFromItem(this.#userId, localId, item));
    } else {
      await this.applyRemoteItem(item);
    }
  }

  /** Adds the cloud's versions and tasks to a canvas that was linked before canvases kept them. */
  async #hydrate(item: CloudLibraryItem, { localId }: PreparedCandidate): Promise<PreparedCandidate> {
    const snapshot = readCanvasSnapshot(await this.#resolveCloudPaths(item));
    this.assertSession();
    if (!snapshot) throw new Error('Cloud canvas metadata is unavailable; local edits were preserved.');
    const own = item.conflictOfId
      ? makeCanvasConflictCopy(snapshot, item.id, this.#userId, item.title)
      : { ...snapshot, project: { ...snapshot.project, id: localId, userId: this.#userId } };
    await this.#records.hydrateCloudCanvasExtensions(own);
    const current = this.#records.getCloudSyncCanvasSnapshot(this.#userId, localId);
    if (!current) throw new Error('Local canvas changed during metadata hydration.');
    return this.#dependencies.candidates.prepareCandidate(canvasCandidate(current));
  }

  async pushCandidate(candidate: PreparedCandidate, entity: CloudSyncEntity | null): Promise<void> {
    this.assertSession();
    const { kind, localId, contentHash, deleted } = candidate;
    const deletedAt = this.#findDeletion(candidate);
    if (deletedAt) {
      if (entity && entity.status !== 'deleted') await this.#trash(entity, deletedAt);
      return;
    }
    let link = entity;
    if (link?.status === 'deleted' && !deleted) {
      const restored = await this.#cloud.restoreCloudLibraryItem(link.cloudItemId);
      link = entityFromItem(this.#userId, localId, restored, contentHash);
      await this.#storeEntity(link);
    }
    if (link?.contentHash === contentHash) {
      if (deleted && link.status !== 'deleted') await this.#trash(link, candidate.updatedAt);
      return;
    }

    const assetIds = await this.#uploadFiles(candidate, link?.assetRefs ?? [], null);
    const cloudItemId = link?.cloudItemId ?? localId;
    const input = createInput(candidate, assetIds, link?.revision ?? 0);
    const { item, conflict, current } = await this.#cloud.putCloudLibraryItem(cloudItemId, input);
    if (conflict) return this.#splitConflict(candidate, item, current);

    const deletion = this.#findDeletion(candidate);
    const stored = deleted || deletion ? await this.#cloud.trashCloudLibraryItem(item.id) : item;
    await this.#storeEntity({
      ...entityFromItem(this.#userId, localId, stored, contentHash),
      status: deleted || deletion ? 'deleted' : 'synced',
      lastLocalUpdatedAt: deletion ?? candidate.updatedAt,
    });
    if (kind === 'canvas_project' && !deletion) {
      const hasVersions = 'versions' in candidate.canonicalPayload;
      await this.#records.markCloudCanvasExtensionsHydrated(this.#userId, localId, hasVersions);
    }
  }

  /** The record here takes the cloud's version; what was here comes back as a record of its own. */
  async #splitConflict(
    candidate: PreparedCandidate,
    copy: CloudLibraryItem,
    current: CloudLibraryItem | undefined,
  ): Promise<void> {
    const trash = (item: CloudLibraryItem): Promise<CloudLibraryItem> =>
      item.deletedAt ? Promise.resolve(item) : this.#cloud.trashCloudLibraryItem(item.id);
    const deletedAt = this.#findDeletion(candidate);
    if (deletedAt) {
      const trashedCopy = await trash(copy);
      const trashed = current ? await trash(current) : trashedCopy;
      const entity = entityFromItem(this.#userId, candidate.localId, trashed, candidate.contentHash);
      return this.#storeEntity({ ...entity, status: 'deleted', lastLocalUpdatedAt: deletedAt });
    }
    // What is here gives way only once all of it is in the cloud.
    const completed = await this.completeConflictAssets(candidate, copy);
    if (current) await this.applyRemoteItem(current);
    if (this.#findDeletion(candidate)) await trash(completed);
    else await this.applyRemoteItem(completed);
  }

  /** The backend's copy gets the files that belong to it. */
  async completeConflictAssets(candidate: PreparedCandidate, copy: CloudLibraryItem): Promise<CloudLibraryItem> {
    const ready = copy.assets.filter(({ status }) => status === 'ready');
    const assetIds = await this.#uploadFiles(candidate, ready, copy.id);
    const { title, sourceEntityId, revision } = copy;
    const input = { ...createInput(candidate, assetIds, revision), title, sourceEntityId };
    return (await this.#cloud.putCloudLibraryItem(copy.id, input)).item;
  }

  /** The ids of the candidate's files in the cloud, where most of them are already. */
  async #uploadFiles({ files }: PreparedCandidate, known: CloudAssetRef[], itemId: string | null): Promise<string[]> {
    const ids: string[] = [];
    for (const { role, sha256, filePath, mimeType } of files) {
      const asset =
        known.find((candidate) => candidate.role === role && candidate.sha256 === sha256) ??
        (await this.#cloud.uploadCloudLibraryAsset(filePath, { itemId, role, mimeType }));
      ids.push(asset.id);
    }
    return ids;
  }

  /** Makes the record here what the item in the cloud is. */
  async applyRemoteItem(item: CloudLibraryItem): Promise<void> {
    this.assertSession();
    const localId = localIdForCloudItem(item);
    if (item.deletedAt) {
      await this.removeLocalItem(item.kind, localId);
      return this.#storeEntity(entityFromItem(this.#userId, localId, item));
    }
    if (await this.trashTombstonedCanvasItem(item)) return;
    const payload = await this.#resolveCloudPaths(item);
    this.assertSession();
    // The files took their time: the canvas may have been deleted meanwhile.
    if (await this.trashTombstonedCanvasItem(item)) return;
    // Without a link, what this version cannot read is not taken for something that was deleted here.
    if (await this.#materialize(item, localId, payload)) {
      await this.#storeEntity(entityFromItem(this.#userId, localId, item));
    }
  }

  /** False when the payload is of no known form. */
  async #materialize(item: CloudLibraryItem, id: string, payload: unknown): Promise<boolean> {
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
      await this.#records.upsertCloudCanvasSnapshot(
        item.conflictOfId
          ? makeCanvasConflictCopy(snapshot, id, userId, item.title)
          : {
              ...snapshot,
              project: { ...snapshot.project, id, userId },
              queue: snapshot.queue.map((entry) => ({ ...entry, ...place })),
              runs: snapshot.runs.map((run) => ({ ...run, ...place })),
            },
      );
    }
    return true;
  }

  async #resolveCloudPaths(item: CloudLibraryItem): Promise<unknown> {
    const paths = new Map<string, string>();
    for (const asset of item.assets) {
      if (asset.status !== 'ready') continue;
      paths.set(asset.role, await this.#dependencies.cache.ensureCachedAsset(this.#userId, item.id, asset));
    }
    return replaceCloudPlaceholders(item.payload, paths);
  }

  /** A canvas that was deleted here never comes back: its item goes into the cloud's recycle bin. */
  async trashTombstonedCanvasItem(item: CloudLibraryItem): Promise<boolean> {
    if (item.kind !== 'canvas_project' || item.deletedAt) return false;
    const localId = localIdForCloudItem(item);
    const [, splitFrom] = /^(.+?):conflict:/s.exec(item.sourceEntityId) ?? [];
    const ids = [localId, item.conflictOfId, item.sourceEntityId, splitFrom];
    if (!ids.some((id) => id && this.#records.isCanvasProjectTombstoned(this.#userId, id))) return false;
    const trashed = await this.#cloud.trashCloudLibraryItem(item.id);
    await this.#storeEntity({ ...entityFromItem(this.#userId, localId, trashed), status: 'deleted' });
    return true;
  }

  async removeLocalItem(kind: CloudSyncKind, localId: string): Promise<void> {
    if (kind === 'history_job') await this.#records.trashJob(localId, this.#userId);
    else if (kind === 'gallery_item') await this.#records.removeGalleryItem(this.#userId, localId);
    else await this.#records.deleteCanvasProject(this.#userId, localId);
  }

  /** What has gone from the library here goes into the cloud's recycle bin. */
  async #pushDeletions(): Promise<void> {
    for (const entity of this.#records.listCloudSyncEntities(this.#userId)) {
      const key = entityKey(entity.kind, entity.localId);
      const isHere = this.#local.has(key) || this.#delivered.has(key) || this.#handled.has(key);
      if (isHere || entity.status === 'deleted') continue;
      await this.#attempt(() => this.#trash(entity, entity.lastLocalUpdatedAt));
    }
  }

  async #trash(entity: CloudSyncEntity, lastLocalUpdatedAt: string | undefined): Promise<void> {
    const trashed = await this.#cloud.trashCloudLibraryItem(entity.cloudItemId);
    const { revision, updatedAt: lastCloudUpdatedAt } = trashed;
    const changes = { revision, lastCloudUpdatedAt, lastLocalUpdatedAt, error: undefined };
    await this.#storeEntity({ ...entity, ...changes, status: 'deleted' });
  }

  /** When a canvas was deleted here. */
  #findDeletion({ kind, localId }: PreparedCandidate): string | undefined {
    if (kind !== 'canvas_project') return undefined;
    return this.#records.getCanvasProjectTombstone(this.#userId, localId)?.deletedAt;
  }
}

class AccountChangedError extends Error {
  constructor() {
    super('Cloud library sync stopped because the active account changed.');
  }
}

function createInput(
  { kind, title, mediaType, localId, canonicalPayload }: PreparedCandidate,
  assetIds: string[],
  expectedRevision: number,
): CloudLibraryItemInput {
  return { kind, title, mediaType, sourceEntityId: localId, expectedRevision, payload: canonicalPayload, assetIds };
}
