/*
 * Drives the image generation queue of a test page through its public actions and checks what the
 * store then holds. Most tests open a workspace whose bridge leaves each generation pending, wait
 * until the order has reached it, send progress reports or change the history, and then let the
 * order end. The queue starts work asynchronously, so a test waits for `generations` to grow
 * before it reads a request, reports on it or finishes it. `statuses` condenses the queue into a
 * list that shows both the state and the place of its entries. Expectations that follow an action
 * without a wait also demand that the store changes at once.
 */
import { expect, test, vi } from 'vitest';
import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import type { Page } from '../../../renderer/app-shell/createPage.ts';
import { findImageObstacle, findRetriedJob } from '../../../renderer/workspaces/deriveImageWorkspace.ts';
import { hasUnfinishedItems } from '../../../renderer/works/generationQueue.ts';
import type { ImageQueueItem } from '../../../renderer/works/queueRecords.ts';
import { ObstacleError } from '../../../shared/obstacles.ts';
import type { ImageGenerationJob, ProductShotRequest } from '../../../shared/records/generation.ts';
import type { WalletSummary } from '../../../shared/records/wallet.ts';
import { anna, ben, createImage, createJob, openTestPage } from '../../doubles/openTestPage.ts';

/** A page ready to generate. Each generation waits until the test lets it end. */
async function openWorkspace(script: Parameters<typeof openTestPage>[0] = {}) {
  // Filled in the order in which the bridge is called, so `generations[1]` exists only once a
  // second order has really been sent. A click alone adds nothing here.
  const generations: { request: ProductShotRequest; finish: (change?: Partial<ImageGenerationJob>) => void }[] = [];
  const opened = openTestPage({
    generateProductShots: (request) =>
      new Promise((resolve) => {
        // The answer is built from the request that came in, and `change` is laid over it.
        // `finish()` gives the default job, while `finish({ status: 'failed', results: [] })`
        // gives a failed one without pictures.
        generations.push({ request, finish: (change) => resolve(createJob(request, change)) });
      }),
    cancelProductJob: async () => {},
    ...script,
  });
  // The script is spread last and replaces the defaults. A test that brings its own
  // `generateProductShots` therefore gets an empty `generations`, and must not call `report`,
  // which reads the newest entry.
  const { store } = opened.page;
  // The page loads by itself after opening. Waiting for the catalogues and the wallet means that
  // the values below are laid over a loaded page, and that the preferences spread there are the
  // loaded ones.
  await vi.waitUntil(() => store.get().areImageCataloguesLoaded && store.get().wallet);
  store.set({
    imageProviderId: 'tovira-cloud',
    imageModelId: 'gpt-image-2',
    imagePrompt: '窗边的保温杯',
    importedImages: [createImage()],
    preferences: {
      ...store.get().preferences,
      generation: { ...store.get().preferences.generation, confirmBeforeGeneration: false },
    },
  });
  /** Of the job that the newest order has made. */
  const report = (jobId: string, status: 'running' | 'canceled' = 'running', obstacle?: 'cloud'): void => {
    // Looked up at the time of the report, not when the workspace opens. Once a second order has
    // been sent, a report carries the key of the second, even if it names the job of the first.
    const requestId = generations.at(-1)!.request.idempotencyKey;
    const progress = { jobId, presetId: 'custom', status, message: '', requestId };
    // The field is added only when an obstacle is given, so a report without one has no `obstacle`
    // key at all.
    opened.bridge.emit('onGenerationProgress', { ...progress, ...(obstacle && { obstacle }) });
  };
  return { ...opened, generations, report };
}

const statuses = ({ store }: Page): string[] => store.get().imageQueue.map(({ status }) => status);

test('a second click waits its turn with its own parameters, and for nothing else', async () => {
  // This promise never settles. An order that waited for the prompt service would never reach the
  // bridge, and the wait two lines below would time out.
  const { page, generations } = await openWorkspace({ getPromptServiceConfig: () => new Promise(() => {}) });
  page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  page.imageInputs.setImagePrompt('夜里的保温杯');
  page.imageGeneration.requestImageGeneration();
  // Typed after both clicks, so this text may turn up in neither request. It shows that each entry
  // keeps the parameters of its own click instead of reading the field when it starts.
  page.imageInputs.setImagePrompt('还没有想好');
  expect(statuses(page)).toEqual(['running', 'queued']);

  // The second order may reach the bridge only after the first has ended, which is why the test
  // finishes them one by one.
  generations[0]!.finish();
  await vi.waitUntil(() => generations.length === 2);
  generations[1]!.finish();
  await vi.waitUntil(() => statuses(page).every((status) => status === 'completed'));
  expect(generations.map(({ request }) => request.productBrief)).toEqual(['窗边的保温杯', '夜里的保温杯']);
  expect(page.store.get().imageResults).toHaveLength(2);
});

