/*
 * Checks that what a user has in the generation page (prompts, imported images, queues) comes back
 * after a logout or a new start, and that a paid order is not placed twice. The tests open pages
 * with scripted bridge calls and let successive pages share one in-memory map of records, which
 * plays the part of the library. A change in the store reaches the record some time later, so
 * tests wait for the record to hold it before they log out or close the page. The next page then
 * reads that record, and the test compares its state and orders with the first page's.
 */
import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import { afterEach, expect, test, vi } from 'vitest';
import { buildGenerationWorkspaceSnapshot } from '../../../renderer/page/generationWorkspaceSnapshot.ts';
import { writeLegacyWorkspaceSnapshot } from '../../../renderer/page/legacyWorkspaceSnapshot.ts';
import type { ImageQueueItem } from '../../../renderer/works/queueRecords.ts';
import type { GenerationJob, ProductShotRequest } from '../../../shared/records/generation.ts';
import { anna, ben, createImage, createJob, openTestPage } from '../../doubles/openTestPage.ts';

// One test below replaces the timers. Restoring them here, even after a failure, keeps the waits
// of the other tests running on real time.
afterEach(() => void vi.useRealTimers());

/** A library record for each user, as the main process keeps them. */
function createLibrary() {
  // The map outlives the pages, so a second page given the same script finds what the first one
  // wrote. Saving replaces the whole text of that user, and a user without a record reads as null.
  const records = new Map<string, string>();
  return {
    records,
    script: {
      getGenerationWorkspaceSnapshot: async (userId: string) => records.get(userId) ?? null,
      saveGenerationWorkspaceSnapshot: async (userId: string, text: string) => void records.set(userId, text),
    },
  };
}

test('each user finds the own workspace again', async () => {
  const library = createLibrary();
  const { page } = openTestPage({ ...library.script, generateProductShots: () => new Promise(() => {}) });
  const { store, session } = page;
  await vi.waitUntil(() => store.get().areImageCataloguesLoaded);
  store.set({ imagePrompt: '安娜的杯子', importedImages: [createImage()] });
  // Logging out only once the record holds the prompt keeps the test independent of whether a
  // logout itself stores pending work.
  await vi.waitUntil(() => library.records.get(anna.userId)?.includes('安娜的杯子'));

  await session.logoutSession();
  expect(store.get().imagePrompt).toBe('');
  await session.adoptSession(ben);
  await vi.waitUntil(() => library.records.has(ben.userId)); // also before any change
  store.set({ imagePrompt: '本的椅子' });
  await vi.waitUntil(() => library.records.get(ben.userId)?.includes('本的椅子'));
  // Both users work in the same page one after the other, so leftovers of the first in the store
  // would end up in the second's record and show here.
  expect(library.records.get(ben.userId)).not.toContain('安娜');

  await session.logoutSession();
  await session.adoptSession(anna);
  await vi.waitUntil(() => store.get().imagePrompt === '安娜的杯子');
  // Checked without another wait: prompt and images have to return together, not one after the
  // other.
  expect(store.get().importedImages).toHaveLength(1);
});

test('after a start in the middle, the running entry goes on with the same order, and the next one waits', async () => {
  const library = createLibrary();
  // Both pages push into this one array, so the key of the first start can be compared with the
  // key of the second.
  const keys: (string | undefined)[] = [];
  const generateProductShots: LensmoraApi['generateProductShots'] = ({ idempotencyKey }) => {
    keys.push(idempotencyKey);
    // The call never settles, so the first entry is still running when its page closes.
    return new Promise(() => {});
  };
  const first = openTestPage({ ...library.script, generateProductShots });
  const { store } = first.page;
  await vi.waitUntil(() => store.get().areImageCataloguesLoaded && store.get().wallet);
  const model = { imageProviderId: 'tovira-cloud', imageModelId: 'gpt-image-2' };
  store.set({ ...model, imagePrompt: '杯子', importedImages: [createImage()] });
  first.page.imageGeneration.enqueueImageConfiguration('queued');
  first.page.imageGeneration.enqueueImageConfiguration('queued');
  await vi.waitUntil(() => keys.length === 1);
  // No wait for a save stands between the order and the close. The second page can repeat the key
  // only if the entry and its order had been kept by then.
  first.close();

  const second = openTestPage({ ...library.script, generateProductShots });
  await vi.waitUntil(() => keys.length === 2);
  // An equal key marks the second call as a repeat of the same order. A new key would turn it into
  // a second order.
  expect(keys[1]).toBe(keys[0]);
  expect(second.page.store.get().imageQueue.map(({ status }) => status)).toEqual(['running', 'queued']);
});

