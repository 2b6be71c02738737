import type { AppDatabase } from '../library/AppDatabase.ts';

/**
 * The places in the gallery as the cloud numbers them. There they only tell the order. Here they are counted anew whenever
 * a picture leaves: sent like that, every removal would change all pictures behind it, on every computer.
 */
export class GalleryPlaces {
  readonly #database: AppDatabase;
  #numbers = new Map<string, number>();
  readonly #receivedIds = new Set<string>();

  constructor(database: AppDatabase) {
    this.#database = database;
  }

  /** Undefined for a picture that was pinned since the last count, and for all other records. */
  numberOf(id: string): number | undefined {
    return this.#numbers.get(id);
  }

  /** Hands the numbers that the pictures have in the cloud out anew, in the gallery's order. */
  count(userId: string): void {
    const ids = this.#database.listGalleryItems(userId).map(({ id }) => id);
    const positions = new Map(ids.map((id, position) => [id, position]));
    const numbers = this.#database
      .rows(
        `SELECT local_id, iif(agreed_hash = content_hash, agreed_parts_json ->> 'view', NULL) AS number
         FROM cloud_sync_entities WHERE user_id = ? AND kind = 'gallery_item'`,
        [userId],
      )
      .flatMap((row) => {
        const position = positions.get(String(row.local_id));
        if (position === undefined) return [];
        const number = Number(row.number ?? undefined);
        return Number.isInteger(number) ? number : position; // Nobody may know it any more.
      })
      .toSorted((a, b) => a - b);
    let next = 0;
    this.#numbers = new Map();
    for (const [position, id] of ids.entries()) {
      const number = Math.max(next, numbers[position] ?? 0);
      this.#numbers.set(id, number);
      next = number + 1;
    }
  }

  receive(id: string, number: number): void {
    this.#numbers.set(id, number);
    this.#receivedIds.add(id);
  }

  /** Puts the received pictures where their numbers belong. All others stay as the user has them. */
  async arrangeReceived(userId: string): Promise<void> {
    if (this.#receivedIds.size === 0) return;
    const numberOf = (id: string): number => this.#numbers.get(id) ?? Infinity;
    const ids = this.#database.listGalleryItems(userId).map(({ id }) => id);
    const others = ids.filter((id) => !this.#receivedIds.has(id));
    const received = ids.filter((id) => this.#receivedIds.has(id)).toSorted((a, b) => numberOf(a) - numberOf(b));
    const order = received.flatMap((id) => {
      const next = others.findIndex((other) => numberOf(other) > numberOf(id));
      return [...others.splice(0, next < 0 ? others.length : next), id];
    });
    this.#receivedIds.clear();
    await this.#database.unsaved.reorderGalleryItems(userId, [...order, ...others]);
  }
}