test('reports of jobs that this page did not start leave the running entry alone', async () => {
  const { page, bridge, generations, report } = await openWorkspace();
  page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  // Differs from the running order only in its key and job id, so nothing but those can tell the
  // two apart.
  const resumed = createJob({ ...generations[0]!.request, idempotencyKey: 'before-reload' }, { id: 'foreign' });
  page.store.set({ historyJobs: [resumed] });
  const reportForeign = (): void => {
    // One report has no key, the other has the key of a job that the history knows. Neither
    // belongs to the running entry, and both say `canceled`, which would end the entry if it were
    // taken for its own.
    for (const requestId of [undefined, 'before-reload']) {
      const foreign = { jobId: 'foreign', presetId: 'custom', status: 'canceled', message: '', requestId } as const;
      bridge.emit('onGenerationProgress', foreign);
    }
  };
  // Sent twice on purpose: here the entry has no job id yet and could adopt a wrong one, and after
  // `report('own')` it has one that could be replaced.
  reportForeign();
  report('own');
  reportForeign();
  expect(page.store.get().currentImageJobId).toBe('own');
  expect(statuses(page)).toEqual(['running']);

  await page.imageGeneration.cancelImageGeneration();
  expect(bridge.calls).toContainEqual(['cancelProductJob', 'own']);
  // The job ends as `failed`, yet the entry has to end as `canceled`, because the user had asked
  // for that before the answer came.
  generations[0]!.finish({ id: 'own', status: 'failed', results: [] });
  await vi.waitUntil(() => !page.store.get().isGeneratingImages);
  expect(statuses(page)).toEqual(['canceled']);
});

test('the page says why an order has not been taken yet, until it is', async () => {
  const { page, generations, report } = await openWorkspace();
  page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  // The order of the two reports matters. The first sets the obstacle and the second, still
  // `running` but without one, has to clear it, which gives `['cloud', null]`.
  const obstacles = (['cloud', undefined] as const).map((obstacle) => {
    report('a', 'running', obstacle);
    return findImageObstacle(page.store.get());
  });
  expect(obstacles).toEqual(['cloud', null]);
  generations[0]!.finish();
});

test('a cancel that is answered late spares the entry that has begun meanwhile', async () => {
  // Does nothing until the bridge is asked to cancel; that call puts the real resolver in its
  // place.
  let answer = (): void => {};
  const cancelProductJob = () => new Promise<void>((resolve) => (answer = resolve));
  const { page, generations, report } = await openWorkspace({ cancelProductJob });
  page.imageGeneration.requestImageGeneration();
  page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  report('a');
  // Not awaited, since the promise stays open until `answer()`. Meanwhile job `a` completes and
  // the second entry starts.
  const canceling = page.imageGeneration.cancelImageGeneration();
  generations[0]!.finish({ id: 'a' });
  await vi.waitUntil(() => generations.length === 2);
  // The cancel resumes while another entry is the running one. If it then ended whatever is
  // running instead of the job it was meant for, the second entry would be lost.
  answer();
  await canceling;
  expect(statuses(page)).toEqual(['completed', 'running']);
  generations[1]!.finish();
});

test('a cancel that was not taken is told, and the entry goes on', async () => {
  const { page, generations, report } = await openWorkspace({
    cancelProductJob: () => Promise.reject(new Error('磁盘已满')),
  });
  page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  report('a');
  // The bridge rejects, but this await does not throw: the page turns the failure into a warning
  // and leaves the entry `running`.
  await page.imageGeneration.cancelImageGeneration();
  expect(page.store.get().toast).toMatchObject({ text: expect.stringContaining('取消请求暂未完成'), tone: 'warn' });
  expect(statuses(page)).toEqual(['running']);
  generations[0]!.finish();
});

test('no template looks at work once its order has been stopped', async () => {
  const jobs: ImageGenerationJob[] = [];
  // Hands out a copy each time, so a job pushed later reaches the page only when it asks for the
  // history again.
  const { page, generations, report } = await openWorkspace({ listHistory: async () => [...jobs] });
  page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  report('a', 'running', 'cloud');
  // Entered before the cancel, so that a look into the history from then on finds the job already
  // stopped.
  jobs.push(createJob(generations[0]!.request, { id: 'a', status: 'canceled', results: [] }));
  await page.imageGeneration.cancelImageGeneration();
  // A report that comes after the stop must not bring the template's progress back, so the
  // progress has to stay empty.
  report('a', 'canceled');
  expect(statuses(page)).toEqual(['canceled']);
  expect(page.store.get().templateProgress).toEqual({});
});

test('a cancelled entry that is ordered again is not ended by its former run', async () => {
  const { page, generations, report } = await openWorkspace();
  page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  // The report alone ends the entry. The promise of its first run is still open, and that is what
  // the rest of the test depends on.
  report('a', 'canceled');
  expect(statuses(page)).toEqual(['canceled']);
  page.imageGeneration.retryQueueItem(page.store.get().imageQueue[0]!.id);
  // Only now does the first run answer, with `canceled`, although the same entry has been ordered
  // again. The answer has to be matched to its run and not just to the entry, or the new order
  // would end here.
  generations[0]!.finish({ id: 'a', status: 'canceled', results: [] });
  await vi.waitUntil(() => generations.length === 2);
  generations[1]!.finish();
  await vi.waitUntil(() => statuses(page)[0] === 'completed');
});

