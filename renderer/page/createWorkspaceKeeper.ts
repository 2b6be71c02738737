import type { AppState } from './AppState.ts';
import { combineStops } from '../utils/combineStops.ts';
import { createStartupImageSettings } from './createAppState.ts';
import type { Notices } from './createNotices.ts';
import { countCharacters, describeWorkspaceChange } from './describeWorkspaceChange.ts';
import {
  applyGenerationWorkspaceSnapshot,
  buildGenerationWorkspaceSnapshot,
  type GenerationWorkspaceSnapshot,
} from './generationWorkspaceSnapshot.ts';
import { parseGenerationWorkspace, writeGenerationWorkspace } from './generationWorkspaceText.ts';
import {
  readLegacyWorkspaceSnapshot,
  removeLegacyWorkspaceSnapshot,
  writeLegacyWorkspaceSnapshot,
} from './legacyWorkspaceSnapshot.ts';
import type { PageContext } from './PageContext.ts';
import { keepStartupSettings, readStartupSettings } from './pageStorage.ts';

const saveDelay = 180;
const retryDelay = 1000;
/** Of a longer workspace only what has changed since it was last saved whole travels, while that is short itself. */
const shortText = 50_000;

/** What only the user's work changes. */
const selectWork = (state: AppState): readonly unknown[] => [
  state.imagePresetIds,
  state.imagePrompt,
  state.importedImages,
  state.activeImagePath,
  state.referenceImages,
  state.ratioAdaptationMode,
  state.activeImageJob,
  state.imageResults,
  state.imageFailures,
  state.dismissedImagePaths,
  state.dismissedFailureKeys,
  state.imageQueue,
  state.videoPrompt,
  state.videoPresetId,
  state.firstFrames,
  state.activeFirstFramePath,
  state.activeVideoJob,
  state.videoResults,
  state.dismissedVideoPaths,
  state.videoQueue,
];

/** Every value of the state that a snapshot holds; the settings also follow the catalogues. */
const selectWorkspace = (state: AppState): readonly unknown[] => [
  ...selectWork(state),
  state.imageProviderId,
  state.imageModelId,
  state.imageAspectRatio,
  state.imageQuality,
  state.imageSizePresetId,
  state.imageOutputCount,
  state.imageCapability,
  state.ratioAdaptedImages,
  state.videoProviderId,
  state.videoModelId,
  state.videoAspectRatio,
  state.videoDurationSeconds,
  state.videoResolution,
  state.videoAudio,
];

export type WorkspaceKeeper = ReturnType<typeof createWorkspaceKeeper>;

