import type { LensmoraApi } from '../../bridge/createLensmoraApi.ts';
import { loadSettingsPreferences } from '../page/settingsPreferencesStore.ts';
import { createSettingsActions } from '../settings/createSettingsActions.ts';
import { createGalleryActions } from '../workspaces/createGalleryActions.ts';
import { createHistoryActions } from '../workspaces/createHistoryActions.ts';
import { createImageGeneration } from '../workspaces/createImageGeneration.ts';
import { createImageInputs } from '../workspaces/createImageInputs.ts';
import { createRatioAdaptation } from '../workspaces/ratio-adaptation/createRatioAdaptation.ts';
import { createResultDeletion } from '../workspaces/results/createResultDeletion.ts';
import { createResultExports } from '../workspaces/results/createResultExports.ts';
import { createVideoGeneration } from '../workspaces/createVideoGeneration.ts';
import { listVisibleImageWorks } from '../workspaces/deriveImageWorkspace.ts';
import { listVisibleVideos } from '../workspaces/deriveVideoWorkspace.ts';
import { fitWorkspaceToModels } from '../workspaces/fitWorkspaceToModels.ts';
import { readPromptModelSelection } from '../page/promptModels.ts';
import type { AppState } from '../page/AppState.ts';
import { combineStops } from '../utils/combineStops.ts';
import { createAppState } from '../page/createAppState.ts';
import { createCloseProtocol } from '../page/createCloseProtocol.ts';
import { createNavigation } from './createNavigation.ts';
import { createNotices } from '../page/createNotices.ts';
import { createSessionActions } from './createSessionActions.ts';
import { createStatusRefresh } from '../page/createStatusRefresh.ts';
import { createStore } from '../utils/createStore.ts';
import { createTaskEvents } from './createTaskEvents.ts';
import { createWorkflowNotices } from './createWorkflowNotices.ts';
import { createWorkspaceKeeper } from '../page/createWorkspaceKeeper.ts';
import type { PageContext } from '../page/PageContext.ts';
import {
  activeProjectStorageKeys,
  readActiveProjectId,
  readCanvasAutoSave,
  readExportFormat,
  readGalleryViewMode,
  readPageLayout,
  readSidebarCollapsed,
} from '../page/pageStorage.ts';
import { readStartupImageModel } from './readStartupImageModel.ts';

export type Page = ReturnType<typeof createPage>;

/** The page without its looks: one state, and the controllers that change it. `start` brings it to life. */
export function createPage(bridge: LensmoraApi) {
  const preferences = loadSettingsPreferences();
  const readLastProject = (canvas: 'personal' | 'infinite'): string | null =>
    preferences.canvas.reopenLastProject ? readActiveProjectId(activeProjectStorageKeys[canvas]) : null;
  const store = createStore<AppState>(
    createAppState({
      isSidebarCollapsed: readSidebarCollapsed(),
      galleryViewMode: readGalleryViewMode(),
      preferences,
      exportFormat: readExportFormat(),
      exportFolder: '',
      imageLayout: readPageLayout('image'),
      videoLayout: readPageLayout('video'),
      promptModel: readPromptModelSelection(),
      startupModel: readStartupImageModel(),
      canvasAutoSave: readCanvasAutoSave(),
      activeCanvasProjects: { personal: readLastProject('personal'), infinite: readLastProject('infinite') },
    }),
  );
  const context: PageContext = { store, bridge, epochs: { session: 0 } };

  const notices = createNotices(context);
  const status = createStatusRefresh(context, notices);
  const workspaceKeeper = createWorkspaceKeeper(context, notices);
  const closeProtocol = createCloseProtocol(context, workspaceKeeper);
  const session = createSessionActions(context, notices, status, workspaceKeeper, closeProtocol);
  const navigation = createNavigation(context, notices, closeProtocol);
  const exports = createResultExports(context, notices);
  const deletion = createResultDeletion(context, notices, status);
  const history = createHistoryActions(context, notices, status, deletion);
  const gallery = createGalleryActions(context, notices, closeProtocol);
  const settings = createSettingsActions(context, notices);
  const imageInputs = createImageInputs(context, notices);
  const ratioAdaptation = createRatioAdaptation(context, notices);
  const imageGeneration = createImageGeneration(
    context,
    notices,
    status,
    imageInputs,
    ratioAdaptation,
    exports,
    workspaceKeeper,
  );
  const videoGeneration = createVideoGeneration(context, notices, status, exports, workspaceKeeper);
  const taskEvents = createTaskEvents(context, notices, status, imageGeneration, videoGeneration);
  const workflowNotices = createWorkflowNotices(context, notices, status);

  /** Settings that the chosen models do not offer are put right as soon as that is known, and the user is told. */
  function keepWorkspaceFit(): () => void {
    return combineStops(
      store.subscribe(() => {
        const { change, warnings } = fitWorkspaceToModels(store.get());
        store.set(change);
        for (const warning of warnings) notices.showToast(warning, 'warn');
      }),
      store.watch(
        (state) => [isCloudModelMissing(state), state.imageModelId],
        () => {
          if (!isCloudModelMissing(store.get())) return;
          const message = '所选云端模型当前未开放，已保留你的模型选择，请稍后重试或手动选择其他模型。';
          notices.showToast(message, 'warn');
        },
      ),
      store.watch(
        (state) => [listVisibleImageWorks(state).signature],
        () => store.set({ areImagesExported: false }),
      ),
      store.watch(
        (state) => [
          listVisibleVideos(state)
            .map(({ videoPath }) => videoPath)
            .join('|'),
        ],
        () => store.set({ areVideosExported: false }),
      ),
    );
  }

  function start(): () => void {
    const parts = [
      workspaceKeeper,
      status,
      notices,
      session,
      navigation,
      closeProtocol,
      ratioAdaptation,
      imageGeneration,
      videoGeneration,
      taskEvents,
      workflowNotices,
    ];
    const stop = combineStops(...parts.map((part) => part.start()), keepWorkspaceFit());
    exports.loadDefaultExportFolder().catch(() => undefined);
    void session.loadSession();
    return stop;
  }

  return {
    store,
    bridge,
    notices,
    status,
    closeProtocol,
    session,
    navigation,
    exports,
    deletion,
    history,
    settings,
    gallery,
    imageInputs,
    ratioAdaptation,
    imageGeneration,
    videoGeneration,
    start,
  };
}

/** The catalogue has arrived and does not offer the chosen model. */
function isCloudModelMissing(state: AppState): boolean {
  const { areImageCataloguesLoaded, imageProviderId, managedImageModels, imageModelId } = state;
  if (!areImageCataloguesLoaded || imageProviderId !== 'tovira-cloud') return false;
  return !managedImageModels.some(({ modelId }) => modelId === imageModelId);
}
