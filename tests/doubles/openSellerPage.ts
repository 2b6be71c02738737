/*
 * Runs the page's controllers without a browser, over the database, client and generation services
 * of a studio. A call of the page goes through a proxy to one of the scripted answers, and from
 * there to the real service. `openSellerPage` starts the page, waits until catalogues, wallet and
 * stored workspace have arrived, and then selects a photo and a model. The globals from
 * `createBareWindow` are returned, not installed, so the caller has to put them in place. After
 * `close` the bridge answers nothing more, while work already begun in the services goes on.
 */
import type { LensmoraApi } from '../../bridge/createLensmoraApi.ts';
import { createPage, type Page } from '../../renderer/app-shell/createPage.ts';
import type { SessionSummary } from '../../shared/records/account.ts';
import type { ImportedImage } from '../../shared/records/images.ts';
import { createGate } from './createGate.ts';
import type { Studio } from './openStudio.ts';

/** The page in place of a browser's: enough for its controllers. */
export function createBareWindow(): Record<string, unknown> {
  // Lives as long as this window object: two windows share no stored items.
  const items = new Map<string, string>();
  const page = Object.assign(new EventTarget(), { visibilityState: 'visible', hasFocus: () => true });
  return {
    window: new EventTarget(),
    document: page,
    // The callback is never run, so nothing that waits for a frame goes on.
    requestAnimationFrame: () => 0,
    localStorage: {
      // A missing key gives null, as in a browser, not undefined.
      getItem: (key: string) => items.get(key) ?? null,
      setItem: (key: string, text: string) => void items.set(key, text),
      removeItem: (key: string) => void items.delete(key),
    },
  };
}

export interface SellerPage {
  page: Page;
  /** Until all clicks are stored. */
  whenSaved: () => Promise<void>;
  close: () => void;
}

/** The controllers of the page over the real services, ready to order pictures of one photo. */
export async function openSellerPage({
  database,
  client,
  gates,
  images,
  cloudWork,
  ...studio
}: Studio): Promise<SellerPage> {
  const { userId, username } = studio;
  let isClosed = false;
  const loaded = createGate();
  // Already settled, so `whenSaved` doesn't hang when nothing has been stored. Later it is the
  // promise of the latest save.
  let saving = Promise.resolve();
  const answers: Partial<LensmoraApi> = {
    getSession: async () => ({ userId, username, accountId: '', createdAt: '' }) satisfies SessionSummary,
    resumeRememberedSession: async () => null,
    getGenerationWorkspaceSnapshot: async () => database.getGenerationWorkspaceSnapshot(userId),
    saveGenerationWorkspaceSnapshot: (_userId, text) => {
      loaded.open(); // the first time as soon as the stored workspace is there
      return (saving = database.saveGenerationWorkspaceSnapshot(userId, text as string));
    },
    listHistory: async () => {
      // Pending jobs are taken up when the page asks for its history; that is how a restarted
      // studio goes on with them.
      cloudWork.resumePendingCloudJobs(userId);
      // A copy, so that the page can't change the database's jobs by changing its own.
      return structuredClone(database.listJobs(userId));
    },
    getWallet: () => client.getWallet(),
    listManagedImageModels: () => client.listManagedImageModels(),
    listDomesticImageModels: () => client.listDomesticImageModels(),
    listManagedVideoModels: () => client.listManagedVideoModels(),
    quoteDomesticImageJob: (request) => client.quoteDomesticImageJob(request),
    quoteManagedVideoJob: (request) => client.quoteManagedVideoJob(request),
    generateProductVideo: (request) => gates.executeVideoRequest(request, userId),
    generateProductShots: (request) => gates.executeProductShotRequest(request, userId),
    cancelProductJob: (jobId) => images.cancel(jobId, userId).then(() => undefined),
  };
  const local: Record<string, unknown> = { platform: 'linux', toFileUrl: String };
  const bridge = new Proxy({} as LensmoraApi, {
    // Plain values come first, then subscriptions. Any name that starts with `on` gets a listener
    // that never hears anything, and an unsubscribe function that does nothing.
    get: (_target, name: string) => {
      if (name in local) return local[name];
      if (name.startsWith('on')) return () => () => undefined;
      // The answer is looked up when the method is read, `isClosed` when it is called. So a method
      // that the page took before `close` falls silent too.
      const answer = answers[name as keyof LensmoraApi] as ((...values: unknown[]) => unknown) | undefined;
      // Nobody waits for the rest, and nothing comes from a page that was killed.
      return (...values: unknown[]) => (answer && !isClosed ? answer(...values) : new Promise(() => {}));
    },
  });
  const page = createPage(bridge);
  const stop = page.start();
  // The first save may come before the catalogues or after them, so both are awaited. `loaded`
  // remembers that it was opened, and an early save isn't missed.
  await page.store.until(({ managedImageModels, wallet }) => managedImageModels.length > 0 && wallet !== null);
  await loaded.opened;
  const photo: ImportedImage = {
    sourceImagePath: studio.photo,
    originalPath: studio.photo,
    previewDataUrl: '',
    mimeType: 'image/png',
    sizeBytes: 1,
    dimensions: { width: 80, height: 100 },
  };
  // Both levels are spread, so one setting changes and the other preferences keep their loaded
  // values.
  const { preferences } = page.store.get();
  page.store.set({
    imageProviderId: 'tovira-cloud',
    imageModelId: 'gpt-image-2',
    imageAspectRatio: '4:5',
    importedImages: [photo],
    preferences: { ...preferences, generation: { ...preferences.generation, confirmBeforeGeneration: false } },
  });
  const close = (): void => {
    // Set before `stop`, so that calls made while stopping go unanswered as well.
    isClosed = true;
    stop();
  };
  // Reads `saving` at the moment of the call: a save that begins later isn't waited for.
  return { page, close, whenSaved: () => saving };
}
