/*
 * Builds the store from the choices kept on this device and sets up the controllers that share it.
 * The order follows what each one needs: notices go to the status refresh and the workspace
 * keeper, the keeper goes to the obstacle watch and the close protocol, and the latter takes the
 * questions too. No start function is called here, so watching, polling and timers begin only when
 * the caller starts them.
 */
import type { LensmoraApi } from '../../bridge/createLensmoraApi.ts';
import { createStore } from '../utils/createStore.ts';
import type { AppState } from './AppState.ts';
import { createAppState } from './createAppState.ts';
import { createCloseProtocol } from './createCloseProtocol.ts';
import { createNotices } from './createNotices.ts';
import { createObstacleWatch } from './createObstacleWatch.ts';
import { createQuestions } from './createQuestions.ts';
import { createStatusRefresh } from './createStatusRefresh.ts';
import { createWorkspaceKeeper } from './createWorkspaceKeeper.ts';
import type { PageContext } from './PageContext.ts';
import {
  readCanvasAutoSave,
  readExportFormat,
  readGalleryViewMode,
  readPageLayout,
  readSidebarCollapsed,
} from './pageStorage.ts';
import { readPromptModelSelection } from './promptModels.ts';
import { readStartupImageModel } from './readStartupImageModel.ts';
import { loadSettingsPreferences } from './settingsPreferencesStore.ts';

export type PageCore = ReturnType<typeof createPageCore>;

/** The page's state and what every screen asks of it. Each controller is a function `createX(core, …)` on top. */
export function createPageCore(bridge: LensmoraApi) {
  // The choices are read before the store exists, so its very first state already has them.
  const store = createStore<AppState>(
    createAppState({
      isSidebarCollapsed: readSidebarCollapsed(),
      galleryViewMode: readGalleryViewMode(),
      preferences: loadSettingsPreferences(),
      exportFormat: readExportFormat(),
      exportFolder: '',
      imageLayout: readPageLayout('image'),
      videoLayout: readPageLayout('video'),
      promptModel: readPromptModelSelection(),
      startupModel: readStartupImageModel(),
      canvasAutoSave: readCanvasAutoSave(),
    }),
  );
  // The session epoch sits in an object because controllers take the context apart: they would
  // each keep a copy of a bare number and never see it raised.
  const context: PageContext = { store, bridge, epochs: { session: 0 } };
  const notices = createNotices(context);
  const status = createStatusRefresh(context, notices);
  const workspaceKeeper = createWorkspaceKeeper(context, notices);
  const obstacleWatch = createObstacleWatch(context, workspaceKeeper);
  const questions = createQuestions(context);
  const closeProtocol = createCloseProtocol(context, questions, workspaceKeeper);
  return { ...context, notices, status, workspaceKeeper, obstacleWatch, questions, closeProtocol };
}
