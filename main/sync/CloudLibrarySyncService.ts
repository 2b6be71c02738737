import { join } from 'node:path';
import { getErrorMessage } from '../../shared/node/getErrorMessage.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { CloudLibraryAsset } from '../cloud/cloudLibraryRecords.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';
import { type CloudCacheCleanupResult, type CloudCacheStatus, CloudFileCache } from './CloudFileCache.ts';
import { CloudSyncCandidates } from './CloudSyncCandidates.ts';
import { CloudSyncRun, type CloudSyncRunDependencies, type SyncMemory } from './CloudSyncRun.ts';
import { entityKey } from './cloudPayloads.ts';
import { LocalFiles } from './LocalFiles.ts';
import { RecordTurns } from './RecordTurns.ts';
import { SyncStates } from './SyncStates.ts';

export interface CloudLibrarySyncOptions {
  userDataPath: string;
  database: AppDatabase;
  backendClient: BackendClient;
  /** Hears which records the user's other computers have changed here, and which copies hold what was here before. */
  onReceived?: CloudSyncRunDependencies['onReceived'];
}

const SYNC_INTERVAL_MS = 30_000;
/** While somebody works on another computer, what is made there comes sooner. */
const livelyInterval = 10_000;
const livelyTime = 120_000;
/** In milliseconds. */
const restPatience = 5000;
const loggedLength = 240;

/** Keeps the signed-in user's works the same on every computer, and the files that came from the others. */
export class CloudLibrarySyncService {
  readonly #database: AppDatabase;
  readonly #backendClient: BackendClient;
  readonly #cache: CloudFileCache;
  readonly #localFiles: LocalFiles;
  readonly #candidates: CloudSyncCandidates;
  readonly #states: SyncStates;
  readonly #onReceived: CloudSyncRunDependencies['onReceived'];
  readonly #turns = new RecordTurns();
  /** By users. */
  readonly #memories = new Map<string, SyncMemory>();
  #timer: NodeJS.Timeout | undefined;
  #earlyTimer: NodeJS.Timeout | undefined;
  #newsAt = -Infinity;
  #isStopped = false;
  #activeSync: Promise<void> | undefined;
  #cacheMaintenanceTail: Promise<unknown> = Promise.resolve();

