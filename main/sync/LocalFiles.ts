import { appendFile, open, readFile, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { fileExists } from '../../shared/node/fileExists.ts';
import { hasErrorCode } from '../../shared/node/hasErrorCode.ts';
import { decodeImage } from '../../shared/node/imageCodec.ts';
import { sha256File } from '../../shared/node/hashFileIfPresent.ts';

/** A file that travels with a record. */
export interface CloudSyncFile {
  role: string;
  filePath: string;
  sha256: string;
  mimeType: string;
  /** It has been here whole, and may still be in the cloud. */
  isLost?: true;
}

/** What a file's content was when it had this size and time. */
type Digest = [filePath: string, stamp: string, sha256: string];

const maximumFileBytes = 50 * 1024 * 1024;
const maximumVideoBytes = 512 * 1024 * 1024;

/**
 * The digests of local files. A file that has not changed since is not read again, not even after a new start: reading
 * thousands of works takes minutes.
 */
export class LocalFiles {
  readonly #journalPath: string;
  readonly #digests = new Map<string, Digest>();
  #newDigests: Digest[] = [];
  #loading: Promise<void> | undefined;

  constructor(journalPath: string) {
    this.#journalPath = journalPath;
  }

  /**
   * Undefined for what cannot travel: a missing, empty or too large file, or none at all. A file that has been here counts
   * as if it still were: what one computer loses must not be lost in the cloud and on the others. A power cut can leave
   * files empty or cut off.
   */
  async prepareLocalFile(filePath: string): Promise<CloudSyncFile | undefined> {
    await (this.#loading ??= this.#load());
    const file = await stat(filePath).catch((error: unknown) => {
      if (hasErrorCode(error, 'ENOENT') || hasErrorCode(error, 'ENOTDIR')) return undefined;
      throw error;
    });
    const mimeType = mimeTypeForPath(filePath);
    const limit = mimeType.startsWith('video/') ? maximumVideoBytes : maximumFileBytes;
    const stamp = file && `${file.size} ${file.mtimeMs}`;
    let digest = this.#digests.get(filePath);
    if (digest && digest[1] !== stamp && !(file && (await isWhole(filePath, mimeType)))) {
      return digest[2]
        ? { role: `content-${digest[2]}`, filePath, sha256: digest[2], mimeType, isLost: true }
        : undefined;
    }
    if (!file?.isFile() || file.size === 0 || file.size > limit) return undefined;
    if (digest?.[1] !== stamp) {
      digest = [filePath, stamp!, await sha256File(filePath)];
      this.#digests.set(filePath, digest);
      this.#newDigests.push(digest);
    }
    const [, , sha256] = digest!;
    return { role: `content-${sha256}`, filePath, sha256, mimeType };
  }

  async isLost(filePath: string): Promise<boolean> {
    return (await this.prepareLocalFile(filePath))?.isLost ?? false;
  }

  async hasContent(filePath: string, sha256: string): Promise<boolean> {
    const file = await this.prepareLocalFile(filePath);
    return file?.sha256 === sha256 && !file.isLost;
  }

  /** For a file that is neither here nor in the cloud: what is left of it is not sent. */
  forget(filePath: string): void {
    this.#digests.set(filePath, [filePath, '', '']);
  }

  /** A file with this content, as long as it is still here. */
  async findFile(sha256: string): Promise<string | undefined> {
    await (this.#loading ??= this.#load());
    for (const [filePath, , digest] of this.#digests.values()) {
      if (digest === sha256 && (await fileExists(filePath))) return filePath;
    }
    return undefined;
  }

  /** Notes the new digests. They only save time: nothing fails without them. */
  async save(): Promise<void> {
    const lines = this.#newDigests.map((digest) => `${JSON.stringify(digest)}\n`);
    this.#newDigests = [];
    if (lines.length === 0) return;
    await appendFile(this.#journalPath, `\n${lines.join('')}`, { mode: 0o600, flush: true }).catch(() => undefined);
  }

  async #load(): Promise<void> {
    const journal = await readFile(this.#journalPath, 'utf8').catch(() => '');
    for (const digest of journal.split('\n').flatMap(parseDigest)) this.#digests.set(digest[0], digest);
  }
}

/** Whether the file still holds what its name says. */
async function isWhole(filePath: string, mimeType: string): Promise<boolean> {
  if (mimeType.startsWith('video/')) return hasBeginning(filePath);
  return decodeImage(filePath)
    .stats()
    .then(
      () => true,
      () => false,
    );
}

async function hasBeginning(filePath: string): Promise<boolean> {
  const file = await open(filePath);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(16), 0, 16, 0);
    return buffer.subarray(0, bytesRead).some((byte) => byte !== 0);
  } finally {
    await file.close();
  }
}

/** Nothing for a line that was cut off. */
function parseDigest(line: string): Digest[] {
  try {
    return [JSON.parse(line) as Digest];
  } catch {
    return [];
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