test.each(['completed', 'canceled'] as const)(
  'an entry whose pictures came after all is not cancelled (its job: %s)',
  async (status) => {
    const { page, generations, report } = await openWorkspace();
    const { imageGeneration, store } = page;
    imageGeneration.requestImageGeneration();
    await vi.waitUntil(() => generations.length === 1);
    report('a', 'canceled');
    // In both cases the job brings its picture. The picture counts for more than the earlier
    // report and the status of the job, so even `canceled` turns the entry into `completed`.
    generations[0]!.finish({ id: 'a', status });
    await vi.waitUntil(() => store.get().imageResults.length === 1);
    expect(statuses(page)).toEqual(['completed']);
  },
);

/** Of a job whose cancel the cloud has not confirmed: it may have been made already. */
const stopping = { id: 'a', status: 'running', cancelRequestedAt: '2026-01-01T00:00:00Z' } as const;

test('a stop that the cloud has not confirmed holds nobody up, and what was made nevertheless comes', async () => {
  const jobs: ImageGenerationJob[] = [];
  const { page, generations, report } = await openWorkspace({ listHistory: async () => [...jobs] });
  const { imageGeneration, store } = page;
  for (let count = 0; count < 2; count += 1) imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  report('a');
  // Keeps the first request at hand, because `generations` grows during the test while the history
  // has to go on describing the first order.
  const [{ request }] = generations as [(typeof generations)[0]];
  // The job still says `running` and carries the time of the cancel request, so the page can tell
  // that a stop was asked for but is not confirmed.
  jobs.push(createJob(request, { ...stopping, results: [] }));
  await imageGeneration.cancelImageGeneration();
  // The first entry counts as cancelled at once and frees its place for the second, although the
  // promise of the first generation has never been answered.
  expect(statuses(page)).toEqual(['canceled', 'running']);
  await vi.waitUntil(() => generations.length === 2);
  // The retry has no effect yet. The former job may still deliver, so a new order could make the
  // same pictures twice.
  imageGeneration.retryQueueItem(store.get().imageQueue[0]!.id);
  expect(statuses(page)).toEqual(['canceled', 'running']);

  // The same job id now comes with pictures. Loading the history has to complete the cancelled
  // entry and must not disturb the one that is running.
  jobs[0] = createJob(request, { id: 'a' });
  await page.status.loadHistory();
  expect(statuses(page)).toEqual(['completed', 'running']);
  expect(store.get().imageResults).toHaveLength(1);
  generations[1]!.finish();
});

test.each(['session', 'line', 'cloud', 'disk'] as const)(
  'an entry that meets an obstacle (%s) waits with the others, and goes on with the same order',
  async (obstacle) => {
    let isInTheWay = false;
    // Reads the flag at each call, so the same bridge refuses first and works later without being
    // opened again.
    const pass = async (): Promise<void> => {
      if (isInTheWay) throw new ObstacleError(obstacle, '不行');
    };
    // A set, so that another attempt under the same key adds nothing. A new key for an attempt
    // would make it longer than the queue.
    const keys = new Set<string | undefined>();
    // For `disk` the saving of the workspace fails, for the other three the wallet does. In all
    // four cases the generation itself is refused as well while the flag is set.
    const { page } = await openWorkspace({
      generateProductShots: async (request) => {
        keys.add(request.idempotencyKey);
        await pass();
        return createJob(request);
      },
      ...(obstacle === 'disk'
        ? { saveGenerationWorkspaceSnapshot: pass }
        : { getWallet: () => pass().then(() => ({ availableCents: 1000 }) as never) }),
    });
    const { store, imageGeneration } = page;
    // Set only after opening, which waits for the wallet. With the flag set earlier, `getWallet`
    // would reject and the workspace would never count as ready.
    isInTheWay = true;
    for (let count = 0; count < 2; count += 1) imageGeneration.requestImageGeneration();
    // Waits until nothing is being generated any more, because the entry that met the obstacle
    // first has to go back to `queued`. An obstacle is no failure, so no failure card may appear
    // either.
    await vi.waitUntil(() => store.get().obstacle === obstacle && !store.get().isGeneratingImages);
    expect(statuses(page)).toEqual(['queued', 'queued']);
    expect(store.get().imageFailures).toEqual([]);

    isInTheWay = false;
    // The browser's event for a restored connection makes the queue try again, also where the
    // obstacle was not the line.
    window.dispatchEvent(new Event('online'));
    await vi.waitUntil(() => statuses(page).every((status) => status === 'completed'));
    // Two entries must give exactly two keys, in the order of the queue, counting the refused
    // attempts and the successful ones together.
    expect([...keys]).toEqual(store.get().imageQueue.map(({ order }) => order?.key));
  },
);

test('an entry that nothing could ever make ends, and one that is always refused lets the others go first', async () => {
  // The kind of error decides. A plain `Error` ends its entry as `failed`, while an
  // `ObstacleError` of the kind `cloud` leaves it waiting for another attempt.
  const refusals: Record<string, Error> = {
    错: new Error('内容未通过审核'),
    坏: new ObstacleError('cloud', '云端服务暂时不可用'),
  };
  const { page } = await openWorkspace({
    generateProductShots: async (request) => {
      const refusal = refusals[request.productBrief!];
      if (refusal) throw refusal;
      return createJob(request);
    },
  });
  // The entry that is always refused comes first, so the other two can end only if the queue lets
  // them pass it.
  for (const text of ['坏', '错', '好']) {
    page.imageInputs.setImagePrompt(text);
    page.imageGeneration.requestImageGeneration();
  }
  await vi.waitUntil(() => statuses(page).at(-1) === 'completed');
  expect(statuses(page).slice(1)).toEqual(['failed', 'completed']);
  // This entry is tried again and again, so the moment of the look decides whether it is waiting
  // or running. Both are right; only an end would be wrong.
  expect(['queued', 'running']).toContain(statuses(page)[0]);
});

