import type { CloudAssetRef, CloudSyncEntity, CloudSyncKind } from '../../../shared/records/library.ts';
import type { AppDatabase } from '../AppDatabase.ts';
import type { CloudLibraryItem, CloudLibraryItemInput } from '../backend/cloudLibraryRecords.ts';
import type { BackendClient } from '../BackendClient.ts';
import type { CanvasTakeover } from '../library/createCloudCanvasSnapshots.ts';
import type { CloudSyncLink } from '../library/createCloudSyncRecords.ts';
import type { CloudFileCache } from './CloudFileCache.ts';
import {
  entityFromItem,
  entityKey,
  localIdForCloudItem,
  makeCanvasConflictCopy,
  readCanvasSnapshot,
} from './cloudPayloads.ts';
import type { CloudSyncCandidates, KnownCandidate, PreparedCandidate } from './CloudSyncCandidates.ts';
import { FeedPosition } from './FeedPosition.ts';
import { hashJson } from './hashJson.ts';
import { ReceivedItems } from './ReceivedItems.ts';

export interface CloudSyncRunDependencies {
  database: AppDatabase;
  backendClient: BackendClient;
  cache: Pick<CloudFileCache, 'ensureCachedAsset' | 'enforceCacheLimit'>;
  candidates: CloudSyncCandidates;
  memory: SyncMemory;
  isStopped: () => boolean;
}

/** What one run leaves to the next. Without it the next one only takes longer. */
export interface SyncMemory {
  /** The library as it was when nothing was left to do. */
  settledState?: string;
  feed?: FeedPosition;
  /** The cache when it was last looked through. */
  cacheState?: string;
}

const pageSize = 100;
/** A long run also writes the file on its way, in milliseconds: after a crash nothing is fetched or sent twice. */
const savePeriod = 60_000;
/** One record that cannot be synchronised must not keep all others from it; many in a row mean that none can be. */
const toleratedFailures = 20;

/** Brings one user's library here and in the cloud together, once. */
export class CloudSyncRun {
  readonly #userId: string;
  readonly #dependencies: CloudSyncRunDependencies;
  /** The library's operations; the file is written at certain points of the run only. */
  readonly #records: AppDatabase['unsaved'];
  readonly #receivedItems: ReceivedItems;
  #local = new Map<string, KnownCandidate>();
  /** Canvases whose versions and tasks in the cloud this computer does not know yet. */
  #incomplete = new Set<string>();
  readonly #delivered = new Set<string>();
  readonly #handled = new Set<string>();
  readonly #failures: unknown[] = [];
  #failuresInRow = 0;
  #savedAt = Date.now();

  constructor(userId: string, dependencies: CloudSyncRunDependencies) {
    this.#userId = userId;
    this.#dependencies = dependencies;
    this.#records = dependencies.database.unsaved;
    this.#receivedItems = new ReceivedItems(userId, this.#records, dependencies.cache);
  }

