import type { CloudLibraryItem } from '../cloud/cloudLibraryRecords.ts';
import type { SyncedLibrary } from './SyncedLibrary.ts';

/** A position behind which there are so many changes that others hardly ever replace all of them. */
export interface Landmark {
  position?: string;
  /** The newest change then. */
  updatedAt: string;
}

const pageSize = 100;

/** The changes in the cloud, the newest last. Each item has only its newest one. */
export class CloudFeed {
  readonly #library: SyncedLibrary;
  /** Of the last reading that brought anything: its last page but one. */
  landmark: Landmark | undefined;

  constructor(library: SyncedLibrary) {
    this.#library = library;
  }

  /** In pages, from the position on. Answers the position behind them. */
  async read(
    from: string | undefined,
    take: (items: CloudLibraryItem[], position: string | undefined) => unknown,
    limit = pageSize,
  ): Promise<string | undefined> {
    let cursor = from;
    let pageBefore = from;
    const changes = new Set<string>();
    for (;;) {
      const page = await this.#library.cloud.listCloudLibraryChanges(cursor, limit);
      this.#library.assertSession();
      const newest = page.items.at(-1);
      if (newest) this.landmark = { position: pageBefore, updatedAt: newest.updatedAt };
      await take(page.items, cursor);
      const countBefore = changes.size;
      for (const { id, revision } of page.items) changes.add(`${id} ${revision}`);
      pageBefore = cursor;
      cursor = page.nextCursor ?? cursor;
      // A feed that leads in circles, or only promises more, would be read for ever.
      if (!page.hasMore || changes.size === countBefore) return cursor;
    }
  }

  /** The changes from a position that is known already. */
  async readPage(position: string | undefined): Promise<CloudLibraryItem[]> {
    return (await this.#library.cloud.listCloudLibraryChanges(position, pageSize)).items;
  }
}
