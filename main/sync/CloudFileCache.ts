import { lstat, stat, unlink } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { withoutImportTime } from '../../shared/withoutImportTime.ts';
import { fitFileName } from '../../shared/node/fitFileName.ts';
import { hasErrorCode } from '../../shared/node/hasErrorCode.ts';
import { isInsideFolder } from '../../shared/node/isInsideFolder.ts';
import { resolveComparablePath } from '../../shared/node/resolveComparablePath.ts';
import { writeFileAtomically } from '../../shared/node/writeFileAtomically.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { CloudLibraryAsset } from '../cloud/cloudLibraryRecords.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';
import { forbiddenCharacters } from '../export/exportFileNames.ts';
import type { CloudAssetCacheEntry } from '../library/createCloudAssetCacheRecords.ts';
import { collectPathFields } from '../library/pathReferences.ts';
import { extensionForAsset, type LocalFiles } from './LocalFiles.ts';

export interface CloudCacheStatus {
  cacheBytes: number;
  cacheLimitBytes: number;
}

export interface CloudCacheCleanupResult extends CloudCacheStatus {
  removedFiles: number;
  freedBytes: number;
}

const cacheFolder = 'cloud-cache';

/** Files of the cloud library on this computer, in a folder for each user. */
export class CloudFileCache {
  readonly #userDataPath: string;
  readonly #database: AppDatabase;
  readonly #backendClient: Pick<BackendClient, 'downloadCloudLibraryAsset'>;
  readonly #localFiles: LocalFiles;

  constructor(
    userDataPath: string,
    database: AppDatabase,
    backendClient: Pick<BackendClient, 'downloadCloudLibraryAsset'>,
    localFiles: LocalFiles,
  ) {
    this.#userDataPath = userDataPath;
    this.#database = database;
    this.#backendClient = backendClient;
    this.#localFiles = localFiles;
  }

  cacheRootForUser(userId: string): string {
    return join(this.#userDataPath, cacheFolder, safePathSegment(userId));
  }

  /** The file's path here; it is fetched when it is missing. */
  async ensureCachedAsset(userId: string, itemId: string, asset: CloudLibraryAsset): Promise<string> {
    const records = this.#database.unsaved;
    const entry = records.getCloudAssetCacheEntry(asset.id);
    if (entry?.userId === userId && entry.sha256 === asset.sha256) {
      const file = await stat(entry.localPath).catch(() => undefined);
      const isHere = file?.isFile() && file.size === entry.sizeBytes;
      if (isHere && !(await this.#localFiles.isLost(entry.localPath))) {
        await records.touchCloudAssetCacheEntry(asset.id);
        return entry.localPath;
      }
      await records.deleteCloudAssetCacheEntry(asset.id);
    }
    const { bytes, sha256, mimeType, originalName } = await this.#backendClient.downloadCloudLibraryAsset(asset.id);
    if (sha256 !== asset.sha256) throw new Error('云端文件完整性校验失败。'); // It may take the place of a work here.
    const name = chooseFileName(asset, originalName, extensionForAsset(originalName, mimeType));
    const localPath = join(this.cacheRootForUser(userId), name);
    await writeFileAtomically(localPath, bytes, { mode: 0o600 });
    const now = new Date().toISOString();
    const times = { lastAccessedAt: now, createdAt: now };
    const place = { assetId: asset.id, userId, itemId, localPath };
    await records.upsertCloudAssetCacheEntry({ ...place, sizeBytes: bytes.length, sha256, ...times });
    return localPath;
  }

  async getManagedCacheBytes(userId: string): Promise<number> {
    const entries = this.#database.listCloudAssetCacheEntries(userId);
    const sizes = await Promise.all(entries.map((entry) => this.#measure(entry)));
    return sizes.reduce<number>((total, size) => total + (size ?? 0), 0);
  }

  /** Lets the files go that were not used for the longest time. What a record still names stays, whatever the limit. */
  async enforceCacheLimit(userId: string, cacheLimitBytes: number): Promise<CloudCacheCleanupResult> {
    const files: { entry: CloudAssetCacheEntry; size: number }[] = [];
    for (const entry of this.#database.listCloudAssetCacheEntries(userId)) {
      const size = await this.#measure(entry);
      if (size !== undefined) files.push({ entry, size });
      else await this.#forget(entry);
    }
    let cacheBytes = files.reduce((total, { size }) => total + size, 0);
    let removedFiles = 0;
    let freedBytes = 0;
    const used = cacheBytes > cacheLimitBytes ? this.#listUsedPaths(userId) : new Set();
    for (const { entry, size } of files) {
      if (cacheBytes <= cacheLimitBytes) break;
      if (used.has(resolveComparablePath(entry.localPath)) || !(await remove(entry.localPath))) continue;
      await this.#database.unsaved.deleteCloudAssetCacheEntry(entry.assetId);
      cacheBytes -= size;
      freedBytes += size;
      removedFiles += 1;
    }
    await this.#database.persist();
    return { cacheBytes, cacheLimitBytes, removedFiles, freedBytes };
  }

  /** Undefined for an entry whose file is not there as an ordinary file of the user's folder. */
  async #measure({ userId, localPath }: CloudAssetCacheEntry): Promise<number | undefined> {
    if (!isInsideFolder(this.cacheRootForUser(userId), localPath)) return undefined;
    const file = await lstat(localPath).catch((error: unknown) => {
      if (hasErrorCode(error, 'ENOENT')) return undefined;
      throw error;
    });
    return file?.isFile() ? file.size : undefined;
  }

  /** Of a link the link itself goes, never its target; files elsewhere are not the cache's to delete. */
  async #forget({ userId, assetId, localPath }: CloudAssetCacheEntry): Promise<void> {
    const isOwn = isInsideFolder(this.cacheRootForUser(userId), localPath);
    const isLink = isOwn && (await lstat(localPath).catch(() => undefined))?.isSymbolicLink();
    if (isLink && !(await remove(localPath))) return;
    await this.#database.unsaved.deleteCloudAssetCacheEntry(assetId);
  }

  #listUsedPaths(userId: string): Set<string> {
    const paths = new Set(this.#database.listUserCanvasAssetPaths(userId, cacheFolder));
    for (const job of this.#database.listAllStoredJobs(userId)) collectPathFields(job, paths);
    for (const { id } of this.#database.listCanvasProjects(userId)) {
      for (const item of this.#database.listCanvasQueue(userId, id)) collectPathFields(item, paths);
    }
    return new Set([...paths].map((path) => resolveComparablePath(path)));
  }
}

/**
 * A file that is known by its name keeps it, in a folder of its own: exports are called after imported photos, a workflow's
 * copies after their content, and a card knows by the names of its results for which product each was made.
 */
function chooseFileName({ id, sha256 }: CloudLibraryAsset, originalName: string, extension: string): string {
  const { name } = parse(originalName);
  const isKnown = withoutImportTime(name) !== name || name === sha256 || /^(image|video)-[\da-f]{16,24}$/.test(name);
  if (!isKnown) return safePathSegment(id) + extension;
  const ownName = fitFileName(name.replace(forbiddenCharacters, '-'), (part) => part + extension);
  return join(safePathSegment(id), ownName);
}

function safePathSegment(text: string): string {
  return text.replace(/[^\w-]/g, '_').slice(0, 120) || 'unknown';
}

/** True when nothing is there any more. */
async function remove(path: string): Promise<boolean> {
  return unlink(path).then(
    () => true,
    (error: unknown) => hasErrorCode(error, 'ENOENT'),
  );
}