/** Keeps each user's workspace: loads it at the sign-in, saves it after each change. */
export function createWorkspaceKeeper({ store, bridge }: PageContext, { showToast }: Notices) {
  /** Nothing is saved before this user's own record has been read. */
  let loadedUserId: string | null = null;
  /** Raised by each change of the user: what was asked for before is not for this one. */
  let userChanges = 0;
  /** The library's record could not be read and is still there: only new work may take its place. */
  let isRecordUnread = false;
  let saveTimer: ReturnType<typeof setTimeout> | undefined;
  /** The last text that was sent to the library, and the last one that was sent whole. */
  let savedPieces: string[] | null = null;
  let wholePieces: string[] | null = null;
  let lastSave = Promise.resolve();
  let isFailing = false;
  /** Until the first workspace of this start is there. */
  let startupSettings: ReturnType<typeof createStartupImageSettings> | null = createStartupImageSettings(store.get());

  /** The start-up defaults, if they were changed in the settings since the last start: then they go before what was kept. */
  function takeChangedStartupSettings(): Partial<AppState> {
    if (!startupSettings) return {};
    const settings = startupSettings;
    startupSettings = null;
    const text = JSON.stringify(settings);
    const former = readStartupSettings();
    keepStartupSettings(text);
    return former && former !== text ? settings : {};
  }

  /** Completes, also without anything new to save, when the last save has ended. Never fails. */
  function saveGenerationWorkspace(userId: string, snapshot: GenerationWorkspaceSnapshot): Promise<void> {
    const pieces = writeGenerationWorkspace(snapshot);
    const news = savedPieces && describeWorkspaceChange(savedPieces, pieces);
    if (!news || news.text || news.from < news.to) {
      savedPieces = pieces;
      lastSave = writeSnapshot(userId, snapshot, pieces);
    }
    return lastSave;
  }

  async function writeSnapshot(userId: string, snapshot: GenerationWorkspaceSnapshot, pieces: string[]): Promise<void> {
    const saveWhole = (): Promise<void> => {
      wholePieces = pieces;
      return bridge.saveGenerationWorkspaceSnapshot(userId, pieces.join(''));
    };
    const change = wholePieces && describeWorkspaceChange(wholePieces, pieces);
    const isSmall = change && change.text.length < shortText && countCharacters(pieces) > shortText;
    try {
      // A change is refused when the library holds another text than was last saved whole, as after a failed save.
      if (isSmall) await bridge.saveGenerationWorkspaceSnapshot(userId, change).catch(saveWhole);
      else await saveWhole();
      removeLegacyWorkspaceSnapshot(userId);
      if (isFailing) showToast('生成工作区已恢复自动保存。', 'success');
      isFailing = false;
    } catch {
      savedPieces = null;
      wholePieces = null;
      const isCopied = writeLegacyWorkspaceSnapshot(userId, snapshot);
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
    cancelSave();
    const { session } = store.get();
    if (!session || loadedUserId !== session.userId || isRecordUnread) return;
    await saveGenerationWorkspace(session.userId, buildGenerationWorkspaceSnapshot(store.get()));
  }

  function cancelSave(): void {
    clearTimeout(saveTimer);
    saveTimer = undefined;
  }

  function saveSoon(): void {
    clearTimeout(saveTimer);
    saveTimer = setTimeout(() => void saveNow(), saveDelay);
  }

  async function readStored(userId: string): Promise<string | null> {
    const read = (): Promise<string | null> => bridge.getGenerationWorkspaceSnapshot(userId);
    return read().catch(async () => {
      await new Promise((next) => setTimeout(next, retryDelay));
      return read();
    });
  }

  async function load(userId: string): Promise<void> {
    const change = userChanges;
    const record = await readStored(userId).catch(() => undefined);
    if (change !== userChanges) return;
    const stored = parseGenerationWorkspace(record ?? null, bridge.toFileUrl);
    const copy = readLegacyWorkspaceSnapshot(userId, bridge.toFileUrl);
    // A copy exists because a save failed: then the library holds the older state.
    const snapshot = copy && (!stored || copy.savedAt > stored.savedAt) ? copy : stored;
    savedPieces = null;
    wholePieces = null;
    const changedSettings = takeChangedStartupSettings();
    loadedUserId = userId; // an entry that waits starts at once, and is saved as running before it is ordered
    if (snapshot) {
      const workspace = applyGenerationWorkspaceSnapshot(snapshot);
      // Extensions that were finished while the page was closed may have come in before.
      store.set(({ ratioAdaptedImages }) => ({
        ...workspace,
        ...changedSettings,
        ratioAdaptedImages: { ...workspace.ratioAdaptedImages, ...ratioAdaptedImages },
      }));
    }
    isRecordUnread = record === undefined;
    if (isRecordUnread) showToast('生成工作区数据库读取失败，已尝试读取旧版本地快照。', 'warn');
    else saveSoon();
  }

  function start(): () => void {
    const flush = (): void => {
      if (saveTimer) void saveNow();
    };
    window.addEventListener('beforeunload', flush);
    window.addEventListener('pagehide', flush);
    return combineStops(
      store.watch(
        ({ session }) => [session?.userId],
        () => {
          const userId = store.get().session?.userId;
          if (userId && userId === loadedUserId) return;
          cancelSave();
          loadedUserId = null;
          userChanges += 1;
          if (userId) void load(userId);
        },
        true,
      ),
      store.watch(selectWork, () => {
        isRecordUnread = false;
      }),
      store.watch(selectWorkspace, () => {
        if (loadedUserId && !isRecordUnread) saveSoon();
      }),
      cancelSave,
      () => window.removeEventListener('beforeunload', flush),
      () => window.removeEventListener('pagehide', flush),
    );
  }

  return { saveGenerationWorkspace, saveNow, start };
}
