import type { CloudLibraryItem } from '../cloud/cloudLibraryRecords.ts';
import { findObstacle } from '../../shared/node/findObstacle.ts';
import type { CloudSyncLink, CloudSyncState } from '../library/createCloudSyncRecords.ts';
import { CandidateUploads, type UploadedFiles } from './CandidateUploads.ts';
import { CloudFeed } from './CloudFeed.ts';
import type { CloudFileCache } from './CloudFileCache.ts';
import { entityKey, isNews, localIdForCloudItem, readCanvasSnapshot } from './cloudPayloads.ts';
import type { KnownCandidate } from './CloudSyncCandidates.ts';
import { FeedPosition } from './FeedPosition.ts';
import { ReceivedItems } from './ReceivedItems.ts';
import { RecordExchange } from './RecordExchange.ts';
import type { RecordTurns } from './RecordTurns.ts';
import { nameStates } from './SyncStates.ts';
import { AccountChangedError, SyncedLibrary, type SyncedLibraryDependencies } from './SyncedLibrary.ts';

export interface CloudSyncRunDependencies extends SyncedLibraryDependencies {
  cache: Pick<CloudFileCache, 'ensureCachedAsset' | 'enforceCacheLimit'>;
  memory: SyncMemory;
  turns: RecordTurns;
  onReceived: (ids: string[], copyIds: Record<string, string>) => void;
}

/** What one run leaves to the next. Without it the next one only takes longer. */
export interface SyncMemory {
  /** The library as it was when nothing was left to do. */
  settledState?: string;
  feed?: FeedPosition;
  uploadedFiles?: UploadedFiles;
  /** The cache when it was last looked through. */
  cacheState?: string;
}

/** All pages of a large library could fill it. The others are read again. */
const pagesInMemory = 10;
/** Their files come together: most works have few. */
const itemsAhead = 8;
/** A long run also writes the file on its way, in milliseconds: after a crash nothing is fetched or sent twice. */
const savePeriod = 60_000;
/**
 * On a new computer the first run takes long: the user sees works as they come. The pauses grow, as does the library that
 * the page reads anew each time.
 */
const firstAnnouncementPause = 5000;
/** So long a run tells the cloud of places in the gallery: one that was moved far changes all between. Works come first. */
const placesTime = 5000;
/** One record that cannot be synchronised must not keep all others from it; many in a row mean that none can be. */
const toleratedFailures = 20;

/** Brings one user's library here and in the cloud together, once. */
export class CloudSyncRun {
  readonly #dependencies: CloudSyncRunDependencies;
  readonly #library: SyncedLibrary;
  readonly #receivedItems: ReceivedItems;
  readonly #exchange: RecordExchange;
  readonly #feed: CloudFeed;
  #local = new Map<string, KnownCandidate>();
  /** Canvases whose versions and tasks in the cloud this computer does not know yet. */
  #incomplete = new Set<string>();
  /** Records of which something is missing here that nobody has deleted: the cloud tells all that it has. */
  readonly #lacking = new Map<string, Pick<CloudSyncLink, 'kind' | 'localId'>>();
  /** What could not be taken over yet: nothing is sent over it. */
  readonly #putOff = new Set<string>();
  readonly #failures: unknown[] = [];
  #failuresInRow = 0;
  /** Places in the gallery are left to the next run. */
  #isCutShort = false;
  #savedAt = Date.now();
  #nextAnnouncement = 0;
  #announcementPause = firstAnnouncementPause;

  constructor(userId: string, dependencies: CloudSyncRunDependencies) {
    this.#dependencies = dependencies;
    this.#library = new SyncedLibrary(userId, dependencies);
    this.#receivedItems = new ReceivedItems(this.#library, dependencies.cache);
    const uploads = new CandidateUploads(
      this.#library,
      this.#receivedItems,
      (dependencies.memory.uploadedFiles ??= new Map()),
    );
    this.#exchange = new RecordExchange(this.#library, this.#receivedItems, uploads);
    this.#feed = new CloudFeed(this.#library);
  }