test('one click orders again what has lacked credits, and nothing else', async () => {
  const jobs: ImageGenerationJob[] = [];
  let hasCredits = false;
  const { page, bridge } = await openWorkspace({
    listHistory: async () => jobs,
    generateProductShots: async (request) => {
      if (hasCredits) return createJob(request);
      // Counted before the job is stored, so the two refused orders become `refused 0` and
      // `refused 1`.
      const id = `refused ${jobs.length}`;
      const progress = { jobId: id, presetId: 'custom', message: '', requestId: request.idempotencyKey };
      // The report comes before the refusal, so the entry is tied to a job that then stands in the
      // history as `failed`.
      bridge.emit('onGenerationProgress', { ...progress, status: 'running' });
      jobs.push({ ...createJob(request, { id }), status: 'failed', results: [] });
      throw new ObstacleError('credits', '积分余额不足');
    },
  });
  const { imageGeneration, store } = page;
  // The draft stands first and has to remain one to the end, which shows that neither a refusal
  // nor the retry of unpaid entries touches it.
  imageGeneration.enqueueImageConfiguration('draft');
  for (let count = 0; count < 2; count += 1) imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => statuses(page).join() === 'draft,failed,failed');
  expect(store.get().imageQueue[1]!.errorMessage).toBe('积分余额不足');
  // The draft is left out by `slice(1)`. Entries refused for lack of credits have ended and must
  // not count as work that is still to come.
  expect(hasUnfinishedItems(store.get().imageQueue.slice(1), jobs)).toBe(false);

  hasCredits = true;
  // Clearing comes before the retry on purpose: entries that lacked credits have to survive it, or
  // there would be nothing left to order again.
  imageGeneration.clearFinishedItems();
  imageGeneration.retryUnpaidItems();
  await vi.waitUntil(() => statuses(page).join() === 'draft,completed,completed');
});

/** Two entries that wait for the cloud, which is making what they have ordered. */
async function openCutOff(script: Parameters<typeof openTestPage>[0] = {}) {
  const jobs: ImageGenerationJob[] = [];
  const opened = await openWorkspace({ listHistory: async () => jobs, ...script });
  const { store, imageGeneration } = opened.page;
  // Set before the two clicks, so both entries stay `queued` and nothing is sent until a test
  // takes the obstacle away.
  store.set({ obstacle: 'line' });
  for (let count = 0; count < 2; count += 1) imageGeneration.requestImageGeneration();
  // Earlier versions ordered under other keys.
  const items = store.get().imageQueue.map((item, index) => ({ ...item, jobId: `job ${index}` }));
  store.set({ imageQueue: items });
  for (const { jobId, snapshot } of items) {
    // The key differs from the one that the entry itself holds, for example `key of job 0` for the
    // first. A test can thus see whether the order goes on from the stored job or starts anew from
    // the entry.
    const request = { ...snapshot.request, idempotencyKey: `key of ${jobId}` };
    jobs.push({ ...createJob(request, { id: jobId }), status: 'running', results: [] });
  }
  // The array is copied, but the jobs in it are the same objects that `jobs` returns to the test.
  store.set({ historyJobs: [...jobs] });
  return { ...opened, jobs, items: items as [ImageQueueItem, ImageQueueItem] };
}

test('an order that was cut off goes on as it was placed, and can be cancelled', async () => {
  const { page, generations, jobs } = await openCutOff();
  page.store.set({ obstacle: null });
  await vi.waitUntil(() => generations.length === 1);
  // Compares the whole request, key included: `key of job 0` has to be sent, not the key of the
  // waiting entry.
  expect(generations[0]!.request).toEqual(jobs[0]!.request);
  // No progress has been reported here. The job id is known from the entry itself, so a cancel
  // could name the job right away.
  expect(page.store.get().currentImageJobId).toBe(jobs[0]!.id);
  generations[0]!.finish();
});

test('an order that was stored without its key goes on under the name of its job', async () => {
  const { page, generations, jobs } = await openCutOff();
  // Changes the job object itself, so both the list from the bridge and the history set below lack
  // the key.
  delete jobs[0]!.request.idempotencyKey;
  page.store.set({ historyJobs: [...jobs], obstacle: null });
  await vi.waitUntil(() => generations.length === 1);
  // Without a stored key the job id takes its place, here `job 0`.
  expect(generations[0]!.request.idempotencyKey).toBe(jobs[0]!.id);
  generations[0]!.finish();
});