test('what was ordered just before the end, unheard by the page, is not ordered again', async () => {
  const { records, script } = createLibrary();
  // With Promise<never> the same function fits both methods, though they resolve to different
  // types, because it never delivers a value.
  const hang = () => new Promise<never>(() => {});
  const first = openTestPage({ ...script, generateProductShots: hang, generateProductVideo: hang });
  const { store } = first.page;
  await vi.waitUntil(() => store.get().areImageCataloguesLoaded && records.has(anna.userId));
  const model = { imageProviderId: 'tovira-cloud', imageModelId: 'gpt-image-2' };
  store.set({ ...model, imagePrompt: '杯子', importedImages: [createImage()] });
  store.set({ videoPrompt: '镜头缓慢推近', firstFrames: [createImage()] });
  first.page.imageGeneration.enqueueImageConfiguration('queued');
  first.page.videoGeneration.enqueueVideoConfiguration('draft');
  const { videoQueue } = store.get();
  const filmOrder = { key: 'video-ui-film', price: 40 };
  // The video entry was added as a draft. Here it gets a queued status and an order with key and
  // price by hand, so that it starts like one whose price was accepted.
  store.set({ videoQueue: videoQueue.map((item) => ({ ...item, status: 'queued', order: filmOrder })) });
  // Counts in the stored text, not in the store: one running image entry and one running video
  // entry must be on record before the page goes away.
  await vi.waitUntil(() => records.get(anna.userId)?.match(/"status":"running"/g)?.length === 2);
  const { imageQueue, currentVideoRequestId } = store.get();
  first.close();

  const [{ order: wish, snapshot }] = imageQueue as [ImageQueueItem];
  // Builds a job as the history would list it, from the very request of the queued entry, so that
  // jobs made with it differ in id and key alone.
  const order = (jobId: string, idempotencyKey: string) =>
    createJob({ ...snapshot.request, idempotencyKey }, { id: jobId });
  const video = { ...order('video', currentVideoRequestId!), mediaType: 'video', results: [{ videoPath: '/a.webm' }] };
  // The first job has the same request as the image entry but a foreign key. Matching by content
  // would pick 'equal'; the expected 'pictures' shows that the key decides.
  const jobs = [order('equal', 'of a canvas'), order('pictures', wish!.key), video] as GenerationJob[];
  const { page } = openTestPage({ ...script, listHistory: async () => jobs });
  const listQueues = () => [...page.store.get().imageQueue, ...page.store.get().videoQueue];
  await vi.waitUntil(() => listQueues().length === 2 && listQueues().every(({ status }) => status === 'completed'));
  expect(listQueues().map(({ jobId }) => jobId)).toEqual(['pictures', 'video']);
});

test('a video that waited for the next start is stored as running before it is ordered', async () => {
  const { records, script } = createLibrary();
  const { page, close } = openTestPage(script);
  await vi.waitUntil(() => records.has(anna.userId));
  page.store.set({ videoPrompt: '镜头缓慢推近', firstFrames: [createImage()] });
  page.videoGeneration.enqueueVideoConfiguration('draft');
  const state = page.store.get();
  close();
  const videoQueue = state.videoQueue.map((item) => ({ ...item, status: 'queued' as const }));
  // Written after close(), so that the first page can no longer replace this hand-made record with
  // its own, where the entry is still a draft.
  records.set(anna.userId, JSON.stringify(buildGenerationWorkspaceSnapshot({ ...state, videoQueue })));

  const known: string[] = [];
  openTestPage({
    ...script,
    generateProductVideo: () => {
      // Reads the record at the moment of the order. Looking later would also pass if the running
      // status were stored only after the call.
      known.push(records.get(anna.userId)!);
      return new Promise(() => {});
    },
  });
  await vi.waitUntil(() => known.length === 1);
  expect(JSON.parse(known[0]!).video.queue).toMatchObject([{ status: 'running' }]);
});