  async runSync(): Promise<void> {
    const { database, candidates, memory } = this.#dependencies;
    const { userId, cloud } = this.#library;
    const state = await this.#readState();
    const { enabled } = await cloud.getCloudLibraryStatus();
    this.#library.assertSession();
    if (!enabled) return;
    const linksBefore = database.countChanges(['cloud_sync_entities']);
    const stateBefore = this.#describeState();
    await this.#library.states.load();
    const isSettled = (): boolean => memory.settledState === this.#describeState();
    this.#local = await candidates.prepareCandidates(userId, state.startedAt);
    if (!isSettled()) {
      this.#incomplete = this.#listIncompleteCanvases();
      this.#noteLostRecords();
    }
    for (const [key, known] of this.#local)
      if (known.hasLostWorks || known.hasUnknownFiles) this.#lacking.set(key, known);
    const isWholeWanted = this.#incomplete.size > 0 || this.#lacking.size > 0;

    memory.feed ??= new FeedPosition();
    const from = memory.feed.choose(state.cursor, isWholeWanted);
    const isFirst = from === undefined && !state.lastSyncAt;
    const cursor = await (isFirst ? this.#pullNewestFirst() : this.#pull(from)).finally(() => this.#announce());
    if (from === undefined) await this.#giveUpLacking();
    const isAllReceived = memory.feed.advance(cursor, this.#putOff.size > 0);
    await this.#library.save();
    if (!isSettled()) {
      // With what has come.
      this.#local = await candidates.prepareCandidates(userId, state.startedAt);
      // A picture that was pinned again meets its former pin nowhere.
      await this.#pushDeletions();
      await this.#pushChanges();
      await this.#announce();
      await this.#library.save();
    }
    await this.#enforceCacheLimit(state.cacheLimitBytes);
    if (this.#failures.length > 0) throw this.#failures[0];
    if (!isAllReceived) return;
    // A change during the run may be the user's, which the run has not seen.
    const isDone = this.#incomplete.size === 0 && !this.#isCutShort;
    if (isDone && this.#describeState() === stateBefore) memory.settledState = stateBefore;
    // The whole library goes to the disk with it. What this computer has sent comes back, but is no news.
    const hasNews = database.countChanges(['cloud_sync_entities']) !== linksBefore;
    if (!hasNews && state.lastSyncAt) return;
    await database.updateCloudSyncState(userId, { cursor: cursor ?? null, lastSyncAt: new Date().toISOString() });
  }

  /** When the clock was ahead as the sync began here, nothing that is made until then would take part. */
  async #readState(): Promise<CloudSyncState> {
    const { database } = this.#dependencies;
    const { userId } = this.#library;
    const state = await database.ensureCloudSyncState(userId);
    if (state.startedAt <= new Date().toISOString()) return state;
    // Works may have been made since it was set right, but not before the app started.
    const startedAt = new Date(Date.now() - performance.now()).toISOString();
    return database.updateCloudSyncState(userId, { startedAt });
  }

  /** The same as long as neither a record nor a link changes. */
  #describeState(): string {
    const { database } = this.#dependencies;
    return [this.#library.userId, database.recordChanges.count, database.countChanges(['cloud_sync_entities'])].join(
      ' ',
    );
  }

  async #attempt(step: () => Promise<void>, isOfAll: (error: unknown) => boolean = () => true): Promise<void> {
    try {
      await step();
      this.#failuresInRow = 0;
    } catch (error) {
      this.#failures.push(error);
      if (isOfAll(error)) this.#failuresInRow += 1;
      if (error instanceof AccountChangedError || this.#failuresInRow > toleratedFailures) throw error;
    }
  }

  async #saveNowAndThen(): Promise<void> {
    if (Date.now() - this.#savedAt < savePeriod) return;
    await this.#library.save();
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

  #noteLostRecords(): void {
    const { userId, records } = this.#library;
    for (const link of records.listCloudSyncLinks(userId)) {
      const key = entityKey(link.kind, link.localId);
      const isGone = link.status !== 'deleted' && !this.#local.has(key);
      if (isGone && !this.#library.isDeleted(link.kind, link.localId)) this.#lacking.set(key, link);
    }
  }

  /** What the cloud doesn't have either is gone. */
  async #giveUpLacking(): Promise<void> {
    const { userId, records } = this.#library;
    for (const [key, { kind, localId }] of this.#lacking) {
      if (this.#putOff.has(key)) continue;
      const own = await this.#library.readCandidate(kind, localId);
      if (own) await this.#library.identifyFiles(own);
      else await records.deleteCloudSyncEntity(userId, kind, localId);
    }
  }

  /** A new computer shows what was made last, while the work of years still comes. */
  async #pullNewestFirst(): Promise<string | undefined> {
    const pages: { position: string | undefined; items: CloudLibraryItem[] | undefined }[] = [];
    const end = await this.#feed.read(undefined, (items, position) => {
      pages.push({ position, items });
      const older = pages.at(-1 - pagesInMemory);
      if (older) older.items = undefined;
    });
    for (let page = pages.pop(); page; page = pages.pop()) {
      const items = page.items ?? (await this.#feed.readPage(page.position));
      const newestFirst = items.toReversed();
      for (let start = 0; start < items.length; start += itemsAhead) {
        const next = newestFirst.slice(start, start + itemsAhead);
        await this.#receivedItems.fetchAhead(
          next.filter((item) => !this.#library.findEntity(item.kind, localIdForCloudItem(item))),
        );
        await this.#receiveAll(next);
      }
    }
    return end;
  }

  #pull(from: string | undefined): Promise<string | undefined> {
    return this.#feed.read(from, (items) => this.#receiveAll(items));
  }

  async #receiveAll(items: CloudLibraryItem[]): Promise<void> {
    this.#library.assertSession();
    for (const item of items) {
      await this.#receive(item);
      if (Date.now() > this.#nextAnnouncement) await this.#announce();
    }
    await this.#saveNowAndThen();
  }

  async #announce(): Promise<void> {
    await this.#library.galleryPlaces.arrangeReceived(this.#library.userId);
    const { receivedIds, copyIds } = this.#library;
    if (receivedIds.length === 0) return;
    this.#library.copyIds = {};
    this.#dependencies.onReceived([...new Set(receivedIds.splice(0))], copyIds);
    this.#nextAnnouncement = Date.now() + this.#announcementPause;
    this.#announcementPause *= 2;
  }

