import type { Obstacle } from '../../shared/obstacles.ts';
import type { AppState, ImageWorkspace, VideoWorkspace } from './AppState.ts';
import { combineStops } from '../utils/combineStops.ts';
import { createAutoSave } from './createAutoSave.ts';
import { createStartupImageSettings } from './createAppState.ts';
import type { Notices } from './createNotices.ts';
import { createWorkspaceSaving } from './createWorkspaceSaving.ts';
import { applyGenerationWorkspaceSnapshot, buildGenerationWorkspaceSnapshot } from './generationWorkspaceSnapshot.ts';
import { parseGenerationWorkspace } from './generationWorkspaceText.ts';
import { readLegacyWorkspaceSnapshot } from './legacyWorkspaceSnapshot.ts';
import type { PageContext } from './PageContext.ts';
import { keepStartupSettings, readStartupSettings } from './pageStorage.ts';

const saveDelay = 180;
const retryDelay = 1000;

/** Every value of the state that a snapshot holds. Only the user's work changes the one kind; settings also follow the catalogues. */
const workspaceFields: Record<keyof (ImageWorkspace & VideoWorkspace), 'work' | 'setting'> = {
  imagePresetIds: 'work',
  imagePrompt: 'work',
  importedImages: 'work',
  activeImagePath: 'work',
  referenceImages: 'work',
  ratioAdaptationMode: 'work',
  activeImageJob: 'work',
  imageResults: 'work',
  imageFailures: 'work',
  dismissedImagePaths: 'work',
  dismissedFailureKeys: 'work',
  imageQueue: 'work',
  videoPrompt: 'work',
  videoPresetId: 'work',
  firstFrames: 'work',
  activeFirstFramePath: 'work',
  activeVideoJob: 'work',
  videoResults: 'work',
  dismissedVideoPaths: 'work',
  videoQueue: 'work',
  imageProviderId: 'setting',
  imageModelId: 'setting',
  imageAspectRatio: 'setting',
  imageQuality: 'setting',
  imageSizePresetId: 'setting',
  imageOutputCount: 'setting',
  imageCapability: 'setting',
  ratioAdaptedImages: 'setting',
  videoProviderId: 'setting',
  videoModelId: 'setting',
  videoAspectRatio: 'setting',
  videoDurationSeconds: 'setting',
  videoResolution: 'setting',
  videoAudio: 'setting',
};
const fieldNames = Object.keys(workspaceFields) as (keyof typeof workspaceFields)[];
const workNames = fieldNames.filter((name) => workspaceFields[name] === 'work');
const selectWork = (state: AppState): readonly unknown[] => workNames.map((name) => state[name]);
const selectWorkspace = (state: AppState): readonly unknown[] => fieldNames.map((name) => state[name]);

export type WorkspaceKeeper = ReturnType<typeof createWorkspaceKeeper>;

/** Keeps each user's workspace: loads it at the sign-in, saves it after each change. */
export function createWorkspaceKeeper({ store, bridge }: PageContext, notices: Notices) {
  const { showToast } = notices;
  const { saveGenerationWorkspace, forgetSaved } = createWorkspaceSaving(bridge, notices);
  /** Nothing is saved before this user's own record has been read. */
  let loadedUserId: string | null = null;
  /** Raised by each change of the user: what was asked for before is not for this one. */
  let userChanges = 0;
  /** The library's record could not be read and is still there: only new work may take its place. */
  let isRecordUnread = false;
  const autoSave = createAutoSave({
    getPause: () => (loadedUserId && !isRecordUnread ? saveDelay : null),
    save: () => saveNow(),
  });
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

  /** Saves what has changed now, without waiting for the usual moment. Says what stood in the way. */
  async function saveNow(): Promise<Obstacle | undefined> {
    autoSave.cancel();
    const { session } = store.get();
    if (!session || loadedUserId !== session.userId || isRecordUnread) return undefined;
    return saveGenerationWorkspace(session.userId, buildGenerationWorkspaceSnapshot(store.get()));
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
    forgetSaved();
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
    else autoSave.noteChange();
  }

  function start(): () => void {
    return combineStops(
      store.watch(
        ({ session }) => [session?.userId],
        () => {
          const userId = store.get().session?.userId;
          if (userId && userId === loadedUserId) return;
          autoSave.cancel();
          loadedUserId = null;
          userChanges += 1;
          if (userId) void load(userId);
        },
        true,
      ),
      store.watch(selectWork, () => {
        isRecordUnread = false;
      }),
      store.watch(selectWorkspace, autoSave.noteChange),
      autoSave.start(),
    );
  }

  return { saveNow, start };
}
