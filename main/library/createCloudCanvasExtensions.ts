import type { LibraryStore } from './LibraryStore.ts';

/** What a canvas's cloud item carries beyond the local tables, kept so that an upload carries it again. */
export interface CloudCanvasExtensions {
  /** The item's extensions were taken over, or this computer made the item. */
  hydrated?: boolean;
  versionsPresent?: boolean;
  versionIds?: string[];
  aiTasks?: unknown[];
}

export function createCloudCanvasExtensions(store: LibraryStore) {
  function getCloudCanvasExtensions(userId: string, projectId: string): CloudCanvasExtensions {
    const [row] = store.rows('SELECT cloud_extensions_json FROM canvas_projects WHERE id = ? AND user_id = ?', [
      projectId,
      userId,
    ]);
    return JSON.parse(String(row?.cloud_extensions_json || '{}')) as CloudCanvasExtensions;
  }

  return {
    getCloudCanvasExtensions,

    hasHydratedCloudCanvasExtensions: (userId: string, projectId: string): boolean =>
      getCloudCanvasExtensions(userId, projectId).hydrated === true,

    /** The caller writes the file. */
    saveCloudCanvasExtensions(userId: string, projectId: string, extensions: CloudCanvasExtensions): void {
      store.run('UPDATE canvas_projects SET cloud_extensions_json = ? WHERE id = ? AND user_id = ?', [
        JSON.stringify(extensions),
        projectId,
        userId,
      ]);
    },
  };
}
