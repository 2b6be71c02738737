/*
 * Joins a canvas workspace to the services of a studio without Electron between them. A call of
 * the canvas goes through the bridge to `invoke`, which finds the handler by its channel and runs
 * it against the studio's database, client and services. The way back is `emit`: workflow progress
 * and whatever a handler sends reach the listeners that the bridge registered for that channel.
 * Both directions copy their data. The canvas starts before it is handed out, and `close` has to
 * be called to detach it from a studio that lives on.
 */
import { createLensmoraApi } from '../../bridge/createLensmoraApi.ts';
import type { CanvasAssetCleanup } from '../../main/canvas/CanvasAssetCleanup.ts';
import { createCanvasHandlers } from '../../main/handlers/canvasHandlers.ts';
import { createCanvasWorkflowHandlers } from '../../main/handlers/canvasWorkflowHandlers.ts';
import { createGenerationHandlers } from '../../main/handlers/generationHandlers.ts';
import { createHistoryHandlers } from '../../main/handlers/historyHandlers.ts';
import type { RequestContext } from '../../main/handlers/IpcHandlers.ts';
import { createPromptHandlers } from '../../main/handlers/promptHandlers.ts';
import { PromptRequests } from '../../main/cloud/prompts/PromptRequests.ts';
import { RunningExports } from '../../main/export/RunningExports.ts';
import type { AccountService } from '../../main/account/AccountService.ts';
import type { RecycleBin } from '../../main/storage/RecycleBin.ts';
import { ImageService } from '../../main/images/ImageService.ts';
import { type CanvasWorkspace, createCanvasWorkspace } from '../../renderer/infinite-canvas/createCanvasWorkspace.ts';
import { ipcChannels } from '../../shared/ipcChannels.ts';
import { createCanvasProps } from './createCanvasProps.ts';
import type { Studio } from './openStudio.ts';

export interface OpenCanvas extends CanvasWorkspace {
  /** What the user picks in the next file dialog. */
  picked: string[];
  /** The notifications of the system. */
  notices: string[];
  /**
   * Stops the canvas and takes its listener off the studio's reports; the studio itself stays
   * open.
   */
  close: () => void;
}

/** The infinite canvas without its looks, over the real main process of a studio. */
export async function openCanvas(studio: Studio): Promise<OpenCanvas> {
  const { client, database, images, videos, gates, canvasAssets, userId, folder } = studio;
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  // Each listener gets a copy of its own, so none can change what another one or the sender holds.
  // A channel without listeners drops the payload.
  const emit = (channel: string, payload: unknown): void =>
    listeners.get(channel)?.forEach((listener) => listener(structuredClone(payload)));
  const accountService = {
    getSession: () => ({ userId }),
    requireSession: () => ({ userId }),
  } as unknown as AccountService;
  const services = { accountService, productShotService: images, videoGenerationService: videos };
  // Kept under a name because `off` in `close` must be given the very function that `on` was
  // given.
  const tellProgress = (progress: unknown): void => emit(ipcChannels.canvasRunnerProgress, progress);
  studio.reports.on('workflow', tellProgress);
  const imageService = new ImageService(folder);
  // The handler of 'image:select-many' reads this same array at each call. A test therefore has to
  // fill it in place; putting another array on the returned object would change nothing.
  const picked: string[] = [];
  // Handlers by channel. Where two entries share a channel, the later one wins, so the ones
  // written out at the end take precedence over the spread groups.
  const handlers: Record<string, (context: RequestContext, ...args: never[]) => unknown> = {
    ...createGenerationHandlers({ ...services, generationGates: gates }),
    ...createPromptHandlers({ backendClient: client, promptRequests: new PromptRequests() }),
    ...createCanvasWorkflowHandlers({ canvasWorkflowRunner: studio.workflows, showFolderDialog: async () => folder }),
    ...createCanvasHandlers({
      database,
      canvasAssetService: canvasAssets,
      canvasAiEditService: studio.canvasEdits,
      canvasAssetCleanup: {} as unknown as CanvasAssetCleanup,
      canvasWorkflowRunner: studio.workflows,
      cloudWork: { queueCloudLibrarySync: () => {} },
      runningExports: new RunningExports(),
    }),
    ...createHistoryHandlers({
      database,
      recycleBin: {} as unknown as RecycleBin,
      cloudWork: { queueCloudLibrarySync: () => {}, resumePendingCloudJobs: () => {} },
    }),
    'models:list-images': () => client.listManagedImageModels(),
    'models:list-domestic-images': () => client.listDomesticImageModels(),
    'models:list-videos': () => client.listManagedVideoModels(),
    'image:import': (_context, path: string) => imageService.importImage(path),
    'image:select-many': () => Promise.all(picked.map((path) => imageService.importImage(path))),
  };
  // What a handler sends to its caller ends at the same listeners as the workflow progress.
  const context = { userId, sender: { destroyed: false, send: emit } } as unknown as RequestContext;
  const bridge = createLensmoraApi({
    platform: 'linux',
    // Arguments and answer are cloned as between two processes: the page never shares an object
    // with the services, and a value that cannot be cloned, such as a function, fails here too. An
    // unknown channel rejects the call with its name.
    invoke: async (channel, ...args) => {
      const handler = handlers[channel];
      if (!handler) throw new Error(`Nobody answers ${channel}.`);
      return structuredClone(await handler(context, ...(structuredClone(args) as never[])));
    },
    on: (channel, listener) => {
      const known = listeners.get(channel) ?? new Set();
      // `add` returns the set itself, so the stored set is the one from which the returned
      // function later deletes.
      listeners.set(channel, known.add(listener));
      return () => known.delete(listener);
    },
    getPathForFile: () => '',
  });

  const notices: string[] = [];
  const readCatalogues = async () => ({
    managedImageModels: await client.listManagedImageModels(),
    domesticImageModels: await client.listDomesticImageModels(),
    managedVideoModels: await client.listManagedVideoModels(),
    promptServiceConfig: await client.getPromptServiceConfig(),
  });
  const props = createCanvasProps({
    ...(await readCatalogues()),
    // `canvas` is declared further down. The await before its use lets that declaration run first,
    // even if a refresh were asked for at once. When a catalogue can't be read, the empty object
    // leaves the props as they were.
    onRefreshStatus: async () => {
      const catalogues = await readCatalogues().catch(() => ({})); // the test may be over
      canvas.store.set((state) => ({ props: { ...state.props, ...catalogues } }));
    },
    onTaskSystemNotification: (_category, _id, title) => void notices.push(title),
  });
  const canvas = createCanvasWorkspace({ ...bridge }, props); // a copy can be spied on
  // It is on the screen, below no dialog.
  canvas.elements.stage = { getBoundingClientRect: () => ({}), closest: () => null } as unknown as HTMLElement;
  // `start` gives back the function that stops the part; `close` calls these in the order in which
  // they were added.
  const stops = [canvas.runner, canvas.runs].map((part) => part.start());
  stops.push(() => studio.reports.off('workflow', tellProgress));
  return { ...canvas, picked, notices, close: () => stops.forEach((stop) => stop()) };
}
