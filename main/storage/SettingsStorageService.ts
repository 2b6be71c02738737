/*
 * Finds and deletes the files that can go from two folders under the user data path, and leaves
 * the cloud cache to the sync service. A scan lists a folder's files and sets apart those that the
 * needed sources name; status adds up the rest, cleanup removes it. The needed list is asked for
 * anew at each scan, so nothing is remembered between calls. Changing the limit and cleaning both
 * end with a status taken after the change.
 */
import { lstat, readdir, rm, unlink } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type {
  StorageCleanupKind,
  StorageCleanupResult,
  StorageLocationKind,
  StorageStatus,
} from '../../shared/records/library.ts';
import { hasErrorCode } from '../../shared/node/hasErrorCode.ts';
import { resolveComparablePath } from '../../shared/node/resolveComparablePath.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { CloudLibrarySyncService } from '../sync/CloudLibrarySyncService.ts';
import { sourceFolders } from '../images/resolveManagedSourcePath.ts';
import { smallCopiesFolder } from '../images/SmallCopies.ts';

interface SettingsStorageOptions {
  userDataPath: string;
  database?: AppDatabase;
  cloudLibrarySyncService: Pick<CloudLibrarySyncService, 'getCacheStatus' | 'setCacheLimit' | 'enforceCacheLimitNow'>;
  /** Pictures that works can't be made again without. */
  listNeededSources?: () => string[];
}

interface StoredFile {
  path: string;
  size: number;
}

/** What the app keeps on this computer, and what of it can go without any loss. */
export class SettingsStorageService {
  readonly #userDataPath: string;
  readonly #localRatioCacheRoot: string;
  readonly #cloudLibrarySyncService: SettingsStorageOptions['cloudLibrarySyncService'];
  readonly #listNeededSources: () => string[];

  /**
   * Without listNeededSources nothing counts as needed, so a local cleanup takes both folders
   * whole.
   */
  constructor({ userDataPath, cloudLibrarySyncService, listNeededSources = () => [] }: SettingsStorageOptions) {
    this.#userDataPath = resolve(userDataPath);
    this.#localRatioCacheRoot = join(this.#userDataPath, sourceFolders.backgroundExtensions);
    this.#cloudLibrarySyncService = cloudLibrarySyncService;
    this.#listNeededSources = listNeededSources;
  }

  getLocationPath(kind: StorageLocationKind, exportPath: string): string {
    if (kind === 'appData') return this.#userDataPath;
    if (kind === 'export') return normalizeExportPath(exportPath);
    throw new Error('Unsupported storage location.');
  }

  async getStatus(userId: string, exportPath: string): Promise<StorageStatus> {
    // Checked before the scan starts, so a blank export path rejects without reading the disk.
    const exportFolder = normalizeExportPath(exportPath);
    const [{ superfluous }, { cacheBytes, cacheLimitBytes }] = await Promise.all([
      this.#inspect(this.#localRatioCacheRoot),
      this.#cloudLibrarySyncService.getCacheStatus(userId),
    ]);
    return {
      appDataPath: this.#userDataPath,
      exportPath: exportFolder,
      localRatioCacheBytes: sumSizes(superfluous),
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
    // The status is read after the cleaning, so its sizes no longer include what was removed.
    return { kind, removedFiles, freedBytes, status: await this.getStatus(userId, exportPath) };
  }

  async #clean(userId: string, kind: StorageCleanupKind): Promise<{ removedFiles: number; freedBytes: number }> {
    if (kind === 'cloud-over-limit') return this.#cloudLibrarySyncService.enforceCacheLimitNow(userId);
    if (kind !== 'local-ratio') throw new Error('Unsupported storage cleanup.');
    const cleaned = { removedFiles: 0, freedBytes: 0 };
    for (const folder of [this.#localRatioCacheRoot, join(this.#userDataPath, smallCopiesFolder)]) {
      const { superfluous, hasNeeded } = await this.#inspect(folder);
      // One needed file is enough to keep the folder: then the others go one by one and its
      // subfolders stay, even if emptied. Force lets a file pass that has vanished since the scan.
      if (hasNeeded) for (const { path } of superfluous) await rm(path, { force: true, maxRetries: 5 });
      else await removeFixedManagedDirectory(folder);
      // Both totals come from the scan, not from the deletions. With files of 100, 200 and 300
      // bytes and the last one needed, this adds 2 files and 300 bytes.
      cleaned.removedFiles += superfluous.length;
      cleaned.freedBytes += sumSizes(superfluous);
    }
    return cleaned;
  }

  async #inspect(folder: string): Promise<{ superfluous: StoredFile[]; hasNeeded: boolean }> {
    const files = await listFiles(folder);
    const needed = new Set(this.#listNeededSources().map(resolveComparablePath));
    // Both sides go through the same conversion, so that two spellings of one path can match. An
    // empty or absent folder gives no files and hasNeeded false.
    const superfluous = files.filter(({ path }) => !needed.has(resolveComparablePath(path)));
    return { superfluous, hasNeeded: superfluous.length < files.length };
  }
}

function normalizeExportPath(path: unknown): string {
  if (typeof path !== 'string' || !path.trim()) throw new Error('Export directory is required.');
  return resolve(path.trim());
}

const sumSizes = (files: readonly StoredFile[]): number => files.reduce((sum, { size }) => sum + size, 0);

/** Ordinary files on every level. What vanishes meanwhile counts as nothing. */
async function listFiles(root: string): Promise<StoredFile[]> {
  const files: StoredFile[] = [];
  const waiting = [root];
  // The loop also reaches entries pushed while it runs, which is how it descends without
  // recursion.
  for (const path of waiting) {
    // lstat does not follow links, so a link is neither counted nor entered, and files outside the
    // root stay out of the list.
    const entry = await lstat(path).catch(ignoreMissing);
    if (entry?.isFile()) {
      files.push({ path, size: entry.size });
    } else if (entry?.isDirectory()) {
      const names = (await readdir(path).catch(ignoreMissing)) ?? [];
      waiting.push(...names.map((name) => join(path, name)));
    }
  }
  return files;
}

/** Of a link in the folder's place only the link goes. */
async function removeFixedManagedDirectory(path: string): Promise<void> {
  const entry = await lstat(path).catch(ignoreMissing);
  if (entry?.isDirectory()) await rm(path, { recursive: true, force: true, maxRetries: 5 });
  else if (entry) await unlink(path);
}

function ignoreMissing(error: unknown): undefined {
  // Only a missing path becomes undefined, which callers skip; other errors, such as denied
  // access, still stop the scan or cleanup.
  if (!hasErrorCode(error, 'ENOENT')) throw error;
}
