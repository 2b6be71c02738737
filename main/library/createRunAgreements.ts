import type { AgreedPoints } from '../../shared/records/workflow.ts';
import type { LibraryStore } from './LibraryStore.ts';

/**
 * What was agreed to for queued pictures, on this computer: it stands with them and never travels. A picture of which
 * nothing was agreed to is not made here.
 */
export function createRunAgreements(store: LibraryStore) {
  return {
    /** By picture, without those for which the workflow's own switch decides. */
    listAgreedPoints: (userId: string, projectId: string): Map<string, AgreedPoints> =>
      new Map(
        store
          .rows(
            `SELECT id, agreed_points_json AS points FROM canvas_queue_items
             WHERE user_id = ? AND project_id = ? AND agreed_points_json IS NOT NULL`,
            [userId, projectId],
          )
          .map(({ id, points }) => [String(id), JSON.parse(String(points)) as AgreedPoints]),
      ),

    /** The caller writes the file. */
    writeAgreedPoints(itemIds: readonly string[], points: AgreedPoints | undefined): void {
      store.run('UPDATE canvas_queue_items SET agreed_points_json = ? WHERE id IN (SELECT value FROM json_each(?))', [
        points ? JSON.stringify(points) : null,
        JSON.stringify(itemIds),
      ]);
    },
  };
}