  constructor({ userDataPath, database, backendClient, onReceived = () => {} }: CloudLibrarySyncOptions) {
    this.#database = database;
    this.#backendClient = backendClient;
    this.#onReceived = (ids, copyIds) => {
      this.#newsAt = Date.now();
      onReceived(ids, copyIds);
    };
    this.#localFiles = new LocalFiles(userDataPath);
    this.#cache = new CloudFileCache(userDataPath, database, backendClient, this.#localFiles);
    this.#states = new SyncStates(join(userDataPath, 'sync-states.jsonl'));
    this.#candidates = new CloudSyncCandidates(userDataPath, database, this.#localFiles);
  }

  start(): void {
    if (this.#timer) return;
    this.#isStopped = false;
    const sync = async (): Promise<void> => {
      await this.syncNow().catch(logSyncFailure);
      clearTimeout(this.#earlyTimer);
      const isLively = this.#timer && Date.now() - this.#newsAt < livelyTime;
      if (isLively) this.#earlyTimer = setTimeout(() => void sync(), livelyInterval);
    };
    this.#timer = setInterval(() => void sync(), SYNC_INTERVAL_MS);
    void sync();
  }

  /** A run under way ends at its next step. */
  stop(): void {
    this.#isStopped = true;
    clearInterval(this.#timer);
    clearTimeout(this.#earlyTimer);
    this.#timer = undefined;
  }

  /** Everybody who asks while a run is under way gets that run. */
  syncNow(): Promise<void> {
    return (this.#activeSync ??= this.#runSync(this.#cacheMaintenanceTail).finally(
      () => (this.#activeSync = undefined),
    ));
  }

  getCacheStatus(userId: string): Promise<CloudCacheStatus> {
    const measure = async (): Promise<CloudCacheStatus> => {
      const owner = requireUserId(userId);
      const { cacheLimitBytes } = await this.#database.ensureCloudSyncState(owner);
      return { cacheBytes: await this.#cache.getManagedCacheBytes(owner), cacheLimitBytes };
    };
    return this.scheduleCacheMaintenance(measure, { removesFiles: false });
  }

  /** Takes effect at the end of the next run. */
  setCacheLimit(userId: string, bytes: number): Promise<void> {
    const store = async (): Promise<void> => {
      await this.#storeCacheLimit(userId, bytes);
    };
    return this.scheduleCacheMaintenance(store, { removesFiles: false });
  }

  setCacheLimitAndEnforce(userId: string, bytes: number): Promise<CloudCacheCleanupResult> {
    return this.scheduleCacheMaintenance(async () => {
      const limit = await this.#storeCacheLimit(userId, bytes);
      return this.#cache.enforceCacheLimit(requireUserId(userId), limit);
    });
  }

  enforceCacheLimitNow(userId: string): Promise<CloudCacheCleanupResult> {
    return this.scheduleCacheMaintenance(async () => {
      const owner = requireUserId(userId);
      const { cacheLimitBytes } = await this.#database.ensureCloudSyncState(owner);
      return this.#cache.enforceCacheLimit(owner, cacheLimitBytes);
    });
  }

  /** A file of the library with this content, if there is one here. */
  findFile(sha256: string): Promise<string | undefined> {
    return this.#localFiles.findFile(sha256);
  }

  /** Where the user's works keep the file with this content, as far as a run has seen it. */
  findWork(userId: string, sha256: string): string | undefined {
    return this.#candidates.sharedFiles.find(userId, 'work', sha256);
  }

  /** Whether the file is here and still what it was. */
  hasFile(filePath: string, sha256: string): Promise<boolean> {
    return this.#localFiles.hasContent(filePath, sha256);
  }

  /** What the file's content is, or was before it vanished. */
  async findDigest(filePath: string): Promise<string | undefined> {
    return (await this.#localFiles.prepareLocalFile(filePath))?.sha256;
  }

  /** For a change that a run must not meet half-way. The upload of a large work holds it up for some seconds only. */
  whileAtRest<Result>(jobId: string, change: () => Promise<Result>): Promise<Result> {
    return this.#turns.take(entityKey('history_job', jobId), change, restPatience);
  }

  /** For runs, as the next one: they keep to themselves while they last. */
  ensureCachedAsset(userId: string, itemId: string, asset: CloudLibraryAsset): Promise<string> {
    return this.#cache.ensureCachedAsset(userId, itemId, asset);
  }

  enforceCacheLimit(userId: string, cacheLimitBytes: number): Promise<CloudCacheCleanupResult> {
    return this.#cache.enforceCacheLimit(userId, cacheLimitBytes);
  }

  /** One after the other. What removes files waits for a run to end, which can take an hour in a large library. */
  scheduleCacheMaintenance<Result>(operation: () => Promise<Result>, { removesFiles = true } = {}): Promise<Result> {
    const before = Promise.allSettled([this.#cacheMaintenanceTail, removesFiles && this.#activeSync]);
    const result = before.then(operation);
    this.#cacheMaintenanceTail = result.catch(() => undefined);
    return result;
  }

  async #storeCacheLimit(userId: string, bytes: number): Promise<number> {
    const owner = requireUserId(userId);
    const cacheLimitBytes = normalizeCacheLimit(bytes);
    await this.#database.updateCloudSyncState(owner, { cacheLimitBytes });
    return cacheLimitBytes;
  }

  async #runSync(cacheMaintenance: Promise<unknown>): Promise<void> {
    await cacheMaintenance;
    const userId = this.#backendClient.getSession()?.userId;
    if (this.#isStopped || !userId) return;
    const memory = this.#memories.get(userId) ?? {};
    this.#memories.set(userId, memory);
    await new CloudSyncRun(userId, {
      database: this.#database,
      backendClient: this.#backendClient,
      cache: this,
      candidates: this.#candidates,
      states: this.#states,
      turns: this.#turns,
      memory,
      onReceived: this.#onReceived,
      isStopped: () => this.#isStopped,
    }).runSync();
  }
}

function requireUserId(userId: unknown): string {
  const owner = typeof userId === 'string' ? userId.trim() : '';
  if (!owner) throw new Error('A signed-in user is required to manage cloud cache.');
  return owner;
}

function normalizeCacheLimit(bytes: unknown): number {
  if (typeof bytes !== 'number' || !(bytes >= 0 && bytes <= Number.MAX_SAFE_INTEGER)) {
    throw new Error('Cloud cache limit must be a non-negative safe number.');
  }
  return Math.trunc(bytes);
}

function logSyncFailure(error: unknown): void {
  console.warn(`[cloud-library] Sync deferred: ${getErrorMessage(error).slice(0, loggedLength)}`);
}
