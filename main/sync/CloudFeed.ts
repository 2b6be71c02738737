import type { CloudLibraryItem } from '../cloud/cloudLibraryRecords.ts';
import type { SyncedLibrary } from './SyncedLibrary.ts';

const pageSize = 100;

/** The changes in the cloud, the newest last. Each item has only its newest one. */
export class CloudFeed {
  readonly #library: SyncedLibrary;

  constructor(library: SyncedLibrary) {
    this.#library = library;
  }

  /** In pages, from the position on. Answers the position behind them. */
  async read(
    from: string | undefined,
    take: (items: CloudLibraryItem[], position: string | undefined) => unknown,
  ): Promise<string | undefined> {
    let cursor = from;
    const changes = new Set<string>();
    for (;;) {
      const page = await this.#library.cloud.listCloudLibraryChanges(cursor, pageSize);
      this.#library.assertSession();
      await take(page.items, cursor);
      const countBefore = changes.size;
      for (const { id, revision } of page.items) changes.add(`${id} ${revision}`);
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
