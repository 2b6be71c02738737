/*
 * Builds the core of the canvas workspace over real canvas handlers and a library in memory, for
 * tests that open, close and reopen canvases. A call from the canvas goes through the scripted
 * bridge to a handler, as user ann, and its answer comes back as a clone. The canvases opened from
 * one result share the library and the `app` state, so what one leaves there is found by the next.
 */
import { onTestFinished } from 'vitest';
import { type CanvasDependencies, createCanvasHandlers } from '../../../main/handlers/canvasHandlers.ts';
import type { RequestContext } from '../../../main/handlers/IpcHandlers.ts';
import type { InfiniteCanvasWorkspaceProps } from '../../../renderer/infinite-canvas/canvasProps.ts';
import { createCanvasCore } from '../../../renderer/infinite-canvas/createCanvasWorkspace.ts';
import type { AppConfirmationRequest } from '../../../renderer/app-shell/dialogRequests.ts';
import type { CanvasProjectSaveRequest } from '../../../shared/records/canvas.ts';
import { createScriptedBridge } from '../../doubles/createScriptedBridge.ts';
import { openMemoryLibrary } from '../library/testLibrary.ts';

const ann = { userId: 'ann' } as RequestContext;

/** One real library with an app that opens canvases over it. */
export async function openCanvasLibrary() {
  const database = await openMemoryLibrary();
  // Just the members named here exist on the services; the cast hides the rest from the type
  // check.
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
    // The queue is empty whatever the canvas does.
    listCanvasQueue: async () => [],
  };

  /** What the app around the canvas keeps. */
  const app = {
    activeProjectId: null as string | null,
    isDirty: false,
    question: null as AppConfirmationRequest | null,
  };

  function openCanvas({ preferences = {}, autoSaveDelay = 0 }: CanvasOptions = {}) {
    // The props are fixed when the canvas opens. The callbacks below write into `app`, and a
    // changed project id reaches the props of the next canvas, not of this one.
    const props = {
      autoSaveSettings: { enabled: autoSaveDelay > 0, delayMs: autoSaveDelay },
      canvasPreferences: {
        defaultTemplateId: 'blank',
        defaultMaxParallelNodes: 3,
        continueOnError: false,
        rememberView: true,
        ...preferences,
      },
      managedImageModels: [],
      domesticImageModels: [],
      managedVideoModels: [],
      promptServiceConfig: null,
      activeProjectId: app.activeProjectId,
      onActiveProjectIdChange: (id: string | null) => void (app.activeProjectId = id),
      onDirtyChange: (isDirty: boolean) => void (app.isDirty = isDirty),
      requestAppConfirmation: (question: AppConfirmationRequest) => void (app.question = question),
    } as unknown as InfiniteCanvasWorkspaceProps;
    const canvas = createCanvasCore(createScriptedBridge(requests).api, props);
    const stops = [canvas.projects.start(), canvas.saving.start()];
    const close = (): void => {
      // `splice(0)` empties the list while handing it over, so a second `close` stops nothing
      // twice. A test may thus close a canvas itself before the hook below does.
      for (const stop of stops.splice(0)) stop();
    };
    // The hook needs a running test, so canvases can't be opened while a file is being collected.
    onTestFinished(close);
    return { ...canvas, close };
  }

  return { database, requests, app, openCanvas };
}

interface CanvasOptions {
  preferences?: Partial<InfiniteCanvasWorkspaceProps['canvasPreferences']>;
  /** Without one nothing is saved by itself. */
  autoSaveDelay?: number;
}
