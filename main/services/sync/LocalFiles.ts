import { stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { hasErrorCode } from '../../utils/hasErrorCode.ts';
import { hashFile } from '../../utils/hashFileIfPresent.ts';

/** A file that travels with a record. */
export interface CloudSyncFile {
  role: string;
  filePath: string;
  sha256: string;
  mimeType: string;
}

const maximumFileBytes = 50 * 1024 * 1024;
const maximumVideoBytes = 512 * 1024 * 1024;

/** The digests of local files. A file that has not changed since is not read again. */
export class LocalFiles {
  readonly #digests = new Map<string, { stamp: string; sha256: string }>();

  /** Undefined for what cannot travel: a missing, empty or too large file, or none at all. */
  async prepareLocalFile(filePath: string): Promise<CloudSyncFile | undefined> {
    const file = await stat(filePath).catch((error: unknown) => {
      if (hasErrorCode(error, 'ENOENT') || hasErrorCode(error, 'ENOTDIR')) return undefined;
      throw error;
    });
    const mimeType = mimeTypeForPath(filePath);
    const limit = mimeType.startsWith('video/') ? maximumVideoBytes : maximumFileBytes;
    if (!file?.isFile() || file.size === 0 || file.size > limit) return undefined;
    const stamp = `${file.size} ${file.mtimeMs}`;
    let known = this.#digests.get(filePath);
    if (known?.stamp !== stamp) {
      known = { stamp, sha256: await hashFile(filePath) };
      this.#digests.set(filePath, known);
    }
    return { role: `content-${known.sha256}`, filePath, sha256: known.sha256, mimeType };
  }
}

const mimeTypes: Record<string, string> = {
  '.png': 'image/png',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.gif': 'image/gif',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mov': 'video/quicktime',
};

export function mimeTypeForPath(path: string): string {
  return mimeTypes[extname(path).toLowerCase()] ?? 'image/jpeg';
}

/** For file names in the cache. */
export function extensionForAsset(originalName: string, mimeType: string): string {
  const extension = extname(originalName).toLowerCase();
  if (/^\.[a-z\d]{1,8}$/.test(extension)) return extension;
  return Object.keys(mimeTypes).find((key) => mimeTypes[key] === mimeType) ?? '.jpg';
}
