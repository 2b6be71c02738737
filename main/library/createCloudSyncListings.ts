import type { GenerationJob } from '../../shared/records/generation.ts';
import type { CloudSyncKind, GalleryItem } from '../../shared/records/library.ts';
import { optionalText, withoutAbsentFields } from './columnValues.ts';
import { mapGalleryRow, toGalleryRow } from './createGalleryRecords.ts';
import { readJob } from './jobRows.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { upsertRow } from './rowWrites.ts';
import type { Row } from '../../shared/node/sqliteEngine.ts';

export interface CloudSyncJob {
  job: GenerationJob;
  /** Set while the whole job lies in the recycle bin. */
  deletedAt?: string;
}

const tables = { history_job: 'product_jobs', gallery_item: 'personal_gallery', canvas_project: 'canvas_projects' };

/** What takes part in the sync: everything made since it began, and what is linked already. Oldest first. */
export function createCloudSyncListings(store: LibraryStore) {
  const takesPart = (kind: CloudSyncKind): string =>
    `user_id = ?1 AND (created_at >= ?2 OR id IN (
       SELECT local_id FROM cloud_sync_entities WHERE user_id = ?1 AND kind = '${kind}'))`;

  /** All of them, or the one with the id. */
  function listRows(table: string, kind: CloudSyncKind, userId: string, startedAt: string, id?: string): Row[] {
    const isNamed = id === undefined ? '' : 'AND id = ?3';
    const parameters = [userId, startedAt, ...(id === undefined ? [] : [id])];
    return store.rows(`SELECT * FROM ${table} WHERE ${takesPart(kind)} ${isNamed} ORDER BY created_at`, parameters);
  }

  return {
    listCloudSyncJobs: (userId: string, startedAt: string, id?: string): CloudSyncJob[] =>
      listRows('product_jobs LEFT JOIN product_job_trash ON job_id = id', 'history_job', userId, startedAt, id).map(
        (row) => withoutAbsentFields({ job: readJob(row), deletedAt: optionalText(row.deleted_at) }),
      ),

    listCloudSyncGalleryItems: (userId: string, startedAt: string, id?: string): GalleryItem[] =>
      listRows('personal_gallery', 'gallery_item', userId, startedAt, id).map(mapGalleryRow),

    /** The ids of those that the listings have, without reading thousands of records. */
    listCloudSyncIds(kind: CloudSyncKind, userId: string, startedAt: string): string[] {
      const isAlive = `id NOT IN (SELECT project_id FROM canvas_project_tombstones WHERE user_id = ?1)`;
      const condition = kind === 'canvas_project' ? `${takesPart(kind)} AND ${isAlive}` : takesPart(kind);
      return store
        .rows(`SELECT id FROM ${tables[kind]} WHERE ${condition} ORDER BY created_at`, [userId, startedAt])
        .map(({ id }) => String(id));
    },

    /** Records from the cloud can have any id, also that of another account of this computer. */
    isIdOfOtherUser: (kind: CloudSyncKind, id: string, userId: string): boolean =>
      store.rows(`SELECT id FROM ${tables[kind]} WHERE id = ? AND user_id NOT IN ('', ?)`, [id, userId]).length > 0,

    /** An item from the cloud; its place in the gallery is the one that it has there. */
    async upsertCloudGalleryItem(item: GalleryItem): Promise<void> {
      upsertRow(store, 'personal_gallery', toGalleryRow(item), { key: ['id'], fixed: ['user_id', 'created_at'] });
      await store.persist();
    },
  };
}