  async #receive(item: CloudLibraryItem): Promise<void> {
    const localId = localIdForCloudItem(item);
    const key = entityKey(item.kind, localId);
    const known = this.#local.get(key);
    // What this computer has sent comes back with the changes.
    const link = this.#library.findEntity(item.kind, localId);
    if (!isNews(item, link) && !this.#incomplete.has(key) && !this.#lacking.has(key)) return;
    this.#putOff.add(key);
    const receive = async (): Promise<void> => {
      if (known?.isBusy) {
        // Once the work has ended, its upload finds the conflict.
        const { userId, records } = this.#library;
        return records.leaveStoppedItems(userId, readCanvasSnapshot(item.payload)?.queue ?? []);
      }
      const options = { isComplete: !this.#incomplete.has(key) };
      await this.#dependencies.turns.take(key, () => this.#exchange.receive(item, options));
      this.#putOff.delete(key);
      this.#lacking.delete(key);
    };
    // Anybody with the account's password can write as many items that can't be stored here as they like.
    await this.#attempt(receive, (error) => findObstacle(error) !== undefined);
  }

  async #pushChanges(): Promise<void> {
    const { userId, records } = this.#library;
    const links = new Map(records.listCloudSyncLinks(userId).map((link) => [entityKey(link.kind, link.localId), link]));
    const changed = [...this.#local].filter(([key, { contentHash, deleted, isBusy, hasUnknownFiles }]) => {
      const link = links.get(key);
      const isSame = link?.contentHash === contentHash && (link?.status === 'deleted') === deleted;
      return !isSame && !isBusy && !hasUnknownFiles && !this.#putOff.has(key);
    });
    // Noted together, as each write takes its time.
    for (const [key, { kind, localId, parts }] of changed) {
      const link = links.get(key) ?? null;
      const state = parts && { parts, isDeleted: link?.status === 'deleted' };
      if (state) this.#library.states.send(nameStates(userId, kind, localId), state, link);
    }
    await this.#library.save();
    const isMoved = ([, { kind, localId, parts }]: [string, KnownCandidate]): boolean => {
      const link = kind === 'gallery_item' ? this.#library.findEntity(kind, localId) : null;
      const agreed = link ? this.#library.findAgreedParts(link) : undefined;
      return agreed !== undefined && agreed.content === parts?.content;
    };
    const moved = changed.filter(isMoved);
    for (const [key, known] of changed.filter((entry) => !isMoved(entry))) {
      await this.#send(known);
      // Others can go on from it at once. Of a new record, the first state that was sent is known anyway.
      if (links.has(key)) await this.#library.save();
    }
    const end = Date.now() + placesTime;
    for (const [, known] of moved) {
      this.#isCutShort = Date.now() > end;
      if (this.#isCutShort) return;
      await this.#send(known);
    }
  }

  async #send({ kind, localId, failure }: KnownCandidate): Promise<void> {
    await this.#attempt(async () => {
      if (failure) throw failure;
      await this.#dependencies.turns.take(entityKey(kind, localId), () => this.#exchange.send(kind, localId));
    });
    await this.#saveNowAndThen();
  }

  /** What was deleted here goes into the cloud's recycle bin. */
  async #pushDeletions(): Promise<void> {
    const { userId, records } = this.#library;
    for (const { kind, localId, status } of records.listCloudSyncLinks(userId)) {
      const key = entityKey(kind, localId);
      if (status === 'deleted' || this.#local.has(key) || this.#putOff.has(key)) continue;
      if (!this.#library.isDeleted(kind, localId)) continue;
      const sendDeletion = async (): Promise<void> => {
        const link = this.#library.findEntity(kind, localId);
        if (link) await this.#exchange.sendDeletion(link);
      };
      await this.#attempt(() => this.#dependencies.turns.take(key, sendDeletion));
      await this.#library.save();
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
