import { appendFile, readFile, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { hasErrorCode } from './hasErrorCode.ts';
import { syncDirectoryBestEffort } from './syncDirectoryBestEffort.ts';
import type { Change } from './sqliteEngine.ts';

/** After a power cut the next start makes all changes again: longer logs would delay it by seconds. */
const largestLog = 64 * 1024 ** 2;
const mostWrites = 500;

/**
 * The changes that a database's file doesn't hold yet: writing them takes a millisecond, writing the whole file up
 * to seconds. Each line is the changes of one write. The first names the state of the file that the log continues; with
 * any other state the log is a leftover.
 */
export class ChangeLog {
  readonly #path: string;
  readonly #smallestImage: number;
  /** The file's state; undefined while only a whole write of the file will do. */
  #base: string | undefined;
  #size = 0;
  #writeCount = 0;

  /** Smaller files are always written whole. */
  constructor(path: string, smallestImage = 0) {
    this.#path = path;
    this.#smallestImage = smallestImage;
  }

  /** The changes that the file with this content lacks. Without a log one can begin. */
  async read(image: Uint8Array): Promise<Change[]> {
    const text = await readFile(this.#path, 'utf8').catch((error: unknown) => {
      if (hasErrorCode(error, 'ENOENT')) return '';
      throw error;
    });
    if (!text) this.#base = this.#chooseBase(image);
    const [base, ...lines] = text.split('\n').slice(0, -1); // nobody has awaited a last line that is cut off
    return base === readState(image) ? lines.flatMap((line) => JSON.parse(line) as Change[]) : [];
  }

  /** False when the file must be written whole instead. */
  async append(changes: Change[] | undefined): Promise<boolean> {
    const base = this.#base;
    this.#base = undefined; // for good, should this write fail: what it leaves behind can't be continued
    if (!base || !changes || this.#size > largestLog || this.#writeCount >= mostWrites) return false;
    const isNew = this.#size === 0;
    const lines = `${isNew ? `${base}\n` : ''}${JSON.stringify(changes)}\n`;
    await appendFile(this.#path, lines, { mode: 0o600, flag: isNew ? 'w' : 'a', flush: true });
    if (isNew) await syncDirectoryBestEffort(dirname(this.#path));
    this.#size += lines.length;
    this.#writeCount += 1;
    this.#base = base;
    return true;
  }

  /** The file has been written whole, with this content. */
  async restart(image: Uint8Array): Promise<void> {
    await rm(this.#path, { force: true }).catch(() => undefined); // as long as a scanner holds it, it is a leftover
    this.#size = 0;
    this.#writeCount = 0;
    this.#base = this.#chooseBase(image);
  }

  /** Lets the next write be a whole one. Answers whether the file lacks anything. */
  end(): boolean {
    this.#base = undefined;
    return this.#size > 0;
  }

  #chooseBase(image: Uint8Array): string | undefined {
    return image.length < this.#smallestImage ? undefined : readState(image);
  }
}

/** SQLite counts every change in the head of its files. */
function readState(image: Uint8Array): string {
  return `${image.length} ${Buffer.from(image.buffer, image.byteOffset).readUInt32BE(24)}`;
}
