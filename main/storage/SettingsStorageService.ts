import { lstat, readdir, rm, unlink } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type {
  StorageCleanupKind,
  StorageCleanupResult,
  StorageLocationKind,
  StorageStatus,
} from '../../shared/records/library.ts';
import { hasErrorCode } from '../../shared/node/hasErrorCode.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { CloudLibrarySyncService } from '../sync/CloudLibrarySyncService.ts';
import { sourceFolders } from '../images/resolveManagedSourcePath.ts';
import { smallCopiesFolder } from '../images/SmallCopies.ts';

export interface SettingsStorageOptions {
  userDataPath: string;
  database?: AppDatabase;
  cloudLibrarySyncService: Pick<CloudLibrarySyncService, 'getCacheStatus' | 'setCacheLimit' | 'enforceCacheLimitNow'>;
}

interface FolderSize {
  files: number;
  bytes: number;
}

/** What the app keeps on this computer, and what of it can go without any loss. */
export class SettingsStorageService {
  readonly #userDataPath: string;
  readonly #localRatioCacheRoot: string;
  readonly #cloudLibrarySyncService: SettingsStorageOptions['cloudLibrarySyncService'];

  constructor({ userDataPath, cloudLibrarySyncService }: SettingsStorageOptions) {
    this.#userDataPath = resolve(userDataPath);
    this.#localRatioCacheRoot = join(this.#userDataPath, sourceFolders.backgroundExtensions);
    this.#cloudLibrarySyncService = cloudLibrarySyncService;
  }

  getLocationPath(kind: StorageLocationKind, exportPath: string): string {
    if (kind === 'appData') return this.#userDataPath;
    if (kind === 'export') return normalizeExportPath(exportPath);
    throw new Error('Unsupported storage location.');
  }

  async getStatus(userId: string, exportPath: string): Promise<StorageStatus> {
    const exportFolder = normalizeExportPath(exportPath);
    const [ratioCache, { cacheBytes, cacheLimitBytes }] = await Promise.all([
      inspectDirectory(this.#localRatioCacheRoot),
      this.#cloudLibrarySyncService.getCacheStatus(userId),
    ]);
    return {
      appDataPath: this.#userDataPath,
      exportPath: exportFolder,
      localRatioCacheBytes: ratioCache.bytes,
      cloudCacheBytes: cacheBytes,
      cloudCacheLimitBytes: cacheLimitBytes,
    };
  }

  async setCloudCacheLimit(userId: string, bytes: number, exportPath: string): Promise<StorageStatus> {
    await this.#cloudLibrarySyncService.setCacheLimit(userId, bytes);
    return this.getStatus(userId, exportPath);
  }

  async cleanup(userId: string, kind: StorageCleanupKind, exportPath: string): Promise<StorageCleanupResult> {
    const { removedFiles, freedBytes } = await this.#clean(userId, kind);
    return { kind, removedFiles, freedBytes, status: await this.getStatus(userId, exportPath) };
  }

  async #clean(userId: string, kind: StorageCleanupKind): Promise<{ removedFiles: number; freedBytes: number }> {
    if (kind === 'cloud-over-limit') return this.#cloudLibrarySyncService.enforceCacheLimitNow(userId);
    if (kind !== 'local-ratio') throw new Error('Unsupported storage cleanup.');
    const cleaned = { removedFiles: 0, freedBytes: 0 };
    for (const folder of [this.#localRatioCacheRoot, join(this.#userDataPath, smallCopiesFolder)]) {
      const { files, bytes } = await inspectDirectory(folder);
      await removeFixedManagedDirectory(folder);
      cleaned.removedFiles += files;
      cleaned.freedBytes += bytes;
    }
    return cleaned;
  }
}

function normalizeExportPath(path: unknown): string {
  if (typeof path !== 'string' || !path.trim()) throw new Error('Export directory is required.');
  return resolve(path.trim());
}

/** Counts ordinary files on every level. What vanishes meanwhile counts as nothing. */
async function inspectDirectory(root: string): Promise<FolderSize> {
  const size: FolderSize = { files: 0, bytes: 0 };
  const waiting = [root];
  for (const path of waiting) {
    const entry = await lstat(path).catch(ignoreMissing);
    if (entry?.isFile()) {
      size.files += 1;
      size.bytes += entry.size;
    } else if (entry?.isDirectory()) {
      const names = (await readdir(path).catch(ignoreMissing)) ?? [];
      waiting.push(...names.map((name) => join(path, name)));
    }
  }
  return size;
}

/** Of a link in the folder's place only the link goes. */
async function removeFixedManagedDirectory(path: string): Promise<void> {
  const entry = await lstat(path).catch(ignoreMissing);
  if (entry?.isDirectory()) await rm(path, { recursive: true, force: true, maxRetries: 5 });
  else if (entry) await unlink(path);
}

function ignoreMissing(error: unknown): undefined {
  if (!hasErrorCode(error, 'ENOENT')) throw error;
}
