import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { mapWithLimit } from '../../shared/mapWithLimit.ts';
import { createSerialQueue } from '../../shared/node/createSerialQueue.ts';
import { delay } from '../../shared/node/delay.ts';
import { readImageSize } from '../../shared/node/imageCodec.ts';
import { writeFileAtomically } from '../../shared/node/writeFileAtomically.ts';
import type { ImageDimensions } from '../../shared/records/images.ts';
import type { GalleryItem } from '../../shared/records/library.ts';
import { isOwnFile } from '../files/ownFiles.ts';
import { readFilmSize } from './readFilmSize.ts';

const readAtOnce = 3;
/** Who has thousands of works sees them before the last size is known. */
const patience = 3000;

/** How large the gallery's works are: read from the head of each file once, and kept. */
export class WorkSizes {
  readonly #userDataPath: string;
  readonly #path: string;
  readonly #listKept: () => readonly string[];
  readonly #takeTurns = createSerialQueue();
  /** By path; null for files that can't be read now. */
  #sizes: Map<string, ImageDimensions | null> | undefined;

  /** `listKept` names the works in the galleries of all users: the sizes of others are forgotten. */
  constructor(userDataPath: string, listKept: () => readonly string[]) {
    this.#userDataPath = userDataPath;
    this.#path = join(userDataPath, 'work-sizes.json');
    this.#listKept = listKept;
  }

  async addTo(items: readonly GalleryItem[]): Promise<GalleryItem[]> {
    await Promise.race([this.#takeTurns(() => this.#learn(items)), delay(patience)]);
    return items.map((item) => {
      const dimensions = this.#sizes?.get(item.imagePath);
      return dimensions ? { ...item, dimensions } : item;
    });
  }

  async #learn(items: readonly GalleryItem[]): Promise<void> {
    const sizes = (this.#sizes ??= await this.#load());
    const unknown = items.filter(({ imagePath }) => !sizes.has(imagePath));
    if (unknown.length === 0) return;
    await mapWithLimit(unknown, readAtOnce, async ({ imagePath, mediaType }) => {
      const read = mediaType === 'video' ? readFilmSize : readImageSize;
      const isOwn = await isOwnFile(this.#userDataPath, imagePath);
      sizes.set(imagePath, isOwn ? await read(imagePath).catch(() => null) : null);
    });
    const kept = new Set(this.#listKept());
    const known = [...sizes].filter(([path, size]) => size && kept.has(path));
    await writeFileAtomically(this.#path, JSON.stringify(Object.fromEntries(known))).catch(console.warn);
  }

  async #load(): Promise<Map<string, ImageDimensions | null>> {
    try {
      return new Map(Object.entries(JSON.parse(await readFile(this.#path, 'utf8')) as Record<string, ImageDimensions>));
    } catch {
      return new Map(); // none yet, or spoilt: the works still tell
    }
  }
}
