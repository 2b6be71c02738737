import { type Stats, statSync } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { hasErrorCode } from '../../shared/node/hasErrorCode.ts';
import { detectImageMimeType } from '../../shared/imageFileValidation.ts';
import { readWholeImageSize } from '../../shared/node/imageCodec.ts';
import { readBeginning } from '../../shared/node/readBeginning.ts';
import { sha256File } from '../../shared/node/hashFileIfPresent.ts';
import { readContentHash } from '../files/canvasAssetNames.ts';
import { hasOwnFile, isDisguised, isOwnFile, isPictureOrFilm, mayLookAt } from '../files/ownFiles.ts';
import { JournaledMap } from './JournaledMap.ts';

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
  readonly #userDataPath: string;
  readonly #digests: JournaledMap<Digest>;
  /** Until the next start: by then another computer may have brought them to the cloud. */
  readonly #forgotten = new Set<string>();
  /** Missing or cut off, and nobody here knows any more what they were: the cloud may. */
  readonly #unknown = new Set<string>();

  constructor(userDataPath: string) {
    this.#userDataPath = userDataPath;
    this.#digests = new JournaledMap(join(userDataPath, 'file-digests.jsonl'));
  }

  /**
   * Undefined for what cannot travel: a missing, empty or too large file, or none of the app's own. A file that has been
   * here counts as if it still were: what one computer loses must not be lost in the cloud and on the others. A power
   * cut can leave files empty or cut off.
   */
  async prepareLocalFile(filePath: string): Promise<CloudSyncFile | undefined> {
    await this.#digests.load();
    const isOwn = await this.isOwn(filePath);
    const file = isOwn ? await stat(filePath).catch(ignoreMissing) : undefined;
    const mimeType = mimeTypeForPath(filePath);
    const limit = mimeType.startsWith('video/') ? maximumVideoBytes : maximumFileBytes;
    const stamp = file && createStamp(file);
    let digest = this.#forgotten.has(filePath)
      ? ([filePath, '', ''] satisfies Digest)
      : (this.#digests.get(filePath) ?? readOwnDigest(filePath, file?.size ? stamp : undefined));
    if (digest && digest[1] !== stamp && !(file && (await isWhole(filePath, mimeType)))) {
      return digest[2]
        ? { role: `content-${digest[2]}`, filePath, sha256: digest[2], mimeType, isLost: true }
        : undefined;
    }
    const isComplete = file && file.size > 0 && (digest ?? !(await isCutOff(filePath, file.size)));
    if (isOwn && !isComplete) this.#unknown.add(filePath);
    if (!isComplete || !file.isFile() || file.size > limit) return undefined;
    if (digest?.[1] !== stamp) {
      if (await isDisguised(filePath)) return undefined;
      digest = [filePath, stamp!, await sha256File(filePath)];
      this.#digests.set(digest);
      this.#forgotten.delete(filePath);
    }
    const [, , sha256] = digest!;
    return { role: `content-${sha256}`, filePath, sha256, mimeType };
  }

  load(): Promise<void> {
    return this.#digests.load();
  }

  /** What the file is, as far as that is known without a look into it. A missing one may never have been here. */
  recognize(filePath: string): { sha256: string; isMissing: boolean } | undefined {
    if (this.#forgotten.has(filePath)) return undefined;
    const file = mayLookAt(this.#userDataPath, filePath) ? statSync(filePath, { throwIfNoEntry: false }) : undefined;
    const stamp = file && createStamp(file);
    const digest = this.#digests.get(filePath) ?? readOwnDigest(filePath, file?.size ? stamp : undefined);
    const [, knownStamp, sha256 = ''] = digest ?? [];
    if (!file) return { sha256, isMissing: true };
    return sha256 && stamp === knownStamp ? { sha256, isMissing: false } : undefined;
  }

  isOwn(filePath: string): Promise<boolean> {
    return isOwnFile(this.#userDataPath, filePath);
  }

  async isLost(filePath: string): Promise<boolean> {
    return (await this.prepareLocalFile(filePath))?.isLost ?? false;
  }

  async hasContent(filePath: string, sha256: string): Promise<boolean> {
    const file = await this.prepareLocalFile(filePath);
    return file?.sha256 === sha256 && !file.isLost;
  }

  isUnknown(filePath: string): boolean {
    return this.#unknown.has(filePath);
  }

  /** What an unknown file was: its digest, or nothing for one that the cloud doesn't know either, and that is as it is. */
  async identify(filePath: string, sha256 = ''): Promise<void> {
    const file = await stat(filePath).catch(ignoreMissing);
    const content = file?.size ? await sha256File(filePath) : '';
    const isSame = content !== '' && (sha256 === '' || sha256 === content);
    this.#digests.set(isSame ? [filePath, createStamp(file!), content] : [filePath, '', sha256]);
    this.#unknown.delete(filePath);
  }

  /** For a file that is neither here nor in the cloud: what is left of it is not sent. */
  forget(filePath: string): void {
    this.#forgotten.add(filePath);
  }

  /** A file with this content, as long as it is still here. */
  async findFile(sha256: string): Promise<string | undefined> {
    await this.#digests.load();
    for (const [filePath, , digest] of this.#digests.entries()) {
      if (digest === sha256 && (await hasOwnFile(this.#userDataPath, filePath))) return filePath;
    }
    return undefined;
  }

  /** Notes the new digests. They only save time: nothing fails without them. */
  async save(): Promise<void> {
    await this.#digests.save().catch(() => undefined);
  }
}

const createStamp = ({ size, mtimeMs }: Stats): string => `${size} ${mtimeMs}`;

function ignoreMissing(error: unknown): undefined {
  if (!hasErrorCode(error, 'ENOENT') && !hasErrorCode(error, 'ENOTDIR')) throw error;
}

/** Pictures of retouch projects are named by it. Every stroke makes some: they would soon fill the journal. */
function readOwnDigest(filePath: string, stamp = ''): Digest | undefined {
  const sha256 = readContentHash(filePath);
  return sha256 ? [filePath, stamp, sha256] : undefined;
}

/** Of PNG and JPEG files. Others are looked through. */
const pictureEnds = /IEND.{4}$|\xff\xd9$/s;

/** For a picture of which nobody knows what it was. */
async function isCutOff(filePath: string, size: number): Promise<boolean> {
  if (!detectImageMimeType(await readBeginning(filePath))) return false;
  const file = await open(filePath);
  try {
    const { buffer } = await file.read(Buffer.alloc(8), 0, 8, Math.max(0, size - 8));
    return !pictureEnds.test(buffer.toString('latin1')) && !(await isWhole(filePath, 'image/*'));
  } finally {
    await file.close();
  }
}

/** Whether the file still holds what its name says. */
async function isWhole(filePath: string, mimeType: string): Promise<boolean> {
  if (mimeType.startsWith('video/')) return (await readBeginning(filePath)).some((byte) => byte !== 0);
  return readWholeImageSize(filePath).then(
    () => true,
    () => false,
  );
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

/** For file names in the cache, where nothing is ever a program. */
export function extensionForAsset(originalName: string, mimeType: string): string {
  if (isPictureOrFilm(originalName)) return extname(originalName).toLowerCase();
  return Object.keys(mimeTypes).find((key) => mimeTypes[key] === mimeType) ?? '.jpg';
}
