import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from '../../shared/node/writeFileAtomically.ts';

/** Whole files under ids that the server has made. */
export class FileStore {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
  }

  path(id: string): string {
    return join(this.#folder, id);
  }

  has(id: string): boolean {
    return existsSync(this.path(id));
  }

  read(id: string): Promise<Buffer> {
    return readFile(this.path(id));
  }

  readNow(id: string): Buffer {
    return readFileSync(this.path(id));
  }

  write(id: string, bytes: Uint8Array | AsyncIterable<Uint8Array>): Promise<void> {
    return writeFileAtomically(this.path(id), bytes, { mode: 0o600 });
  }

  /** What can't be removed now, as a file that a scanner holds, goes at a later start. */
  async remove(ids: string[]): Promise<void> {
    await Promise.allSettled(ids.map((id) => rm(this.path(id), { force: true })));
  }

  /** Removes what an interrupted run has left behind. Only before anything is written. */
  async removeAllBut(ids: string[]): Promise<void> {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    const known = new Set(ids);
    const names = await readdir(this.#folder);
    await this.remove(names.filter((name) => !known.has(name)));
  }
}

export const sha256 = (bytes: Uint8Array | string): string => createHash('sha256').update(bytes).digest('hex');