  async runSync(): Promise<void> {
    const { database, backendClient, candidates, memory } = this.#dependencies;
    const state = await database.ensureCloudSyncState(this.#userId);
    const { enabled } = await backendClient.getCloudLibraryStatus();
    this.assertSession();
    if (!enabled) return;
    const changesBefore = database.countChanges(['cloud_sync_entities']);
    const stateBefore = this.#describeState();
    this.#local = await candidates.prepareCandidates(this.#userId, state.startedAt);
    const isSettled = (): boolean => memory.settledState === this.#describeState();
    if (!isSettled()) this.#incomplete = this.#listIncompleteCanvases();

    if (!memory.feed?.isFor(this.#userId)) memory.feed = new FeedPosition(this.#userId);
    const cursor = await this.#pull(memory.feed.choose(state.cursor, this.#incomplete.size > 0));
    const isAllReceived = memory.feed.advance(cursor, this.#failures.length > 0);
    await database.persist();
    if (!isSettled()) {
      const links = this.#records.listCloudSyncLinks(this.#userId);
      await this.#pushChanges(links);
      await this.#pushDeletions(links);
      await database.persist();
    }
    await this.#enforceCacheLimit(state.cacheLimitBytes);
    if (this.#failures.length > 0) throw this.#failures[0];
    if (!isAllReceived) return;
    // A change during the run may be the user's, which the run has not seen.
    if (this.#incomplete.size === 0 && this.#describeState() === stateBefore) memory.settledState = stateBefore;
    // Without news nothing is written: the whole library would go to the disk for a time of day.
    const hasNews = cursor !== state.cursor || database.countChanges(['cloud_sync_entities']) !== changesBefore;
    if (!hasNews && state.lastSyncAt) return;
    await database.updateCloudSyncState(this.#userId, { cursor: cursor ?? null, lastSyncAt: new Date().toISOString() });
  }

  /** The same as long as neither a record nor a link changes. */
  #describeState(): string {
    const { database } = this.#dependencies;
    return [this.#userId, database.recordChanges.count, database.countChanges(['cloud_sync_entities'])].join(' ');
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
      this.#failuresInRow = 0;
    } catch (error) {
      this.#failures.push(error);
      this.#failuresInRow += 1;
      if (error instanceof AccountChangedError || this.#failuresInRow > toleratedFailures) throw error;
    }
  }

  async #saveNowAndThen(): Promise<void> {
    if (Date.now() - this.#savedAt < savePeriod) return;
    await this.#dependencies.database.persist();
    this.#savedAt = Date.now();
  }

  #findEntity(kind: CloudSyncKind, localId: string): CloudSyncEntity | null {
    return this.#records.getCloudSyncEntity(this.#userId, kind, localId);
  }

  async #storeEntity(entity: CloudSyncEntity): Promise<void> {
    await this.#records.upsertCloudSyncEntity(entity);
    this.#handled.add(entityKey(entity.kind, entity.localId));
  }

  #readCandidate(kind: CloudSyncKind, localId: string): Promise<PreparedCandidate | undefined> {
    return this.#dependencies.candidates.readCandidate(this.#userId, kind, localId);
  }

  #listIncompleteCanvases(): Set<string> {
    const isIncomplete = ([, { kind, localId }]: [string, KnownCandidate]): boolean => {
      const entity = kind === 'canvas_project' ? this.#findEntity(kind, localId) : null;
      const isLinked = entity !== null && entity.status !== 'deleted';
      return isLinked && !this.#records.hasHydratedCloudCanvasExtensions(this.#userId, localId);
    };
    return new Set([...this.#local].filter(isIncomplete).map(([key]) => key));
  }

  /** Reads the cloud's changes from the position on. Answers the position behind them. */
  async #pull(from: string | undefined): Promise<string | undefined> {
    let cursor = from;
    for (;;) {
      const page = await this.#cloud.listCloudLibraryChanges(cursor, pageSize);
      this.assertSession();
      for (const item of page.items) await this.#attempt(() => this.#receive(item));
      await this.#saveNowAndThen();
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

    let own = await this.#readCandidate(item.kind, localId);
    const isCandidate = own !== undefined && this.#local.has(key);
    const isChangedHere = isCandidate && entity !== null && own?.contentHash !== entity.contentHash;
    // Once the work has ended, its upload finds the conflict.
    if (own?.isBusy && isChangedHere) return;
    if (own && isChangedHere && this.#incomplete.has(key) && !item.deletedAt) {
      own = await this.#hydrate(item, own);
      if (own.contentHash === hashJson(item.payload)) return this.applyRemoteItem(item, own);
    }
    if (own && isChangedHere && item.deletedAt) {
      if (item.kind === 'canvas_project') await this.#receivedItems.keepAsNewCanvas(localId);
      await this.applyRemoteItem(item, own);
    } else if (own && isChangedHere && item.kind !== 'gallery_item') {
      // The newer item in the cloud makes this a conflict, and the conflict two records.
      if (isNews) await this.pushCandidate(own, entity);
    } else if (isCandidate && !entity && !item.conflictOfId) {
      await this.#records.upsertCloudSyncEntity(entityFromItem(this.#userId, localId, item));
    } else {
      // Of a gallery picture only the place can have changed: one of the two is enough.
      await this.applyRemoteItem(item, own, { replaces: ['versions', 'queue'] });
    }
  }

  /** Adds the cloud's versions and tasks to a canvas that was linked before canvases kept them. */
  async #hydrate(item: CloudLibraryItem, own: PreparedCandidate): Promise<PreparedCandidate> {
    const { localId } = own;
    const snapshot = readCanvasSnapshot(await this.#receivedItems.resolveCloudPaths(item, own));
    this.assertSession();
    if (!snapshot) throw new Error('Cloud canvas metadata is unavailable; local edits were preserved.');
    await this.#records.hydrateCloudCanvasExtensions(
      item.conflictOfId
        ? makeCanvasConflictCopy(snapshot, item.id, this.#userId, item.title)
        : { ...snapshot, project: { ...snapshot.project, id: localId, userId: this.#userId } },
    );
    const current = await this.#readCandidate('canvas_project', localId);
    if (!current) throw new Error('Local canvas changed during metadata hydration.');
    return current;
  }

  async #pushChanges(links: CloudSyncLink[]): Promise<void> {
    const linksByKey = new Map(links.map((link) => [entityKey(link.kind, link.localId), link]));
    for (const [key, { kind, localId, contentHash, deleted, isBusy, failure }] of this.#local) {
      const link = linksByKey.get(key);
      const isSame = link?.contentHash === contentHash && (link?.status === 'deleted') === deleted;
      if (isSame || isBusy || this.#handled.has(key)) continue;
      if (this.#incomplete.has(key) && !this.#delivered.has(key)) continue;
      await this.#attempt(async () => {
        if (failure) throw failure;
        const candidate = await this.#readCandidate(kind, localId);
        if (candidate && !candidate.isBusy) await this.pushCandidate(candidate, this.#findEntity(kind, localId));
      });
      await this.#saveNowAndThen();
    }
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
    if (conflict) return this.#splitConflict(candidate, input.expectedRevision, item, current);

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
    knownRevision: number,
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
    if (current && (current.deletedAt || candidate.kind === 'gallery_item')) {
      await trash(copy);
      if (candidate.kind === 'canvas_project') await this.#receivedItems.keepAsNewCanvas(candidate.localId);
      return this.applyRemoteItem(current, candidate);
    }
    // What is here gives way only once all of it is in the cloud.
    const completed = await this.completeConflictAssets(candidate, copy);
    if (current) {
      // Should the cloud's version not be usable here, every further run would make another copy.
      const link = entityFromItem(this.#userId, candidate.localId, current, candidate.contentHash);
      await this.#storeEntity({ ...link, revision: knownRevision });
      await this.applyRemoteItem(current, candidate, { replaces: ['versions'] });
    }
    if (this.#findDeletion(candidate)) await trash(completed);
    else await this.applyRemoteItem(completed, candidate);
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

  /** Makes the record here what the item in the cloud is. `own` is what the item is to replace, or was split from. */
  async applyRemoteItem(item: CloudLibraryItem, own?: PreparedCandidate, takeover: CanvasTakeover = {}): Promise<void> {
    this.assertSession();
    const localId = localIdForCloudItem(item);
    if (item.deletedAt) {
      this.#assertUnchanged(localId, own);
      await this.#receivedItems.removeLocalItem(item.kind, localId);
      return this.#storeEntity(entityFromItem(this.#userId, localId, item));
    }
    if (await this.trashTombstonedCanvasItem(item)) return;
    const payload = await this.#receivedItems.resolveCloudPaths(item, own);
    this.assertSession();
    // The files took their time: the record may have been deleted or changed meanwhile.
    if (await this.trashTombstonedCanvasItem(item)) return;
    this.#assertUnchanged(localId, own);
    // Without a link, what this version cannot read is not taken for something that was deleted here.
    if (await this.#receivedItems.materialize(item, localId, payload, takeover)) {
      await this.#storeEntity(entityFromItem(this.#userId, localId, item));
    }
  }

  /** What the user has done since the record was compared is no part of the comparison. The next run sees it. */
  #assertUnchanged(localId: string, own: PreparedCandidate | undefined): void {
    if (own?.localId !== localId || own.kind === 'gallery_item') return;
    if (this.#dependencies.candidates.hasChangedSince(own)) throw new Error('The record was changed during the sync.');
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

  /** What has gone from the library here goes into the cloud's recycle bin. */
  async #pushDeletions(links: CloudSyncLink[]): Promise<void> {
    for (const { kind, localId, status } of links) {
      const key = entityKey(kind, localId);
      const isHere = this.#local.has(key) || this.#delivered.has(key) || this.#handled.has(key);
      const entity = isHere || status === 'deleted' ? null : this.#findEntity(kind, localId);
      if (entity) await this.#attempt(() => this.#trash(entity, entity.lastLocalUpdatedAt));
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

  /** The cache can only have outgrown its limit when files came in or the limit changed. */
  async #enforceCacheLimit(limit: number): Promise<void> {
    const { cache, database, memory } = this.#dependencies;
    const describeCache = (): string => [this.#userId, limit, database.countChanges(['cloud_asset_cache'])].join(' ');
    if (memory.cacheState === describeCache()) return;
    await cache.enforceCacheLimit(this.#userId, limit);
    memory.cacheState = describeCache();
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
