import type { CloudSyncKind } from '../../shared/records/library.ts';
import type { LibraryStore } from './LibraryStore.ts';

/** The table is older than the records of other kinds in it. */
const nameRecord = (kind: CloudSyncKind, id: string): string => (kind === 'canvas_project' ? id : `${kind}:${id}`);

/** The number in the file's head that says that all deletions are on record. */
const recordsDeletions = 1;

/**
 * What users have deleted. What is absent without standing here has got lost, and comes back from the cloud. The callers
 * write the file, together with the deletion itself.
 */
export function createDeletions(store: LibraryStore) {
  return {
    isDeleted: (userId: string, kind: CloudSyncKind, id: string): boolean =>
      store.rows('SELECT 1 FROM canvas_project_tombstones WHERE user_id = ? AND project_id = ?', [
        userId,
        nameRecord(kind, id),
      ]).length > 0,

    noteDeletion(userId: string, kind: CloudSyncKind, id: string): void {
      store.run(
        `INSERT INTO canvas_project_tombstones (user_id, project_id, deleted_at) VALUES (?, ?, ?)
         ON CONFLICT (user_id, project_id) DO UPDATE SET deleted_at = excluded.deleted_at`,
        [userId, nameRecord(kind, id), new Date().toISOString()],
      );
    },

    /** For a record that comes back: somebody went on with it who did not know of the deletion. */
    forgetDeletion(userId: string, kind: CloudSyncKind, id: string): void {
      store.run('DELETE FROM canvas_project_tombstones WHERE user_id = ? AND project_id = ?', [
        userId,
        nameRecord(kind, id),
      ]);
    },
  };
}

/** Earlier versions left only the link of a deleted work or pin, until the cloud had heard of it. */
export function noteEarlierDeletions(store: LibraryStore & { exec(sql: string): void }): void {
  const [head] = store.rows('PRAGMA application_id');
  if (head?.application_id === recordsDeletions) return;
  store.run(
    `INSERT OR IGNORE INTO canvas_project_tombstones (user_id, project_id, deleted_at)
     SELECT user_id, kind || ':' || local_id, ? FROM cloud_sync_entities
     WHERE sync_status <> 'deleted' AND (
       kind = 'history_job' AND local_id NOT IN (SELECT id FROM product_jobs)
       OR kind = 'gallery_item' AND local_id NOT IN (SELECT id FROM personal_gallery))`,
    [new Date().toISOString()],
  );
  store.exec(`PRAGMA application_id = ${recordsDeletions}`);
}
