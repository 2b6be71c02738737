/*
 * Moves the workspace between the store and the bridge's database, with browser storage as the
 * fallback when a save fails. A sign-in loads the newer of the two snapshots into the store; after
 * that, a change to a watched value starts a short timer that ends in a save. loadedUserId links
 * the two halves: it is null from a change of user until the load is done, and no save gets past
 * it. Closing the page starts a waiting save at once.
 */
import type { AppState } from './AppState.ts';
import type { Notices } from './createNotices.ts';
import {
  applyGenerationWorkspaceSnapshot,
  buildGenerationWorkspaceSnapshot,
  type GenerationWorkspaceSnapshot,
  parseGenerationWorkspace,
  readLegacyWorkspaceSnapshot,
  removeLegacyWorkspaceSnapshot,
  serializeGenerationWorkspace,
  writeLegacyWorkspaceSnapshot,
} from './generationWorkspaceSnapshot.ts';
import type { PageContext } from './PageContext.ts';

/**
 * Milliseconds after the last change, since each further change restarts the timer.
 */
const saveDelay = 180;
const retryDelay = 1000;

/** Every value of the state that a snapshot holds. */
const selectWorkspace = (state: AppState): readonly unknown[] => [
  state.imageProviderId,
  state.imageModelId,
  state.imagePresetIds,
  state.imagePrompt,
  state.imageAspectRatio,
  state.imageQuality,
  state.imageSizePresetId,
  state.imageOutputCount,
  state.imageCapability,
  state.importedImages,
  state.activeImagePath,
  state.referenceImages,
  state.ratioAdaptationMode,
  state.ratioAdaptedImages,
  state.activeImageJob,
  state.imageResults,
  state.imageFailures,
  state.dismissedImagePaths,
  state.dismissedFailureKeys,
  state.imageQueue,
  state.videoProviderId,
  state.videoModelId,
  state.videoPrompt,
  state.videoPresetId,
  state.videoAspectRatio,
  state.videoDurationSeconds,
  state.videoResolution,
  state.videoAudio,
  state.firstFrames,
  state.activeFirstFramePath,
  state.activeVideoJob,
  state.videoResults,
  state.dismissedVideoPaths,
  state.videoQueue,
];

export type WorkspaceKeeper = ReturnType<typeof createWorkspaceKeeper>;

/** Keeps each user's workspace: loads it at the sign-in, saves it after each change. */
export function createWorkspaceKeeper({ store, bridge }: PageContext, { showToast }: Notices) {
  /** Nothing is saved before this user's own record has been read. */
  let loadedUserId: string | null = null;
  // flush takes a value here as the sign that a change is waiting, which is why saveNow sets it
  // back to undefined.
  let saveTimer: ReturnType<typeof setTimeout> | undefined;
  // The content of the last successful save, without its time.
  let savedText = '';
  let isFailing = false;

  async function saveGenerationWorkspace(userId: string, snapshot: GenerationWorkspaceSnapshot): Promise<void> {
    const text = serializeGenerationWorkspace(snapshot);
    // The time of saving would make two equal workspaces look different, so it is left out of the
    // comparison.
    const content = text.replace(snapshot.savedAt, '');
    // After a failure savedText still holds the older, successful save. Going back to exactly that
    // content must be written too, or the later fallback copy would remain and win at the next
    // load.
    if (content === savedText && !isFailing) return;
    try {
      await bridge.saveGenerationWorkspaceSnapshot(userId, text);
      savedText = content;
      // Removed only after the save has succeeded, as until then the copy may be the one record of
      // the latest changes.
      removeLegacyWorkspaceSnapshot(userId);
      if (isFailing) showToast('生成工作区已恢复自动保存。', 'success');
      isFailing = false;
    } catch {
      const isCopied = writeLegacyWorkspaceSnapshot(userId, snapshot);
      // The copy is rewritten at each failure, but the user is told only at the first of a row.
      if (!isFailing) {
        const message = isCopied
          ? '生成工作区数据库保存失败，已临时回退到浏览器存储。'
          : '生成工作区保存失败，请立即导出重要结果并检查本地磁盘。';
        showToast(message, 'error');
      }
      isFailing = true;
    }
  }

  /** Saves what has changed now, without waiting for the usual moment. */
  async function saveNow(): Promise<void> {
    clearTimeout(saveTimer);
    saveTimer = undefined;
    const { session } = store.get();
    // Refuses while a load is under way, so that the state as it was before cannot overwrite the
    // record being read.
    if (!session || loadedUserId !== session.userId) return;
    await saveGenerationWorkspace(session.userId, buildGenerationWorkspaceSnapshot(store.get()));
  }

  async function readStored(userId: string): Promise<string | null> {
    const read = (): Promise<string | null> => bridge.getGenerationWorkspaceSnapshot(userId);
    // Tries twice, one second apart; the second failure goes to the caller.
    return read().catch(async () => {
      await new Promise((next) => setTimeout(next, retryDelay));
      return read();
    });
  }

  async function load(userId: string): Promise<void> {
    const isCurrent = (): boolean => store.get().session?.userId === userId;
    const copy = readLegacyWorkspaceSnapshot(userId, bridge.toFileUrl);
    let stored: GenerationWorkspaceSnapshot | undefined;
    try {
      stored = parseGenerationWorkspace(await readStored(userId), bridge.toFileUrl);
    } catch {
      if (isCurrent()) showToast('生成工作区数据库读取失败，已尝试读取旧版本地快照。', 'warn');
    }
    // The read may take more than a second with its retry, and the snapshot of a user who has left
    // must not fill the store.
    if (!isCurrent()) return;
    // A copy exists because a save failed: then the library holds the older state.
    const isCopyNewer = copy && (!stored || copy.savedAt > stored.savedAt);
    const snapshot = isCopyNewer ? copy : stored;
    if (snapshot) store.set(applyGenerationWorkspaceSnapshot(snapshot));
    // The first save for this user must not be skipped because of what was saved for the one
    // before.
    savedText = '';
    loadedUserId = userId;
    // Brings the database up to date; when that succeeds, the fallback copy is removed as well.
    if (isCopyNewer) await saveGenerationWorkspace(userId, copy);
  }

  function start(): () => void {
    const stopWatchingUser = store.watch(
      ({ session }) => [session?.userId],
      () => {
        const userId = store.get().session?.userId;
        // This user's workspace is already in the store, and loading it again could put an older
        // snapshot over changes not yet saved.
        if (userId && userId === loadedUserId) return;
        clearTimeout(saveTimer);
        loadedUserId = null;
        if (userId) void load(userId);
      },
      true,
    );
    const stopWatchingWorkspace = store.watch(selectWorkspace, () => {
      if (!loadedUserId) return;
      clearTimeout(saveTimer);
      saveTimer = setTimeout(() => void saveNow(), saveDelay);
    });
    const flush = (): void => {
      // Both events can fire for one closing. saveNow clears the timer before it first waits, so
      // the second finds nothing to do.
      if (saveTimer) void saveNow();
    };
    window.addEventListener('beforeunload', flush);
    window.addEventListener('pagehide', flush);
    return () => {
      clearTimeout(saveTimer);
      stopWatchingUser();
      stopWatchingWorkspace();
      window.removeEventListener('beforeunload', flush);
      window.removeEventListener('pagehide', flush);
    };
  }

  return { saveNow, start };
}