test('pictures that come while their entry waits are pictures like all others', async () => {
  // Never settles, so the mock only counts calls. Both exports have to be started although the
  // first is never answered.
  const exportImages = vi.fn<LensmoraApi['exportImages']>(() => new Promise(() => {}));
  const { page, jobs } = await openCutOff({ exportImages });
  const { store } = page;
  const { preferences } = store.get();
  // The finished jobs come through the history while the obstacle still stands. The entries have
  // to complete from there at once, without a new order.
  store.set({
    preferences: { ...preferences, export: { ...preferences.export, autoExportAfterGeneration: true } },
    historyJobs: jobs.map(({ request, id }) => createJob(request, { id })),
  });
  expect(statuses(page)).toEqual(['completed', 'completed']);
  expect(store.get().imageResults).toHaveLength(2);
  await vi.waitUntil(() => exportImages.mock.calls.length === 2);
});

test('pictures that have come are shown once, while others of the same order are still to come', async () => {
  const { page, jobs } = await openCutOff();
  const [first, second] = jobs as [ImageGenerationJob, ImageGenerationJob];
  const { results } = createJob(first.request, { id: first.id });
  // The first job has pictures but is still `running`, so they are shown while its entry goes on
  // waiting.
  page.store.set({ historyJobs: [{ ...first, results }, second] });
  expect(statuses(page)).toEqual(['queued', 'queued']);
  expect(page.store.get().imageResults).toEqual(results);
  // The page's results are emptied before the same pictures come again with the final status. The
  // entry ends as `partial`, but pictures that were shown before must not return.
  page.store.set({ imageResults: [], historyJobs: [{ ...first, results, status: 'partial' }, second] });
  expect(statuses(page)).toEqual(['partial', 'queued']);
  expect(page.store.get().imageResults).toEqual([]);
});

test('an order that was cut off stops when its entry goes or becomes another', async () => {
  const { page, bridge, items } = await openCutOff();
  const { imageGeneration } = page;
  const [removed, edited] = items;
  // Job ids in the order in which the bridge was asked to cancel them.
  const listStops = () => bridge.calls.filter(([name]) => name === 'cancelProductJob').map(([, jobId]) => jobId);
  imageGeneration.removeImageQueueItem(removed.id);
  await vi.waitUntil(() => listStops().length === 1);
  // Opening the entry and saving it as a draft both happen before the next wait, so the test
  // requires one stop for the change but does not fix which of the two calls sends it.
  imageGeneration.editImageQueueItem(edited.id);
  imageGeneration.enqueueImageConfiguration('draft');
  await vi.waitUntil(() => listStops().length === 2);
  expect(listStops()).toEqual([removed.jobId, edited.jobId]);
});

test('what one user was still ordering is not ordered for the next', async () => {
  let answerSaves = (): void => {};
  // All saves share this promise, which stays open until the user has changed and the next one has
  // ordered. Whatever waits for a save resumes only on the page of the second user.
  const saved = new Promise<void>((resolve) => (answerSaves = resolve));
  const { page, generations } = await openWorkspace({ saveGenerationWorkspaceSnapshot: () => saved });
  page.imageGeneration.requestImageGeneration();
  page.session.resetUserState();
  await page.session.adoptSession(ben);
  page.store.set({ imagePrompt: '本的椅子', importedImages: [createImage()] });
  page.imageGeneration.requestImageGeneration();
  // Releases both users' saves at once. An order left over from the first user would now arrive
  // first and carry the prompt about the cup.
  answerSaves();
  await vi.waitUntil(() => generations.length > 0);
  expect(generations[0]!.request.productBrief).toBe('本的椅子');
  generations[0]!.finish();
});

test('whoever signs out and in again finds their order under way, not failed', async () => {
  let stored = '';
  const { page, generations } = await openWorkspace({
    // Keeps only the latest text, as a disk would; `void` makes the function return nothing.
    // Before the first save the reader below gets `null`.
    saveGenerationWorkspaceSnapshot: async (_userId: string, text: string) => void (stored = text),
    getGenerationWorkspaceSnapshot: async () => stored || null,
  });
  page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1); // and is not answered
  page.session.resetUserState();
  await page.session.adoptSession(anna);
  await vi.waitUntil(() => generations.length === 2);
  expect(statuses(page)).toEqual(['running']);
  // The restored entry is sent a second time under its old key, which marks both calls as one and
  // the same order.
  expect(generations[1]!.request.idempotencyKey).toBe(generations[0]!.request.idempotencyKey);

  // Both calls are answered with the same job. Its picture has to be shown once, although it
  // arrives twice.
  generations[0]!.finish({ id: 'a' });
  generations[1]!.finish({ id: 'a' });
  await vi.waitUntil(() => statuses(page)[0] === 'completed');
  expect(page.store.get().imageResults).toHaveLength(1);
});

/**
 * Can be retried as it stands. Tests about a refusal override `retryable` with `false`, which
 * means that the order has to be changed first.
 */
const failure = { providerId: 'tovira-cloud', presetId: 'custom', code: 'x', message: '没有结果', retryable: true };

