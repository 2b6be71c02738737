import type { CloudLibraryItem } from '../cloud/cloudLibraryRecords.ts';
import type { CloudSyncLink } from '../library/createCloudSyncRecords.ts';
import { CandidateUploads } from './CandidateUploads.ts';
import type { CloudFileCache } from './CloudFileCache.ts';
import { entityFromItem, entityKey, localIdForCloudItem } from './cloudPayloads.ts';
import type { KnownCandidate } from './CloudSyncCandidates.ts';
import { FeedPosition } from './FeedPosition.ts';
import { hashJson } from './hashJson.ts';
import { ReceivedItems } from './ReceivedItems.ts';
import { AccountChangedError, SyncedLibrary, type SyncedLibraryDependencies } from './SyncedLibrary.ts';

export interface CloudSyncRunDependencies extends SyncedLibraryDependencies {
  cache: Pick<CloudFileCache, 'ensureCachedAsset' | 'enforceCacheLimit'>;
  memory: SyncMemory;
  onReceived: (ids: string[]) => void;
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
/**
 * On a new computer the first run takes long: the user sees works as they come. The pauses grow, as does the library that
 * the page reads anew each time.
 */
const firstAnnouncementPause = 5000;
/** One record that cannot be synchronised must not keep all others from it; many in a row mean that none can be. */
const toleratedFailures = 20;

/** Brings one user's library here and in the cloud together, once. */
export class CloudSyncRun {
  readonly #dependencies: CloudSyncRunDependencies;
  readonly #library: SyncedLibrary;
  readonly #receivedItems: ReceivedItems;
  readonly #uploads: CandidateUploads;
  #local = new Map<string, KnownCandidate>();
  /** Canvases whose versions and tasks in the cloud this computer does not know yet. */
  #incomplete = new Set<string>();
  readonly #delivered = new Set<string>();
  readonly #failures: unknown[] = [];
  #failuresInRow = 0;
  #pageCount = 0;
  #savedAt = Date.now();
  #nextAnnouncement = 0;
  #announcementPause = firstAnnouncementPause;

  constructor(userId: string, dependencies: CloudSyncRunDependencies) {
    this.#dependencies = dependencies;
    this.#library = new SyncedLibrary(userId, dependencies);
    this.#receivedItems = new ReceivedItems(this.#library, dependencies.cache);
    this.#uploads = new CandidateUploads(this.#library, this.#receivedItems);
  }

