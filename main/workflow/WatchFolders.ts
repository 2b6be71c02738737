import { type FSWatcher, watch } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { hasErrorCode } from '../../shared/node/hasErrorCode.ts';
import { describeFailure } from './describeFailure.ts';

export interface WatchedFolder {
  userId: string;
  projectId: string;
  directory: string;
}

export interface WatchFolderListeners {
  /** New and changed pictures of a folder; at the first look all that are there. */
  onFilesFound: (folder: WatchedFolder, paths: string[], isFirstLook: boolean) => Promise<unknown>;
  onFailure: (folder: WatchedFolder, reason: string) => void;
}

interface CanvasWatchHandle extends WatchedFolder {
  watcher: FSWatcher;
  periodicTimer: NodeJS.Timeout;
  debounceTimer?: NodeJS.Timeout;
  /** Size and time of each file when it was last seen. */
  observed: Map<string, string>;
}

const debouncePeriod = 650;
const rescanPeriod = 30_000;
const pictureExtensions = ['.png', '.jpg', '.jpeg', '.webp'];

/** The folders whose new pictures go into the queues of workflows, one for each project. */
export class WatchFolders {
  readonly #listeners: WatchFolderListeners;
  readonly #watchers = new Map<string, CanvasWatchHandle>();

  constructor(listeners: WatchFolderListeners) {
    this.#listeners = listeners;
  }

  /** Completes after a first look, which finds every picture that is there. */
  async armWatcher(folder: WatchedFolder): Promise<void> {
    this.closeWatcher(folder.projectId);
    const watcher = watch(folder.directory, { recursive: true }, () => {
      clearTimeout(handle.debounceTimer);
      handle.debounceTimer = setTimeout(() => {
        handle.debounceTimer = undefined;
        void this.#scanWatchDirectory(handle);
      }, debouncePeriod);
    });
    watcher.on('error', (error) => this.#listeners.onFailure(folder, describeFailure(error)));
    const periodicTimer = setInterval(() => {
      // While files still arrive, half of one could be taken for the whole.
      if (!handle.debounceTimer) void this.#scanWatchDirectory(handle);
    }, rescanPeriod);
    periodicTimer.unref();
    const handle: CanvasWatchHandle = { ...folder, watcher, periodicTimer, observed: new Map() };
    this.#watchers.set(folder.projectId, handle);
    await this.#scanWatchDirectory(handle, true);
  }

  closeWatcher(projectId: string): void {
    const handle = this.#watchers.get(projectId);
    if (!handle) return;
    this.#watchers.delete(projectId);
    handle.watcher.close();
    clearInterval(handle.periodicTimer);
    clearTimeout(handle.debounceTimer);
  }

  closeAll(userId?: string): void {
    for (const [projectId, handle] of this.#watchers) {
      if (userId === undefined || handle.userId === userId) this.closeWatcher(projectId);
    }
  }

  isWatching({ projectId, directory }: WatchedFolder): boolean {
    return this.#watchers.get(projectId)?.directory === directory;
  }

  async #scanWatchDirectory(handle: CanvasWatchHandle, isFirstLook = false): Promise<void> {
    const isClosed = (): boolean => this.#watchers.get(handle.projectId) !== handle;
    try {
      const changed: string[] = [];
      for (const path of await listImageFiles(handle.directory)) {
        if (isClosed()) return;
        // Programs save by way of temporary files, which soon vanish.
        const file = await stat(path).catch((error: unknown) => {
          if (!hasErrorCode(error, 'ENOENT')) throw error;
        });
        if (!file) continue;
        const { size, mtimeMs } = file;
        const signature = `${size}:${mtimeMs}`;
        if (handle.observed.get(path) !== signature) changed.push(path);
        handle.observed.set(path, signature);
      }
      if (changed.length > 0 && !isClosed()) await this.#listeners.onFilesFound(handle, changed, isFirstLook);
    } catch (error) {
      if (!isClosed()) this.#listeners.onFailure(handle, `监听文件夹不可用：${describeFailure(error)}`);
    }
  }
}

/** The pictures in a folder and below it. Links are not followed. */
export async function listImageFiles(folder: string): Promise<string[]> {
  const paths: string[] = [];
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) paths.push(...(await listImageFiles(path)));
    else if (entry.isFile() && pictureExtensions.includes(extname(entry.name).toLowerCase())) paths.push(path);
  }
  return paths;
}