test('a retry orders only what is missing, whatever the page still shows, and is an entry like all others', async () => {
  const exportImages = vi.fn<LensmoraApi['exportImages']>(() => new Promise(() => {}));
  const { page, generations } = await openWorkspace({ exportImages });
  const { store, imageGeneration, deletion } = page;
  page.imageInputs.selectOutputCount(3);
  imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  const { results } = createJob(generations[0]!.request);
  // Two of the three pictures, with ids and paths of their own, so that one of them can be removed
  // without the other.
  const made = ['a', 'b'].map((name) => ({ ...results[0]!, resultId: name, imagePath: `/${name}.png` }));
  generations[0]!.finish({ id: 'first', status: 'partial', results: made, errors: [failure] });
  await vi.waitUntil(() => statuses(page)[0] === 'partial');
  // Leaves one picture on the page, although two were made. The retry has to count what the job
  // delivered: 3 - 2 = 1 is missing, not 3 - 1 = 2.
  deletion.removeFromSessionResults({ mediaType: 'image', resultPath: '/a.png', title: '', detail: '' });

  const { preferences } = store.get();
  // Switched on only after the first order has ended, so the single export expected below belongs
  // to the retry.
  store.set({ preferences: { ...preferences, export: { ...preferences.export, autoExportAfterGeneration: true } } });
  // Two presses must make one new entry. The first takes the failure up, and the second finds
  // nothing left to order.
  for (let press = 0; press < 2; press += 1) imageGeneration.retryFailedTemplates(store.get().activeImageJob);
  await vi.waitUntil(() => generations.length === 2);
  // The capability follows the new count: one missing picture is ordered as a single one, although
  // the order it comes from was a batch.
  expect(generations.map(({ request }) => [request.outputCount, request.generationCapability])).toEqual([
    [3, 'image_to_image_batch'],
    [1, 'image_to_image_single'],
  ]);
  expect(store.get().imageFailures).toEqual([]);
  expect(store.get().imageQueue[1]!.order?.price).toBe(8);
  generations[1]!.finish();
  await vi.waitUntil(() => exportImages.mock.calls.length === 1);
  expect(statuses(page)).toEqual(['partial', 'completed']);
});

test('a failed entry is ordered again once, from its card or from the queue', async () => {
  const { page, generations } = await openWorkspace();
  const { store, imageGeneration } = page;
  imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  generations[0]!.finish({ status: 'failed', results: [], errors: [failure] });
  await vi.waitUntil(() => store.get().imageFailures.length === 1);
  // The card and the queue lead to the same entry. The first call sets it running, so the second
  // must neither start it again nor add another.
  imageGeneration.retryFailedTemplates(store.get().imageFailures[0]!.job);
  imageGeneration.retryQueueItem(store.get().imageQueue[0]!.id);
  expect(statuses(page)).toEqual(['running']);
  expect(store.get()).toMatchObject({ imageFailures: [], activeImageJob: null });
  await vi.waitUntil(() => generations.length === 2);
  generations[1]!.finish();
});

test.each(['card', 'bar', 'workspace'])(
  'what was refused is ordered as it has been changed, from its %s',
  async (place) => {
    const { page, generations } = await openWorkspace();
    const { store, imageGeneration, imageInputs } = page;
    imageInputs.setImagePrompt('雪景');
    imageGeneration.requestImageGeneration();
    await vi.waitUntil(() => generations.length === 1);
    generations[0]!.finish({ status: 'failed', results: [], errors: [{ ...failure, retryable: false }] });
    await vi.waitUntil(() => store.get().imageFailures.length === 1);
    const { job } = store.get().imageFailures[0]!;
    store.set({ imagePrompt: '', activeImageJob: null }); // another order has ended since
    // The field is empty and no job is active, so the prompt has to come from the failed job
    // itself. The failed entry becomes a draft that is open for editing.
    await imageGeneration.adjustFailedJob(job);
    expect(store.get().imagePrompt).toBe('雪景');
    expect(statuses(page)).toEqual(['draft']);
    imageInputs.setImagePrompt('放在花园里');
    // Adjusting the same job again must keep what has been typed since. Filling the fields from
    // the job once more would bring back the old words.
    await imageGeneration.adjustFailedJob(job);
    // The generate button orders from the fields, the card passes its own job, and the bar passes
    // the job that `findRetriedJob` picks. All three have to send the changed text and reuse the
    // same entry.
    if (place === 'workspace') imageGeneration.requestImageGeneration();
    else imageGeneration.retryFailedTemplates(place === 'card' ? job : findRetriedJob(store.get()));
    await vi.waitUntil(() => generations.length === 2);
    expect(generations[1]!.request.productBrief).toBe('放在花园里');
    expect(statuses(page)).toEqual(['running']);
    expect(store.get().imageFailures).toEqual([]);
    generations[1]!.finish();
  },
);

test('a look into a draft leaves the last failure to the retry beside the generate button', async () => {
  const { page, generations } = await openWorkspace();
  const { store, imageGeneration } = page;
  imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  generations[0]!.finish({ status: 'failed', results: [], errors: [failure] });
  await vi.waitUntil(() => store.get().imageFailures.length === 1);
  imageGeneration.enqueueImageConfiguration('draft');
  imageGeneration.editImageQueueItem(store.get().imageQueue[1]!.id);
  expect(findRetriedJob(store.get())).toBeNull(); // it would order other words than those in the field
  // Closing the draft makes the failed job available again, so the next line gets a job and not
  // `null`.
  imageGeneration.cancelImageQueueEdit();
  imageGeneration.retryFailedTemplates(findRetriedJob(store.get()));
  await vi.waitUntil(() => generations.length === 2);
  generations[1]!.finish();
});

