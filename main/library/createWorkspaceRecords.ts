import type { WorkspaceChange } from '../../shared/records/workspaceChange.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { upsertRow } from './rowWrites.ts';

const maximumSnapshotLength = 16 * 1024 * 1024;

/** The generation workspace of each user as the page left it. Its content is the page's own. */
export function createWorkspaceRecords(store: LibraryStore) {
  return {
    getGenerationWorkspaceSnapshot(userId: string): string | null {
      const [row] = store.rows('SELECT snapshot_json FROM generation_workspaces WHERE user_id = ?', [userId]);
      return row ? String(row.snapshot_json) : null;
    },

    async saveGenerationWorkspaceSnapshot(userId: string, snapshot: string): Promise<void> {
      if (!userId || snapshot.length < 2 || snapshot.length > maximumSnapshotLength) {
        throw new Error('生成工作区快照大小或账号无效。');
      }
      const content = JSON.parse(snapshot) as { version?: unknown } | null;
      if (content?.version !== 1) throw new Error('生成工作区快照版本无效。');
      const row = { user_id: userId, snapshot_json: snapshot, updated_at: new Date().toISOString() };
      upsertRow(store, 'generation_workspaces', row, { key: ['user_id'] });
      await store.persist();
    },

    /** Fails when the stored text is not the one that the change was made for. */
    async changeGenerationWorkspaceSnapshot(userId: string, change: WorkspaceChange): Promise<void> {
      const { oldStart, newStart, from, to, text } = change;
      const first = oldStart.length + 1; // SQLite counts from 1
      const content = [newStart, first, from, text, first + to];
      const condition = [userId, oldStart.length, oldStart, text.length, maximumSnapshotLength];
      const changed = store.run(
        `UPDATE generation_workspaces SET updated_at = ?, snapshot_json =
          ? || CAST(substr(CAST(snapshot_json AS BLOB), ?, ?) AS TEXT)
          || ? || CAST(substr(CAST(snapshot_json AS BLOB), ?) AS TEXT)
        WHERE user_id = ? AND substr(snapshot_json, 1, ?) = ? AND octet_length(snapshot_json) + ? <= ?`,
        [new Date().toISOString(), ...content, ...condition],
      );
      if (!changed) throw new Error('生成工作区快照已变化，需要完整保存。');
      await store.persist();
    },
  };
}