test('the copy of a save that failed wins over the older record', async () => {
  const library = createLibrary();
  // An object rather than a plain script per page: flipping the flag makes saves fail in the
  // middle of the test and work again for the second page.
  const saving = { isBroken: false };
  const script = {
    ...library.script,
    saveGenerationWorkspaceSnapshot: async (userId: string, text: string) => {
      if (saving.isBroken) throw new Error('disk full');
      library.records.set(userId, text);
    },
  };
  const first = openTestPage(script);
  const { store } = first.page;
  await vi.waitUntil(() => store.get().areImageCataloguesLoaded);
  store.set({ imagePrompt: '旧的' });
  await vi.waitUntil(() => library.records.get(anna.userId)?.includes('旧的'));
  saving.isBroken = true;
  store.set({ imagePrompt: '新的' });
  await vi.waitUntil(() => store.get().toast.text.includes('已临时回退到浏览器存储'));
  // Taken after the message about the fallback to browser storage, which shows that the copy
  // exists, and before the page closes.
  const copies = Object.entries(localStorage) as [string, string][];
  first.close();

  saving.isBroken = false;
  const second = openTestPage({
    ...script,
    getGenerationWorkspaceSnapshot: async (userId) => library.records.get(userId) ?? null,
    // Without a session the second page starts with no user. That leaves time to put the copies
    // back before adoptSession brings in the user whose workspace is loaded.
    getSession: async () => null,
  });
  for (const [key, value] of copies) localStorage.setItem(key, value);
  await second.page.session.adoptSession(anna);
  // The newer text must also reach the library, so that the record there is no longer the outdated
  // one.
  await vi.waitUntil(() => library.records.get(anna.userId)?.includes('新的'));
  expect(second.page.store.get().imagePrompt).toBe('新的');
});

test('an entry that only the older copy knows as running is the same order', async () => {
  const { records, script } = createLibrary();
  const first = openTestPage(script);
  const { store } = first.page;
  await vi.waitUntil(() => store.get().areImageCataloguesLoaded && records.has(anna.userId));
  store.set({ imageProviderId: 'tovira-cloud', imageModelId: 'gpt-image-2', importedImages: [createImage()] });
  store.set({ imagePrompt: '杯子' });
  first.page.imageGeneration.enqueueImageConfiguration('draft');
  const state = store.get();
  first.close();
  // Both snapshots come from one state and differ in the status of the entries, so the entry has
  // the same id in the library and in the older copy.
  const withStatus = (status: 'queued' | 'running') =>
    buildGenerationWorkspaceSnapshot({ ...state, imageQueue: state.imageQueue.map((item) => ({ ...item, status })) });
  records.set(anna.userId, JSON.stringify(withStatus('queued')));

  const keys: (string | undefined)[] = [];
  const generateProductShots = async (request: ProductShotRequest) => {
    keys.push(request.idempotencyKey);
    return createJob(request);
  };
  const { page } = openTestPage({ ...script, getSession: async () => null, generateProductShots });
  // Has to be in place before adoptSession. The date makes this copy the older one, so it must not
  // win as a whole, yet its running status still counts.
  writeLegacyWorkspaceSnapshot(anna.userId, { ...withStatus('running'), savedAt: '2020' });
  await page.session.adoptSession(anna);
  await vi.waitUntil(() => page.store.get().imageQueue[0]?.status === 'completed');
  // One call, and its key is the id of the entry itself: the order is taken up under the key it
  // already had, not under a fresh one.
  expect(keys).toEqual([state.imageQueue[0]!.id]);
});

test('of a large workspace only what has changed travels, and all of it when the library holds another text', async () => {
  const saved: unknown[] = [];
  const { page } = openTestPage({
    saveGenerationWorkspaceSnapshot: async (_userId: string, content: unknown) => {
      saved.push(content);
      // The content is pushed before the error, so the refused third attempt counts as well. The
      // order is: first save, full text with the long prompt, the change alone (refused), full
      // text again.
      if (saved.length === 3) throw new Error('生成工作区快照已变化，需要完整保存。');
    },
  });
  await vi.waitUntil(() => saved.length === 1);
  page.store.set({ videoPrompt: '杯'.repeat(60_000) });
  await vi.waitUntil(() => saved.length === 2);
  page.store.set({ imagePrompt: '杯子' });
  await vi.waitUntil(() => saved.length === 4);
  // The change carries its value as JSON, hence the quotes inside the string. The first save is
  // cut off because it precedes the long prompt.
  expect(saved.slice(1)).toEqual([expect.any(String), expect.objectContaining({ text: '"杯子"' }), expect.any(String)]);
});