test.each([false, true])(
  'of an order that was partly refused, what is missing opens beside the other products (cleared away: %s)',
  async (isCleared) => {
    const { page, generations } = await openWorkspace();
    const { store, imageGeneration, imageInputs } = page;
    const importedImages = ['a', 'b', 'c'].map((name) => createImage(name));
    store.set({ importedImages });
    imageInputs.selectOutputCount(4);
    imageGeneration.requestImageGeneration();
    await vi.waitUntil(() => generations.length === 1);
    const [result] = createJob(generations[0]!.request).results;
    const results = ['1', '2'].map((name) => ({ ...result!, resultId: name, imagePath: `/${name}.png` }));
    generations[0]!.finish({ status: 'partial', results, errors: [{ ...failure, retryable: false }] });
    await vi.waitUntil(() => store.get().imageFailures.length === 1);
    // Clearing takes the ended entry out of the queue but leaves its failure card, which is read
    // right below. Adjusting has to work with or without the entry.
    if (isCleared) imageGeneration.clearFinishedItems();
    const { job } = store.get().imageFailures[0]!;
    await imageGeneration.adjustFailedJob(job);
    // Two of four pictures came, so the count is set to 4 - 2 = 2. The three products stay as they
    // were, because the ordered one is already among them.
    expect(store.get()).toMatchObject({ importedImages, imageOutputCount: 2 });
    imageInputs.setImagePrompt('放在花园里');
    // Drops the text typed just before. The retry then orders the original words, but still only
    // the two missing pictures.
    imageGeneration.cancelImageQueueEdit();
    imageGeneration.retryFailedTemplates(job);
    await vi.waitUntil(() => generations.length === 2);
    expect(generations[1]!.request).toMatchObject({ productBrief: '窗边的保温杯', outputCount: 2 });
    generations[1]!.finish();
    await vi.waitUntil(() => statuses(page).at(-1) === 'completed');
    // Checked after the last entry has completed, so an order that had started in its wake would
    // be counted.
    expect(generations).toHaveLength(2);
  },
);

test('what was refused opens with its photo, although the page has forgotten both', async () => {
  let copyCount = 0;
  // Each import gives a differently named copy, so a photo that was imported twice would show up
  // as two images.
  const importImage = async (originalPath: string) => ({ ...createImage(`copy-${(copyCount += 1)}`), originalPath });
  const { page, generations } = await openWorkspace({ importImage });
  const { store, imageGeneration, imageInputs } = page;
  imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  const { sourceImagePath, ...ordered } = generations[0]!.request;
  const copy = {
    kind: 'ratio-background-extension',
    sourceImagePath,
    targetAspectRatio: '1:1',
    createdAt: '',
  } as const;
  // The job comes back with another source than was ordered: a widened picture, with the ordered
  // photo named only in `sourceDerivative`.
  const request = { ...ordered, sourceImagePath: '/wide.png', sourceDerivative: copy };
  generations[0]!.finish({ status: 'failed', results: [], errors: [{ ...failure, retryable: false }], request });
  await vi.waitUntil(() => store.get().imageFailures.length === 1);
  imageGeneration.clearFinishedItems();
  const other = createImage('other');
  store.set({ importedImages: [other] });
  const { job } = store.get().imageFailures[0]!;
  // Both calls start before either has imported the photo. Together they may open only one entry.
  await Promise.all([imageGeneration.adjustFailedJob(job), imageGeneration.adjustFailedJob(job)]); // a double click
  imageGeneration.cancelImageQueueEdit();
  // Matching an array also checks its length, so this proves that there is one entry. Closing the
  // edit returns it to `failed` together with its message.
  expect(store.get().imageQueue).toMatchObject([{ status: 'failed', errorMessage: failure.message }]);
  imageGeneration.clearFinishedItems();
  await imageGeneration.adjustFailedJob(job);
  // After three calls to adjust the job there is still one image beside the other product, so a
  // photo that has been brought back is found again and not imported anew.
  expect(store.get().importedImages).toMatchObject([other, { dimensions: other.dimensions }]);
  expect(statuses(page)).toEqual(['draft']);
  imageInputs.setImagePrompt('放在花园里');
  imageGeneration.retryFailedTemplates(job);
  await vi.waitUntil(() => generations.length === 2);
  expect(generations[1]!.request.productBrief).toBe('放在花园里');
  generations[1]!.finish();
});

test('an entry in whose prompt the cursor is lets the others go first, and starts with the whole sentence', async () => {
  const { page, generations } = await openWorkspace();
  const { imageGeneration, store } = page;
  for (let count = 0; count < 3; count += 1) imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  const [, { id }] = store.get().imageQueue as [ImageQueueItem, ImageQueueItem];
  // Marks the entry whose prompt holds the cursor. While this is set the entry keeps its place but
  // is passed over, so half a sentence is never ordered.
  store.set({ typedItemId: id });
  imageGeneration.changeQueueItemPrompt(id, '放在');
  generations[0]!.finish();
  await vi.waitUntil(() => generations.length === 2);
  expect(statuses(page)).toEqual(['completed', 'queued', 'running']);
  generations[1]!.finish();
  // With the third entry done, only the one being typed is left. It must not start even now that
  // nothing else is in line.
  await vi.waitUntil(() => statuses(page)[2] === 'completed');
  imageGeneration.changeQueueItemPrompt(id, '放在木桌上');
  // Taking the cursor away is enough to start the entry; no further click follows.
  store.set({ typedItemId: null });
  await vi.waitUntil(() => generations.length === 3);
  expect(generations[2]!.request.productBrief).toBe('放在木桌上');
  generations[2]!.finish();
});

