import type { Stats } from 'node:fs';
import { readdir, readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { createSerialQueue } from '../../shared/node/createSerialQueue.ts';
import { createSmallCopy } from '../../shared/node/imageCodec.ts';
import { writeFileAtomically } from '../../shared/node/writeFileAtomically.ts';

/** Below the user-data folder. */
export const smallCopiesFolder = join('derived-images', 'small-copies');

/** What lists show in place of the large pictures: each is made when it is first asked for, and kept. */
export class SmallCopies {
  readonly #root: string;
  readonly #folder: string;
  /** So many are made at a time; the rest of the machine stays the user's. */
  readonly #makers = [createSerialQueue(), createSerialQueue()];
  readonly #underWay = new Map<string, Promise<Uint8Array | null>>();
  #madeCount = 0;

  constructor(userDataPath: string) {
    this.#root = userDataPath;
    this.#folder = join(userDataPath, smallCopiesFolder);
  }

  /**
   * A WebP picture of the file with this name below the user-data folder, or null when the file itself has to do: it is
   * small, moves, or can't be read.
   */
  get(name: string, file: Stats, width: number): Promise<Uint8Array | null> {
    // What replaces the picture under the same name gets copies of its own. They lie in a folder of that name, since it
    // may leave no room for more.
    const copy = join(this.#folder, name, `${nameState(file)}-${width}.webp`);
    const known = this.#underWay.get(copy);
    if (known) return known;
    const bytes = readFile(copy)
      .catch(() =>
        this.#makers[this.#madeCount++ % this.#makers.length]!(() => make(join(this.#root, name), width, copy)),
      )
      .catch(() => null)
      .finally(() => this.#underWay.delete(copy));
    this.#underWay.set(copy, bytes);
    return bytes;
  }

  /** Removes the copies of pictures that have gone or changed. */
  async tidy(): Promise<void> {
    for (const copy of await readdir(this.#folder, { recursive: true }).catch(() => [])) {
      const [, name, state] = /^(.+)[/\\](\d+-\d+)-\d+\.webp$/s.exec(copy) ?? [];
      if (!name) continue;
      const file = await stat(join(this.#root, name)).catch(() => null);
      if (!file) await rm(join(this.#folder, name), { recursive: true, force: true });
      else if (nameState(file) !== state) await rm(join(this.#folder, copy), { force: true });
    }
  }
}

const nameState = ({ mtimeMs, size }: Stats): string => `${Math.trunc(mtimeMs)}-${size}`;

async function make(path: string, width: number, copy: string): Promise<Uint8Array | null> {
  const bytes = await createSmallCopy(await readFile(path), width);
  if (bytes) await writeFileAtomically(copy, bytes).catch(console.warn); // it can be shown all the same
  return bytes;
}