  async runSync(): Promise<void> {
    const { database, candidates, memory } = this.#dependencies;
    const { userId, records, cloud } = this.#library;
    const state = await database.ensureCloudSyncState(userId);
    const { enabled } = await cloud.getCloudLibraryStatus();
    this.#library.assertSession();
    if (!enabled) return;
    const linksBefore = database.countChanges(['cloud_sync_entities']);
    const stateBefore = this.#describeState();
    this.#local = await candidates.prepareCandidates(userId, state.startedAt);
    const isSettled = (): boolean => memory.settledState === this.#describeState();
    if (!isSettled()) this.#incomplete = this.#listIncompleteCanvases();
    const isWholeWanted = this.#incomplete.size > 0 || [...this.#local.values()].some((known) => known.hasLostWorks);

    if (!memory.feed?.isFor(userId)) memory.feed = new FeedPosition(userId);
    const from = memory.feed.choose(state.cursor, isWholeWanted);
    const cursor = await this.#pull(from).finally(() => this.#announce());
    const isAllReceived = memory.feed.advance(cursor, this.#failures.length > 0);
    await database.persist();
    if (!isSettled()) {
      const links = records.listCloudSyncLinks(userId);
      await this.#pushChanges(links);
      await this.#pushDeletions(links);
      this.#announce();
      await database.persist();
    }
    await this.#enforceCacheLimit(state.cacheLimitBytes);
    if (this.#failures.length > 0) throw this.#failures[0];
    if (!isAllReceived) return;
    // A change during the run may be the user's, which the run has not seen.
    if (this.#incomplete.size === 0 && this.#describeState() === stateBefore) memory.settledState = stateBefore;
    // The whole library goes to the disk with it. What this computer has sent comes back, but few items are no news.
    const hasNews = this.#pageCount > 1 || database.countChanges(['cloud_sync_entities']) !== linksBefore;
    if (!hasNews && state.lastSyncAt) return;
    await database.updateCloudSyncState(userId, { cursor: cursor ?? null, lastSyncAt: new Date().toISOString() });
  }

  /** The same as long as neither a record nor a link changes. */
  #describeState(): string {
    const { database } = this.#dependencies;
    return [this.#library.userId, database.recordChanges.count, database.countChanges(['cloud_sync_entities'])].join(
      ' ',
    );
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

  #listIncompleteCanvases(): Set<string> {
    const { userId, records } = this.#library;
    const isIncomplete = ([, { kind, localId }]: [string, KnownCandidate]): boolean => {
      const entity = kind === 'canvas_project' ? this.#library.findEntity(kind, localId) : null;
      const isLinked = entity !== null && entity.status !== 'deleted';
      return isLinked && !records.hasHydratedCloudCanvasExtensions(userId, localId);
    };
    return new Set([...this.#local].filter(isIncomplete).map(([key]) => key));
  }

  /** Reads the cloud's changes from the position on. Answers the position behind them. */
  async #pull(from: string | undefined): Promise<string | undefined> {
    let cursor = from;
    for (;;) {
      const page = await this.#library.cloud.listCloudLibraryChanges(cursor, pageSize);
      this.#pageCount += 1;
      this.#library.assertSession();
      for (const item of page.items) {
        await this.#attempt(() => this.#receive(item));
        if (Date.now() > this.#nextAnnouncement) this.#announce();
      }
      await this.#saveNowAndThen();
      cursor = page.nextCursor ?? cursor;
      if (!page.hasMore) return cursor;
    }
  }

  #announce(): void {
    const ids = this.#library.receivedIds.splice(0);
    if (ids.length === 0) return;
    this.#dependencies.onReceived(ids);
    this.#nextAnnouncement = Date.now() + this.#announcementPause;
    this.#announcementPause *= 2;
  }

  async #receive(item: CloudLibraryItem): Promise<void> {
    const localId = localIdForCloudItem(item);
    const key = entityKey(item.kind, localId);
    const entity = this.#library.findEntity(item.kind, localId);
    const isNews = !entity || item.revision > entity.revision;
    const isFetchedAgain = !item.deletedAt && this.#local.get(key)?.hasLostWorks;
    // What this computer has sent comes back with the changes.
    if (!isNews && !this.#incomplete.has(key) && !isFetchedAgain) return;
    this.#delivered.add(key);
    if (!item.deletedAt && (await this.#receivedItems.trashTombstonedCanvasItem(item))) return;

    let own = await this.#library.readCandidate(item.kind, localId);
    const isCandidate = own !== undefined && this.#local.has(key);
    const isChangedHere = isCandidate && entity !== null && own?.contentHash !== entity.contentHash;
    // Once the work has ended, its upload finds the conflict.
    if (own?.isBusy && isChangedHere) return;
    if (own && isChangedHere && this.#incomplete.has(key) && !item.deletedAt) {
      own = await this.#receivedItems.hydrateCanvas(item, own);
      if (own.contentHash === hashJson(item.payload)) return this.#receivedItems.applyRemoteItem(item, own);
    }
    if (own && isChangedHere && item.deletedAt) {
      if (item.kind === 'canvas_project') await this.#receivedItems.keepAsNewCanvas(own);
      await this.#receivedItems.applyRemoteItem(item, own);
    } else if (own && isChangedHere && item.kind !== 'gallery_item') {
      // The newer item in the cloud makes this a conflict, and the conflict two records.
      if (isNews) await this.#uploads.pushCandidate(own, entity);
    } else if (isCandidate && !entity && !item.conflictOfId) {
      await this.#library.records.upsertCloudSyncEntity(entityFromItem(this.#library.userId, localId, item));
    } else {
      // Of a gallery picture only the place can have changed: one of the two is enough.
      await this.#receivedItems.applyRemoteItem(item, own, { replaces: ['versions', 'queue'] });
    }
  }

  async #pushChanges(links: CloudSyncLink[]): Promise<void> {
    const linksByKey = new Map(links.map((link) => [entityKey(link.kind, link.localId), link]));
    for (const [key, { kind, localId, contentHash, deleted, isBusy, failure }] of this.#local) {
      const link = linksByKey.get(key);
      const isSame = link?.contentHash === contentHash && (link?.status === 'deleted') === deleted;
      if (isSame || isBusy || this.#library.handled.has(key)) continue;
      if (this.#incomplete.has(key) && !this.#delivered.has(key)) continue;
      await this.#attempt(async () => {
        if (failure) throw failure;
        const candidate = await this.#library.readCandidate(kind, localId);
        if (!candidate || candidate.isBusy) return;
        await this.#uploads.pushCandidate(candidate, this.#library.findEntity(kind, localId));
      });
      await this.#saveNowAndThen();
    }
  }

  /** What has gone from the library here goes into the cloud's recycle bin. */
  async #pushDeletions(links: CloudSyncLink[]): Promise<void> {
    for (const { kind, localId, status } of links) {
      const key = entityKey(kind, localId);
      const isHere = this.#local.has(key) || this.#delivered.has(key) || this.#library.handled.has(key);
      const entity = isHere || status === 'deleted' ? null : this.#library.findEntity(kind, localId);
      if (entity) await this.#attempt(() => this.#library.trash(entity, entity.lastLocalUpdatedAt));
    }
  }

  /** The cache can only have outgrown its limit when files came in or the limit changed. */
  async #enforceCacheLimit(limit: number): Promise<void> {
    const { cache, database, memory } = this.#dependencies;
    const { userId } = this.#library;
    const describeCache = (): string => [userId, limit, database.countChanges(['cloud_asset_cache'])].join(' ');
    if (memory.cacheState === describeCache()) return;
    await cache.enforceCacheLimit(userId, limit);
    memory.cacheState = describeCache();
  }
}