test('a record that cannot be read gives way only to new work', async () => {
  // Only these two timers are faked; promises go on as usual, and the async advance lets them run
  // between timers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const saved: string[] = [];
  const { page } = openTestPage({
    getGenerationWorkspaceSnapshot: async () => {
      throw new Error('database is locked');
    },
    saveGenerationWorkspaceSnapshot: async (_userId: string, text: string) => void saved.push(text),
  });
  await vi.advanceTimersByTimeAsync(3000);
  // Settings and a manual refresh are not new work, so they must not replace a record that may
  // still be intact behind the read error.
  page.store.set({ imageAspectRatio: '4:5', videoAudio: false });
  await page.session.manualRefresh();
  await vi.advanceTimersByTimeAsync(1000);
  expect(saved).toEqual([]);

  // A prompt is work that would be lost, so now a save is due, and exactly one within the second.
  page.store.set({ imagePrompt: '新的杯子' });
  await vi.advanceTimersByTimeAsync(1000);
  expect(saved).toEqual([expect.stringContaining('新的杯子')]);
});

test('the record stays small however much was made', () => {
  const { page } = openTestPage();
  const job = createJob({
    providerId: 'tovira-cloud',
    modelId: 'gpt-image-2',
    sourceImagePath: '',
    presetIds: ['custom'],
    fidelity: 'strict',
    outputCount: 1,
    aspectRatio: '1:1',
    exportFormat: 'png',
  });
  const results = Array.from({ length: 2000 }, (_, index) => ({ ...job.results[0]!, imagePath: `/made/${index}.png` }));
  // One dismissed path lies at the start of the 2000 results and one at the end. With 300 results
  // kept, the first path stays and the last goes together with its result.
  const dismissed = new Set(['/made/0.png', '/made/1999.png']);
  page.store.set({ imageResults: results, dismissedImagePaths: dismissed });
  const { image } = buildGenerationWorkspaceSnapshot(page.store.get());
  expect(image.sessionResults).toHaveLength(300);
  expect(image.dismissedResultPaths).toEqual(['/made/0.png']);
});

test('changed start-up defaults hold at the next start, once', async () => {
  const { records, script } = createLibrary();
  /** The next start of the app on the same computer. */
  const start = async () => {
    // The entries are copied before openTestPage runs, so settings kept in browser storage pass
    // from one start to the next, as the records do through the shared script.
    const opened = openTestPage(script, Object.fromEntries(Object.entries<string>(localStorage)));
    await vi.waitUntil(() => opened.page.store.get().areImageCataloguesLoaded && records.has(anna.userId));
    return opened;
  };
  const ratioAfter = (text: string) => vi.waitUntil(() => records.get(anna.userId)?.includes(text));
  const first = await start();
  first.page.store.set({ imageAspectRatio: '16:9', imagePrompt: '杯子' });
  first.page.settings.updateGenerationDefaults({ defaultAspectRatio: '4:5' });
  await ratioAfter('杯子');
  // Changing the default leaves the open workspace alone: it still shows 16:9 here and takes on
  // 4:5 at the next start.
  expect(first.page.store.get().imageAspectRatio).toBe('16:9');
  first.close();

  const second = await start();
  await vi.waitUntil(() => second.page.store.get().imagePrompt === '杯子');
  expect(second.page.store.get().imageAspectRatio).toBe('4:5');
  second.page.store.set({ imageAspectRatio: '16:9', imagePrompt: '椅子' });
  await ratioAfter('椅子');
  second.close();

  const third = await start();
  await vi.waitUntil(() => third.page.store.get().imagePrompt === '椅子');
  // The changed default was used up at the second start. The 16:9 chosen afterwards is newer than
  // it and has to survive the third.
  expect(third.page.store.get().imageAspectRatio).toBe('16:9');
});
