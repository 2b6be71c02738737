import type { GenerationJob } from '../../../shared/records/generation.ts';
import type { CloudSyncKind, GalleryItem } from '../../../shared/records/library.ts';
import { optionalText, withoutAbsentFields } from './columnValues.ts';
import { mapGalleryRow, toGalleryRow } from './createGalleryRecords.ts';
import { readJob } from './jobRows.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { upsertRow } from './rowWrites.ts';
import type { Row } from './sqliteEngine.ts';

export interface CloudSyncJob {
  job: GenerationJob;
  /** Set while the whole job lies in the recycle bin. */
  deletedAt?: string;
}

/** What takes part in the sync: everything made since it began, and what is linked already. Oldest first. */
export function createCloudSyncListings(store: LibraryStore) {
  const listRows = (table: string, kind: CloudSyncKind, userId: string, startedAt: string): Row[] =>
    store.rows(
      `SELECT * FROM ${table}
       WHERE user_id = ?1 AND (created_at >= ?2 OR id IN (
         SELECT local_id FROM cloud_sync_entities WHERE user_id = ?1 AND kind = ?3))
       ORDER BY created_at`,
      [userId, startedAt, kind],
    );

  return {
    listCloudSyncJobs: (userId: string, startedAt: string): CloudSyncJob[] =>
      listRows('product_jobs LEFT JOIN product_job_trash ON job_id = id', 'history_job', userId, startedAt).map((row) =>
        withoutAbsentFields({ job: readJob(row), deletedAt: optionalText(row.deleted_at) }),
      ),

    listCloudSyncGalleryItems: (userId: string, startedAt: string): GalleryItem[] =>
      listRows('personal_gallery', 'gallery_item', userId, startedAt).map(mapGalleryRow),

    /** An item from the cloud; its place in the gallery is the one that it has there. */
    async upsertCloudGalleryItem(item: GalleryItem): Promise<void> {
      upsertRow(store, 'personal_gallery', toGalleryRow(item), { key: ['id'], fixed: ['user_id', 'created_at'] });
      await store.persist();
    },
  };
}
