/*
 * Puts the main process's canvas handlers over a test library, so that a canvas under test lists,
 * loads and saves projects through real handler code, while asset deletion, workflow runs and
 * cloud sync do nothing. The requests go into a scripted bridge, which each canvas gets when it is
 * opened. Canvases opened from one result share its `app` object, so a later canvas starts with
 * the project that an earlier one left active.
 */
import { onTestFinished } from 'vitest';
import { type CanvasDependencies, createCanvasHandlers } from '../../../../main/handlers/canvasHandlers.ts';
import type { RequestContext } from '../../../../main/handlers/IpcHandlers.ts';
import { createCanvasCore } from '../../../../renderer/infinite-canvas/createCanvasWorkspace.ts';
import type { AppConfirmationRequest } from '../../../../renderer/works/dialogRequests.ts';
import type { CanvasProjectSaveRequest } from '../../../../shared/records/canvas.ts';
import { createCanvasProps } from '../../../doubles/createCanvasProps.ts';
import { createScriptedBridge } from '../../../doubles/createScriptedBridge.ts';
import { openMemoryLibrary } from '../../main/library/testLibrary.ts';

const ann = { userId: 'ann' } as RequestContext;

/** One real library with an app that opens canvases over it. */
export async function openCanvasLibrary() {
  const database = await openMemoryLibrary();
  // The cast lets a partial set of services through: a handler that reaches for any other one
  // finds undefined.
  const handlers = createCanvasHandlers({
    database,
    canvasAssetService: { saveThumbnail: async () => undefined, deleteProjectAssets: async () => {} },
    canvasWorkflowRunner: { prepareProjectDeletion: () => {} },
    cloudWork: { queueCloudLibrarySync: () => {} },
  } as unknown as CanvasDependencies);
  /** Only copies come over the bridge. */
  const copy = async <Value>(answer: Promise<Value> | Value): Promise<Value> => structuredClone(await answer);
  const requests = {
    listCanvasProjects: () => copy(handlers['canvas:list-projects'](ann)),
    getCanvasProject: (id: string) => copy(handlers['canvas:get-project'](ann, id)),
    saveCanvasProject: (request: CanvasProjectSaveRequest) => copy(handlers['canvas:save-project'](ann, request)),
    deleteCanvasProject: (id: string) => copy(handlers['canvas:delete-project'](ann, id)),
    duplicateCanvasProject: (id: string) => copy(handlers['canvas:duplicate-project'](ann, id)),
    listCanvasQueue: async () => [],
  };

  /** What the app around the canvas keeps. */
  const app = {
    activeProjectId: null as string | null,
    isDirty: false,
    question: null as AppConfirmationRequest | null,
    toasts: [] as string[],
  };

  /** Without a delay nothing is saved by itself. */
  function openCanvas({ autoSaveDelay = 0 } = {}) {
    // The active project is read at this moment. Later changes land in `app` and reach only the
    // next canvas that is opened.
    const props = createCanvasProps({
      autoSaveSettings: { enabled: autoSaveDelay > 0, delayMs: autoSaveDelay },
      activeProjectId: app.activeProjectId,
      onActiveProjectIdChange: (id) => void (app.activeProjectId = id),
      onDirtyChange: (isDirty) => void (app.isDirty = isDirty),
      requestAppConfirmation: (question) => void (app.question = question),
      showToast: (text) => void app.toasts.push(text),
    });
    const canvas = createCanvasCore(createScriptedBridge(requests).api, props);
    const stops = [canvas.projects.start(), canvas.saving.start()];
    const close = (): void => {
      // `splice(0)` empties the list, so a test may close the canvas itself and the call at its
      // end then stops nothing twice.
      for (const stop of stops.splice(0)) stop();
    };
    // Vitest accepts this only while a test runs, so a canvas can't be opened at the top of a
    // file.
    onTestFinished(close);
    return { ...canvas, close };
  }

  return { database, requests, app, openCanvas };
}
