/*
 * Builds the page's shared core, creates the controllers on top of it and hands most of them out
 * as one object. Controllers work on the same store, and some also receive others that they call
 * directly, which fixes the order of creation. Nothing is loaded or watched on purpose here until
 * `start`, which starts the parts, adds the rules that keep the workspace in line with the models,
 * and loads the session last. It returns one function that stops what it started.
 */
import type { LensmoraApi } from '../../bridge/createLensmoraApi.ts';
import { createPaymentWatch } from '../account/recharge/createPaymentWatch.ts';
import { createSettingsActions } from '../settings/createSettingsActions.ts';
import { createGalleryActions } from '../workspaces/createGalleryActions.ts';
import { createHistoryActions } from '../workspaces/createHistoryActions.ts';
import { createImageGeneration } from '../workspaces/createImageGeneration.ts';
import { createImageInputs } from '../workspaces/createImageInputs.ts';
import { createRatioAdaptation } from '../workspaces/ratio-adaptation/createRatioAdaptation.ts';
import { createResultDeletion } from '../workspaces/results/createResultDeletion.ts';
import { createResultExports } from '../workspaces/results/createResultExports.ts';
import { createVideoGeneration } from '../workspaces/createVideoGeneration.ts';
import { followMovedFolder } from '../page/followMovedFolder.ts';
import { countUnsentReferences } from '../workspaces/deriveImageWorkspace.ts';
import { fitWorkspaceToModels } from '../workspaces/fitWorkspaceToModels.ts';
import type { AppState } from '../page/AppState.ts';
import { saveWhenUserLeaves } from '../page/createAutoSave.ts';
import { createPageCore } from '../page/createPageCore.ts';
import { combineStops } from '../utils/combineStops.ts';
import { createNavigation } from './createNavigation.ts';
import { createSessionActions } from './createSessionActions.ts';
import { createTaskEvents } from './createTaskEvents.ts';
import { createUpdateNotices } from './createUpdateNotices.ts';
import { createWorkflowNotices } from './createWorkflowNotices.ts';

/**
 * Derived from the returned object, so a controller added there becomes part of the type by
 * itself.
 */
export type Page = ReturnType<typeof createPage>;

/** The page without its looks: one state, and the controllers that change it. `start` brings it to life. */
export function createPage(bridge: LensmoraApi) {
  // Every controller below gets this same core; a second one would split the state.
  const core = createPageCore(bridge);
  const { store, notices, status, workspaceKeeper, obstacleWatch, questions, closeProtocol } = core;
  const session = createSessionActions(core);
  const navigation = createNavigation(core);
  const exports = createResultExports(core);
  const deletion = createResultDeletion(core);
  const history = createHistoryActions(core, deletion);
  const gallery = createGalleryActions(core);
  const settings = createSettingsActions(core);
  const imageInputs = createImageInputs(core);
  const ratioAdaptation = createRatioAdaptation(core);
  // Takes three earlier controllers as arguments, so they have to be created above it. The same
  // goes for `deletion` before `history`, and for both generations before `taskEvents`.
  const imageGeneration = createImageGeneration(core, imageInputs, ratioAdaptation, exports);
  const videoGeneration = createVideoGeneration(core, exports);
  const payments = createPaymentWatch(core);
  const taskEvents = createTaskEvents(core, imageGeneration, videoGeneration);
  const updateNotices = createUpdateNotices(core);
  const workflowNotices = createWorkflowNotices(core);

  /** Settings that the chosen models do not offer are put right as soon as that is known, and the user is told. */
  function keepWorkspaceFit(): () => void {
    return combineStops(
      store.subscribe(() => {
        // This sets the store from within its own subscriber, so the fit has to settle: for a
        // state already put right it must give no warnings, or the same toast would return with
        // later changes.
        const { change, warnings } = fitWorkspaceToModels(store.get());
        store.set(change);
        for (const warning of warnings) notices.showToast(warning, 'warn');
      }),
      store.watch(
        (state) => [isCloudModelMissing(state), state.imageModelId],
        () => {
          // The watcher also runs when the model becomes available or another valid one is chosen,
          // and then there is nothing to tell. The choice itself is never changed here.
          if (!isCloudModelMissing(store.get())) return;
          const message = '所选云端模型当前未开放，已保留你的模型选择，请稍后重试或手动选择其他模型。';
          notices.showToast(message, 'warn');
        },
      ),
      store.watch(
        (state) => [countUnsentReferences(state)],
        () => {
          // Going from 0 to 2 unsent pictures warns with the number 2; going back from 2 to 0 runs
          // this too, but silently.
          const count = countUnsentReferences(store.get());
          if (count > 0) notices.showToast(`${count} 张参考图超出当前模型的数量上限，不会发送。`, 'warn');
        },
      ),
    );
  }

  // Returns at once with the stop function; the loading that it sets off goes on in the
  // background.
  function start(): () => void {
    // They start in this order. Each entry needs a `start` that returns its stop function;
    // controllers that only answer calls, such as `settings` or `gallery`, are not listed.
    const parts = [
      workspaceKeeper,
      obstacleWatch,
      status,
      notices,
      session,
      navigation,
      closeProtocol,
      ratioAdaptation,
      imageGeneration,
      videoGeneration,
      payments,
      taskEvents,
      updateNotices,
      workflowNotices,
    ];
    const stop = combineStops(...parts.map((part) => part.start()), keepWorkspaceFit(), saveWhenUserLeaves());
    // Neither this nor the export folder is waited for, and a failure of either is swallowed so
    // that it can't keep the page from starting.
    followMovedFolder(bridge).catch(() => undefined);
    exports.loadDefaultExportFolder().catch(() => undefined);
    // Comes after the watchers are in place, because the arriving user sets off work in them, such
    // as recalling the active projects in `createNavigation`.
    void session.loadSession();
    return stop;
  }

  // The task events and the two kinds of notices are left out: they work only through `start`, and
  // no caller has to reach them.
  return {
    store,
    bridge,
    notices,
    status,
    questions,
    session,
    navigation,
    exports,
    deletion,
    history,
    settings,
    gallery,
    payments,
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
  // Before the catalogues are loaded an empty list proves nothing, and models of other providers
  // are not looked up in it. Both cases count as not missing.
  if (!areImageCataloguesLoaded || imageProviderId !== 'tovira-cloud') return false;
  return !managedImageModels.some(({ modelId }) => modelId === imageModelId);
}