test('an entry that is being edited does not start with what it was before', async () => {
  const { page, generations } = await openWorkspace();
  const { imageGeneration, store } = page;
  imageGeneration.enqueueImageConfiguration('draft');
  imageGeneration.enqueueImageConfiguration('draft');
  const [edited] = store.get().imageQueue;
  imageGeneration.editImageQueueItem(edited!.id);
  // Starts the drafts except the one that is open for editing, so only the second is sent.
  imageGeneration.startImageDrafts();
  await vi.waitUntil(() => generations.length === 1);
  expect(statuses(page)).toEqual(['draft', 'running']);

  page.imageInputs.setImagePrompt('改过的描述');
  // During an edit this writes into the open entry instead of adding a new one, which is why the
  // new text is found in the first place of the queue.
  imageGeneration.enqueueImageConfiguration('draft');
  expect(store.get().imageQueue[0]?.snapshot.request.productBrief).toBe('改过的描述');
  generations[0]!.finish();
});

test('editing another entry gives the first one its former place back', async () => {
  const { page, generations } = await openWorkspace();
  const { imageGeneration, store } = page;
  for (const status of ['queued', 'queued', 'draft'] as const) imageGeneration.enqueueImageConfiguration(status);
  await vi.waitUntil(() => generations.length === 1);
  const [, queued, draft] = store.get().imageQueue;
  imageGeneration.editImageQueueItem(queued!.id);
  // Opening the same entry twice must not overwrite the state it came from. If the second call
  // remembered `draft`, the entry could not return to `queued` below.
  imageGeneration.editImageQueueItem(queued!.id);
  expect(statuses(page)).toEqual(['running', 'draft', 'draft']);
  // Opening another entry closes the first without a change, and that one goes back from `draft`
  // to `queued`.
  imageGeneration.editImageQueueItem(draft!.id);
  expect(statuses(page)).toEqual(['running', 'queued', 'draft']);
  imageGeneration.cancelImageQueueEdit();
  expect(statuses(page)).toEqual(['running', 'queued', 'draft']);
  // Removed before the running order ends, since otherwise this entry would start next.
  imageGeneration.removeImageQueueItem(queued!.id);
  generations[0]!.finish();
});

test('a batch makes one independent draft for each product and starts none', async () => {
  const { page, generations } = await openWorkspace();
  page.store.set({ importedImages: [createImage('a'), createImage('b'), createImage('c')] });
  page.imageGeneration.requestMultiProductBatch();
  expect(statuses(page)).toEqual(['draft', 'draft', 'draft']);
  // Each draft has the photo of its own product, in the order in which the products were added.
  expect(page.store.get().imageQueue.map(({ snapshot }) => snapshot.request.sourceImagePath)).toEqual(
    ['a', 'b', 'c'].map((name) => createImage(name).sourceImagePath),
  );
  expect(generations).toEqual([]);
});

test('says why it cannot start', async () => {
  const { page, generations } = await openWorkspace();
  // The changes add up, as the store is not reset between attempts. The toast is read right after
  // the click, so these refusals have to come without waiting.
  const attempt = (change: Parameters<typeof page.store.set>[0]): string => {
    page.store.set(change);
    page.imageGeneration.requestImageGeneration();
    return page.store.get().toast.text;
  };
  expect(attempt({ imagePrompt: ' ' })).toBe('请先填写图片生成提示词。');
  // The prompt is still blank from the attempt before, yet the missing photo is named. The photo
  // is therefore checked before the prompt.
  expect(attempt({ importedImages: [] })).toBe('商品图生成模式需要一张商品主图，请先添加商品主图');
  expect(generations).toEqual([]);
});

test('a balance that is too small refuses nothing before the cloud was asked once more', async () => {
  const wallet = { availableCents: 0, balanceCents: 0 } as WalletSummary;
  // Returns a copy each time, so the page learns of a new balance only by asking again and not
  // through a shared object.
  const { page, generations } = await openWorkspace({ getWallet: async () => ({ ...wallet }) });
  page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => page.store.get().toast.text === '余额不足，请先充值。');
  expect(generations).toEqual([]);

  wallet.availableCents = 1000; // paid on the phone
  // The page still holds the old balance of 0, so the first press has to ask the cloud again. The
  // second press comes during that question and must not add another entry.
  for (let press = 0; press < 2; press += 1) page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  expect(statuses(page)).toEqual(['running']);
  generations[0]!.finish();
});

test('what one user has ordered never shows on the page of the next', async () => {
  const { page, generations } = await openWorkspace();
  page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  page.session.resetUserState();
  await page.session.adoptSession(ben);
  // The answer to the first user's order arrives when the second user is already signed in.
  generations[0]!.finish();
  // Nothing is supposed to happen, so there is no change to wait for. A timer runs after the
  // promise callbacks that are already due, which gives a late result the chance to show up
  // wrongly.
  await new Promise((next) => setTimeout(next));
  expect(page.store.get()).toMatchObject({ imageResults: [], activeImageJob: null, isGeneratingImages: false });
});
