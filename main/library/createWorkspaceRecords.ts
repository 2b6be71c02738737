import { changeWorkspace, type WorkspaceChange } from '../../shared/records/workspaceChange.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { upsertRow } from './rowWrites.ts';

const maximumSnapshotLength = 16 * 1024 * 1024;

/**
 * The row of what has changed since the last whole save: to write the large one anew for each letter would take long. It
 * only lasts as long as the app runs.
 */
const changeMark = ' change';
const changeKey = (userId: string): string => userId + changeMark;

/** The generation workspace of each user as the page left it. Its content is the page's own. */
export function createWorkspaceRecords(store: LibraryStore) {
  const read = (key: string): string | null => {
    const [row] = store.rows('SELECT snapshot_json FROM generation_workspaces WHERE user_id = ?', [key]);
    return row ? String(row.snapshot_json) : null;
  };
  const write = (key: string, text: string): void => {
    const row = { user_id: key, snapshot_json: text, updated_at: new Date().toISOString() };
    upsertRow(store, 'generation_workspaces', row, { key: ['user_id'] });
  };
  /** The texts that were last saved whole: to read a large one anew for each letter would take long. */
  const wholeTexts = new Map<string, string>();
  const writeWhole = (userId: string, snapshot: string): void => {
    store.transaction(() => {
      write(userId, snapshot);
      store.run('DELETE FROM generation_workspaces WHERE user_id = ?', [changeKey(userId)]);
    });
    wholeTexts.set(userId, snapshot);
  };
  const getGenerationWorkspaceSnapshot = (userId: string): string | null => {
    const snapshot = read(userId);
    const changeText = read(changeKey(userId));
    if (!snapshot || !changeText) return snapshot;
    const change = JSON.parse(changeText) as WorkspaceChange;
    // After a crash, an app that knows of no changes may have saved.
    return snapshot.startsWith(change.oldStart) ? changeWorkspace(snapshot, change) : snapshot;
  };

  return {
    getGenerationWorkspaceSnapshot,

    /** At the app's end: an app that reads only a user's own row would take finished entries for open ones. */
    writeWorkspacesWhole(): void {
      const rows = store.rows('SELECT user_id FROM generation_workspaces WHERE user_id LIKE ?', [`%${changeMark}`]);
      for (const row of rows) {
        const userId = String(row.user_id).slice(0, -changeMark.length);
        writeWhole(userId, getGenerationWorkspaceSnapshot(userId)!);
      }
    },

    async saveGenerationWorkspaceSnapshot(userId: string, snapshot: string): Promise<void> {
      if (!userId || snapshot.length < 2 || snapshot.length > maximumSnapshotLength) {
        throw new Error('生成工作区快照大小或账号无效。');
      }
      const content = JSON.parse(snapshot) as { version?: unknown } | null;
      if (content?.version !== 1) throw new Error('生成工作区快照版本无效。');
      writeWhole(userId, snapshot);
      await store.persist();
    },

    /** Replaces the last change. Fails when it was not made for the text that was last saved whole. */
    async changeGenerationWorkspaceSnapshot(userId: string, change: WorkspaceChange): Promise<void> {
      if (!wholeTexts.get(userId)?.startsWith(change.oldStart)) {
        throw new Error('生成工作区快照已变化，需要完整保存。');
      }
      write(changeKey(userId), JSON.stringify(change));
      await store.persist();
    },
  };
}
