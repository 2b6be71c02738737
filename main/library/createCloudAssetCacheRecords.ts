/*
 * Keeps the records of cloud files that have a local copy, one per asset id, in the table
 * cloud_asset_cache. Entries are written by an upsert, moved back in the eviction-style order by a
 * touch, and listed per user by their last access. Only the records are handled here; the files at
 * `localPath` are left to the callers.
 */
import { optionalText, withoutAbsentFields } from './columnValues.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { upsertRow } from './rowWrites.ts';
import type { Row } from '../../shared/node/sqliteEngine.ts';

/** A file of the cloud library that is kept on this computer. */
export interface CloudAssetCacheEntry {
  assetId: string;
  userId: string;
  itemId?: string;
  localPath: string;
  sizeBytes: number;
  sha256: string;
  /**
   * Compared as text by the listing, so the values need one format that sorts by time, such as the
   * UTC strings of `toISOString`.
   */
  lastAccessedAt: string;
  createdAt: string;
}

export function createCloudAssetCacheRecords(store: LibraryStore) {
  return {
    getCloudAssetCacheEntry(assetId: string): CloudAssetCacheEntry | null {
      // The asset id alone selects the row; `userId` in the result tells whose entry it is.
      const [row] = store.rows('SELECT * FROM cloud_asset_cache WHERE asset_id = ?', [assetId]);
      return row ? mapCloudAssetCacheRow(row) : null;
    },

    /** Least recently used first. */
    listCloudAssetCacheEntries: (userId: string): CloudAssetCacheEntry[] =>
      store
        .rows('SELECT * FROM cloud_asset_cache WHERE user_id = ? ORDER BY last_accessed_at', [userId])
        .map(mapCloudAssetCacheRow),

    async upsertCloudAssetCacheEntry(entry: CloudAssetCacheEntry): Promise<void> {
      const row = {
        asset_id: entry.assetId,
        user_id: entry.userId,
        item_id: entry.itemId,
        local_path: entry.localPath,
        size_bytes: entry.sizeBytes,
        sha256: entry.sha256,
        last_accessed_at: entry.lastAccessedAt,
        created_at: entry.createdAt,
      };
      // The key is the asset id without the user id, matching the lookup, the touch and the
      // delete.
      upsertRow(store, 'cloud_asset_cache', row, { key: ['asset_id'], fixed: ['user_id', 'created_at'] });
      await store.persist();
    },

    async touchCloudAssetCacheEntry(assetId: string, accessedAt = new Date().toISOString()): Promise<void> {
      // Puts the entry last in its user's listing when the time is the newest. An unknown asset id
      // changes nothing and creates no entry.
      store.run('UPDATE cloud_asset_cache SET last_accessed_at = ? WHERE asset_id = ?', [accessedAt, assetId]);
      await store.persist();
    },

    async deleteCloudAssetCacheEntry(assetId: string): Promise<void> {
      store.run('DELETE FROM cloud_asset_cache WHERE asset_id = ?', [assetId]);
      await store.persist();
    },
  };
}

export function mapCloudAssetCacheRow(row: Row): CloudAssetCacheEntry {
  // `itemId` is the one optional field and so goes through `optionalText`; `String` would turn a
  // NULL into the text 'null'.
  return withoutAbsentFields({
    assetId: String(row.asset_id),
    userId: String(row.user_id),
    itemId: optionalText(row.item_id),
    localPath: String(row.local_path),
    sizeBytes: Number(row.size_bytes),
    sha256: String(row.sha256),
    lastAccessedAt: String(row.last_accessed_at),
    createdAt: String(row.created_at),
  });
}
