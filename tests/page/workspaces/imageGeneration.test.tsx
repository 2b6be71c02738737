import { expect, test, vi } from 'vitest';
import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import type { Page } from '../../../renderer/app-shell/createPage.ts';
import { buildImageGenerationRequest, findImageObstacle } from '../../../renderer/workspaces/deriveImageWorkspace.ts';
import { hasUnfinishedItems } from '../../../renderer/works/generationQueue.ts';
import type { ImageQueueItem } from '../../../renderer/works/queueRecords.ts';
import { ObstacleError } from '../../../shared/obstacles.ts';
import type { ImageGenerationJob, ProductShotRequest } from '../../../shared/records/generation.ts';
import type { WalletSummary } from '../../../shared/records/wallet.ts';
import { anna, ben, createImage, createJob, openTestPage } from '../../doubles/openTestPage.ts';

/** A page ready to generate. Each generation waits until the test lets it end. */
async function openWorkspace(script: Parameters<typeof openTestPage>[0] = {}) {
  const generations: { request: ProductShotRequest; finish: (change?: Partial<ImageGenerationJob>) => void }[] = [];
  const opened = openTestPage({
    generateProductShots: (request) =>
      new Promise((resolve) => {
        generations.push({ request, finish: (change) => resolve(createJob(request, change)) });
      }),
    cancelProductJob: async () => {},
    ...script,
  });
  const { store } = opened.page;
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
    const requestId = generations.at(-1)!.request.idempotencyKey;
    const progress = { jobId, presetId: 'custom', status, message: '', requestId };
    opened.bridge.emit('onGenerationProgress', { ...progress, ...(obstacle && { obstacle }) });
  };
  return { ...opened, generations, report };
}

const statuses = ({ store }: Page): string[] => store.get().imageQueue.map(({ status }) => status);

test('a second click waits its turn with its own parameters', async () => {
  const { page, generations } = await openWorkspace();
  page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  page.imageInputs.setImagePrompt('夜里的保温杯');
  page.imageGeneration.requestImageGeneration();
  page.imageInputs.setImagePrompt('还没有想好');
  expect(statuses(page)).toEqual(['running', 'queued']);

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
  const resumed = createJob({ ...generations[0]!.request, idempotencyKey: 'before-reload' }, { id: 'foreign' });
  page.store.set({ historyJobs: [resumed] });
  const reportForeign = (): void => {
    for (const requestId of [undefined, 'before-reload']) {
      const foreign = { jobId: 'foreign', presetId: 'custom', status: 'canceled', message: '', requestId } as const;
      bridge.emit('onGenerationProgress', foreign);
    }
  };
  reportForeign();
  report('own');
  reportForeign();
  expect(page.store.get().currentImageJobId).toBe('own');
  expect(statuses(page)).toEqual(['running']);

  await page.imageGeneration.cancelImageGeneration();
  expect(bridge.calls).toContainEqual(['cancelProductJob', 'own']);
  generations[0]!.finish({ id: 'own', status: 'failed', results: [] });
  await vi.waitUntil(() => !page.store.get().isGeneratingImages);
  expect(statuses(page)).toEqual(['canceled']);
});

test('the page says why an order has not been taken yet, until it is', async () => {
  const { page, generations, report } = await openWorkspace();
  page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  const obstacles = (['cloud', undefined] as const).map((obstacle) => {
    report('a', 'running', obstacle);
    return findImageObstacle(page.store.get());
  });
  expect(obstacles).toEqual(['cloud', null]);
  generations[0]!.finish();
});

test('a cancel that is answered late spares the entry that has begun meanwhile', async () => {
  let answer = (): void => {};
  const cancelProductJob = () => new Promise<void>((resolve) => (answer = resolve));
  const { page, generations, report } = await openWorkspace({ cancelProductJob });
  page.imageGeneration.requestImageGeneration();
  page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  report('a');
  const canceling = page.imageGeneration.cancelImageGeneration();
  generations[0]!.finish({ id: 'a' });
  await vi.waitUntil(() => generations.length === 2);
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
  await page.imageGeneration.cancelImageGeneration();
  expect(page.store.get().toast).toMatchObject({ text: expect.stringContaining('取消请求暂未完成'), tone: 'warn' });
  expect(statuses(page)).toEqual(['running']);
  generations[0]!.finish();
});

test('a cancelled entry that is ordered again is not ended by its former run', async () => {
  const { page, generations, report } = await openWorkspace();
  page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  report('a', 'canceled');
  expect(statuses(page)).toEqual(['canceled']);
  page.imageGeneration.retryQueueItem(page.store.get().imageQueue[0]!.id);
  generations[0]!.finish({ id: 'a', status: 'canceled', results: [] });
  await vi.waitUntil(() => generations.length === 2);
  generations[1]!.finish();
  await vi.waitUntil(() => statuses(page)[0] === 'completed');
});

test.each([
  [false, 'completed'],
  [true, 'completed'],
  [false, 'canceled'],
  [true, 'canceled'],
] as const)(
  'an entry whose pictures came after all is not cancelled (wished again: %s, its job: %s)',
  async (isRetried, status) => {
    const { page, generations, report } = await openWorkspace();
    const { imageGeneration, store } = page;
    imageGeneration.requestImageGeneration();
    await vi.waitUntil(() => generations.length === 1);
    const [{ id }] = store.get().imageQueue as [ImageQueueItem];
    report('a', 'canceled');
    if (isRetried) imageGeneration.retryQueueItem(id);
    generations[0]!.finish({ id: 'a', status });
    await vi.waitUntil(() => !store.get().isGeneratingImages);
    expect(statuses(page)).toEqual(['completed']);
  },
);

/** Of a job whose cancel the cloud has not confirmed: it may have been made already. */
const stopping = { id: 'a', status: 'running', cancelRequestedAt: '2026-01-01T00:00:00Z' } as const;

test('a cancelled entry gets the pictures that come long after, and is not ordered again before', async () => {
  const jobs: ImageGenerationJob[] = [];
  const { page, generations, report } = await openWorkspace({ listHistory: async () => [...jobs] });
  const { imageGeneration, store } = page;
  imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  const [{ request, finish }] = generations as [(typeof generations)[0]];
  report('a', 'canceled');
  jobs.push(createJob(request, { ...stopping, results: [] }));
  finish(jobs[0]);
  await vi.waitUntil(() => !store.get().isGeneratingImages);
  imageGeneration.retryQueueItem(store.get().imageQueue[0]!.id);
  expect(statuses(page)).toEqual(['canceled']);

  jobs[0] = createJob(request, { id: 'a' });
  await page.status.loadHistory();
  expect(statuses(page)).toEqual(['completed']);
  expect(store.get().imageResults).toHaveLength(1);
});

test('a cancelled retry whose pictures come long after is not ordered again before', async () => {
  const jobs: ImageGenerationJob[] = [];
  const { page, generations } = await openWorkspace({ listHistory: async () => [...jobs] });
  const { imageGeneration, store } = page;
  const error = { providerId: 'tovira-cloud', presetId: 'custom', code: 'x', message: '没有结果', retryable: true };
  imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  generations[0]!.finish({ status: 'failed', results: [], errors: [error] });
  await vi.waitUntil(() => !store.get().isGeneratingImages);
  const failed = store.get().imageFailures[0]!.job;
  const retry = imageGeneration.retryFailedTemplates(failed);
  await vi.waitUntil(() => generations.length === 2);
  imageGeneration.retryQueueItem(store.get().imageQueue[0]!.id);
  expect(statuses(page)).toEqual(['failed']); // its card has ordered that already
  const { request, finish } = generations[1]!;
  jobs.push(createJob(request, { ...stopping, results: [] }));
  finish(jobs[0]);
  await retry;
  await imageGeneration.retryFailedTemplates(failed);
  expect(generations).toHaveLength(2);

  jobs[0] = createJob(request, { id: 'a' });
  await page.status.loadHistory();
  expect(store.get()).toMatchObject({ imageFailures: [], imageResults: [{ resultId: 'a-0' }] });
});

test.each(['session', 'line', 'cloud', 'disk'] as const)(
  'an entry that meets an obstacle (%s) waits with the others, and goes on with the same order',
  async (obstacle) => {
    let isInTheWay = false;
    const pass = async (): Promise<void> => {
      if (isInTheWay) throw new ObstacleError(obstacle, '不行');
    };
    const keys = new Set<string | undefined>();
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
    isInTheWay = true;
    for (let count = 0; count < 2; count += 1) imageGeneration.requestImageGeneration();
    await vi.waitUntil(() => store.get().obstacle === obstacle && !store.get().isGeneratingImages);
    expect(statuses(page)).toEqual(['queued', 'queued']);
    expect(store.get().imageFailures).toEqual([]);

    isInTheWay = false;
    window.dispatchEvent(new Event('online'));
    await vi.waitUntil(() => statuses(page).every((status) => status === 'completed'));
    expect([...keys]).toEqual(store.get().imageQueue.map(({ id }) => id));
  },
);

test('an entry that nothing could ever make ends, and one that is always refused lets the others go first', async () => {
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
  for (const text of ['坏', '错', '好']) {
    page.imageInputs.setImagePrompt(text);
    page.imageGeneration.requestImageGeneration();
  }
  await vi.waitUntil(() => statuses(page).at(-1) === 'completed');
  expect(statuses(page).slice(1)).toEqual(['failed', 'completed']);
  expect(['queued', 'running']).toContain(statuses(page)[0]);
});

test('entries that lacked credits are drafts, which one click orders anew', async () => {
  const jobs: ImageGenerationJob[] = [];
  let hasCredits = false;
  const { page, bridge } = await openWorkspace({
    listHistory: async () => jobs,
    generateProductShots: async (request) => {
      if (hasCredits) return createJob(request);
      const id = `refused ${jobs.length}`;
      const progress = { jobId: id, presetId: 'custom', message: '', requestId: request.idempotencyKey };
      bridge.emit('onGenerationProgress', { ...progress, status: 'running' });
      jobs.push({ ...createJob(request, { id }), status: 'failed', results: [] });
      throw new ObstacleError('credits', '积分余额不足');
    },
  });
  for (let count = 0; count < 2; count += 1) page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => statuses(page).every((status) => status === 'draft'));
  expect(page.store.get().imageQueue[0]!.errorMessage).toBe('积分余额不足');
  expect(hasUnfinishedItems(page.store.get().imageQueue)).toBe(false);

  hasCredits = true;
  page.imageGeneration.startImageDrafts();
  await vi.waitUntil(() => statuses(page).every((status) => status === 'completed'));
});

/** Two entries that wait for the cloud, which is making what they have ordered. */
async function openCutOff(script: Parameters<typeof openTestPage>[0] = {}) {
  const jobs: ImageGenerationJob[] = [];
  const opened = await openWorkspace({ listHistory: async () => jobs, ...script });
  const { store, imageGeneration } = opened.page;
  store.set({ obstacle: 'line' });
  for (let count = 0; count < 2; count += 1) imageGeneration.requestImageGeneration();
  // Earlier versions ordered under other keys.
  const items = store.get().imageQueue.map((item, index) => ({ ...item, jobId: `job ${index}` }));
  store.set({ imageQueue: items });
  for (const { jobId, snapshot } of items) {
    const request = { ...snapshot.request, idempotencyKey: `key of ${jobId}` };
    jobs.push({ ...createJob(request, { id: jobId }), status: 'running', results: [] });
  }
  store.set({ historyJobs: [...jobs] });
  return { ...opened, jobs, items: items as [ImageQueueItem, ImageQueueItem] };
}

test('an order that was cut off goes on as it was placed, and can be cancelled', async () => {
  const { page, generations, jobs } = await openCutOff();
  page.store.set({ obstacle: null });
  await vi.waitUntil(() => generations.length === 1);
  expect(generations[0]!.request).toEqual(jobs[0]!.request);
  expect(page.store.get().currentImageJobId).toBe(jobs[0]!.id);
  generations[0]!.finish();
});

test('an order that was stored without its key goes on under the name of its job', async () => {
  const { page, generations, jobs } = await openCutOff();
  delete jobs[0]!.request.idempotencyKey;
  page.store.set({ historyJobs: [...jobs], obstacle: null });
  await vi.waitUntil(() => generations.length === 1);
  expect(generations[0]!.request.idempotencyKey).toBe(jobs[0]!.id);
  generations[0]!.finish();
});

test('pictures that come while their entry waits are pictures like all others', async () => {
  const exportImages = vi.fn<LensmoraApi['exportImages']>(() => new Promise(() => {}));
  const { page, jobs } = await openCutOff({ exportImages });
  const { store } = page;
  const { preferences } = store.get();
  store.set({
    preferences: { ...preferences, export: { ...preferences.export, autoExportAfterGeneration: true } },
    historyJobs: jobs.map(({ request, id }) => createJob(request, { id })),
  });
  expect(statuses(page)).toEqual(['completed', 'completed']);
  expect(store.get().imageResults).toHaveLength(2);
  await vi.waitUntil(() => exportImages.mock.calls.length === 2);
});

test('an order that was cut off stops when its entry goes or becomes another', async () => {
  const { page, bridge, items } = await openCutOff();
  const { imageGeneration } = page;
  const [removed, edited] = items;
  const listStops = () => bridge.calls.filter(([name]) => name === 'cancelProductJob').map(([, jobId]) => jobId);
  imageGeneration.removeImageQueueItem(removed.id);
  await vi.waitUntil(() => listStops().length === 1);
  imageGeneration.editImageQueueItem(edited.id);
  imageGeneration.enqueueImageConfiguration('draft');
  await vi.waitUntil(() => listStops().length === 2);
  expect(listStops()).toEqual([removed.jobId, edited.jobId]);
});

test('what one user was still ordering is not ordered for the next', async () => {
  let answerSaves = (): void => {};
  const saved = new Promise<void>((resolve) => (answerSaves = resolve));
  const { page, generations } = await openWorkspace({ saveGenerationWorkspaceSnapshot: () => saved });
  page.imageGeneration.requestImageGeneration();
  page.session.resetUserState();
  await page.session.adoptSession(ben);
  page.store.set({ imagePrompt: '本的椅子', importedImages: [createImage()] });
  page.imageGeneration.requestImageGeneration();
  answerSaves();
  await vi.waitUntil(() => generations.length > 0);
  expect(generations[0]!.request.productBrief).toBe('本的椅子');
  generations[0]!.finish();
});

test('whoever signs out and in again finds their order under way, not failed', async () => {
  let stored = '';
  const { page, generations } = await openWorkspace({
    saveGenerationWorkspaceSnapshot: async (_userId: string, text: string) => void (stored = text),
    getGenerationWorkspaceSnapshot: async () => stored || null,
  });
  page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1); // and is not answered
  page.session.resetUserState();
  await page.session.adoptSession(anna);
  await vi.waitUntil(() => generations.length === 2);
  expect(statuses(page)).toEqual(['running']);
  expect(generations[1]!.request.idempotencyKey).toBe(generations[0]!.request.idempotencyKey);

  generations[0]!.finish({ id: 'a' });
  generations[1]!.finish({ id: 'a' });
  await vi.waitUntil(() => statuses(page)[0] === 'completed');
  expect(page.store.get().imageResults).toHaveLength(1);
});

test('a retry ends the edit of a queue entry, and says so', async () => {
  const { page, generations } = await openWorkspace();
  const { imageGeneration, store } = page;
  imageGeneration.enqueueImageConfiguration('draft');
  imageGeneration.editImageQueueItem(store.get().imageQueue[0]!.id);
  const error = { providerId: 'tovira-cloud', presetId: 'custom', code: 'x', message: '没有结果', retryable: true };
  void imageGeneration.retryFailedTemplates(
    createJob(buildImageGenerationRequest(store.get()), { results: [], errors: [error] }),
  );
  await vi.waitUntil(() => generations.length === 1);
  expect(store.get()).toMatchObject({
    editedImageItem: null,
    toast: { text: expect.stringContaining('已退出队列参数编辑') },
  });
  generations[0]!.finish();
});

test('a cancelled retry keeps the queue waiting until it has really ended', async () => {
  const { page, generations, report } = await openWorkspace();
  const failed = createJob(buildImageGenerationRequest(page.store.get()), {
    errors: [{ providerId: 'tovira-cloud', presetId: 'custom', code: 'x', message: '没有结果', retryable: true }],
  });
  const retry = page.imageGeneration.retryFailedTemplates(failed);
  await vi.waitUntil(() => generations.length === 1);
  report('retry', 'canceled');
  expect(page.store.get().isGeneratingImages).toBe(false);
  page.imageGeneration.requestImageGeneration();
  report('retry', 'canceled');
  expect(statuses(page)).toEqual(['queued']);
  generations[0]!.finish({ id: 'retry', status: 'canceled', results: [] });
  await retry;
  expect(statuses(page)).toEqual(['running']);
  expect(page.store.get().isGeneratingImages).toBe(true);
  await vi.waitUntil(() => generations.length === 2);
  generations[1]!.finish();
});

test('a retry orders only the pictures that are missing, and takes the place of the failure', async () => {
  const { page, generations } = await openWorkspace();
  page.imageInputs.selectOutputCount(2);
  page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  const error = { providerId: 'tovira-cloud', presetId: 'custom', code: 'x', message: '没有结果', retryable: true };
  generations[0]!.finish({ status: 'partial', errors: [error] }); // with one picture
  await vi.waitUntil(() => !page.store.get().isGeneratingImages);
  expect(page.store.get().imageFailures).toHaveLength(1);
  const retry = page.imageGeneration.retryFailedTemplates(page.store.get().activeImageJob);
  await vi.waitUntil(() => generations.length === 2);
  expect(generations.map(({ request }) => [request.outputCount, request.generationCapability])).toEqual([
    [2, 'image_to_image_batch'],
    [1, 'image_to_image_single'],
  ]);
  generations[1]!.finish({ status: 'failed', results: [], errors: [error] });
  await retry;
  expect(page.store.get().imageFailures).toHaveLength(1);

  void page.imageGeneration.retryFailedTemplates(page.store.get().activeImageJob);
  await vi.waitUntil(() => generations.length === 3);
  expect(page.store.get().imageOutputCount).toBe(2);
  generations[2]!.finish();
});

test('a retry that was cut off is the same wish after a restart, and its pictures take the place of the failure', async () => {
  const stored: string[] = [];
  const { page, generations, close } = await openWorkspace({
    saveGenerationWorkspaceSnapshot: async (_userId: string, text: string) => void stored.push(text),
  });
  const error = { providerId: 'tovira-cloud', presetId: 'custom', code: 'x', message: '没有结果', retryable: true };
  page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  generations[0]!.finish({ status: 'failed', results: [], errors: [error] });
  await vi.waitUntil(() => !page.store.get().isGeneratingImages);
  void page.imageGeneration.retryFailedTemplates(page.store.get().activeImageJob);
  await vi.waitUntil(() => generations.length === 2);
  const atDeath = stored.at(-1)!;
  close();

  const next = await openWorkspace({ getGenerationWorkspaceSnapshot: async () => atDeath });
  const { store, imageGeneration } = next.page;
  await vi.waitUntil(() => store.get().imageFailures.length === 1);
  void imageGeneration.retryFailedTemplates(store.get().imageFailures[0]!.job);
  await vi.waitUntil(() => next.generations.length === 1);
  const [{ request }] = next.generations as [(typeof generations)[0]];
  expect(request.idempotencyKey).toBe(generations[1]!.request.idempotencyKey);
  next.generations[0]!.finish();
  await vi.waitUntil(() => store.get().imageFailures.length === 0);
});

test('an entry whose prompt is being typed lets the others go first, and starts with the whole sentence', async () => {
  const { page, generations } = await openWorkspace();
  const { imageGeneration, store } = page;
  for (let count = 0; count < 3; count += 1) imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => generations.length === 1);
  const [, { id }] = store.get().imageQueue as [ImageQueueItem, ImageQueueItem];
  imageGeneration.changeQueueItemPrompt(id, '放在');
  generations[0]!.finish();
  await vi.waitUntil(() => generations.length === 2);
  expect(statuses(page)).toEqual(['completed', 'queued', 'running']);
  imageGeneration.changeQueueItemPrompt(id, '放在木桌上');
  generations[1]!.finish();
  await vi.waitUntil(() => generations.length === 3);
  expect(generations[2]!.request.productBrief).toBe('放在木桌上');
  generations[2]!.finish();
});

test('whoever types in a draft next lets the entry before start, once', async () => {
  const { page, generations } = await openWorkspace();
  const { imageGeneration, store } = page;
  store.set({ obstacle: 'line' });
  imageGeneration.requestImageGeneration();
  imageGeneration.enqueueImageConfiguration('draft');
  const [waiting, draft] = store.get().imageQueue as [ImageQueueItem, ImageQueueItem];
  imageGeneration.changeQueueItemPrompt(waiting.id, '放在木桌上');
  store.set({ obstacle: null });
  expect(statuses(page)).toEqual(['queued', 'draft']);
  imageGeneration.changeQueueItemPrompt(draft.id, '夜里');
  expect(statuses(page)).toEqual(['running', 'draft']);
  await vi.waitUntil(() => generations.length === 1);
  generations[0]!.finish();
});

test('an entry that is being edited does not start with what it was before', async () => {
  const { page, generations } = await openWorkspace();
  const { imageGeneration, store } = page;
  imageGeneration.enqueueImageConfiguration('draft');
  imageGeneration.enqueueImageConfiguration('draft');
  const [edited] = store.get().imageQueue;
  imageGeneration.editImageQueueItem(edited!.id);
  imageGeneration.startImageDrafts();
  await vi.waitUntil(() => generations.length === 1);
  expect(statuses(page)).toEqual(['draft', 'running']);

  page.imageInputs.setImagePrompt('改过的描述');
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
  imageGeneration.editImageQueueItem(queued!.id);
  expect(statuses(page)).toEqual(['running', 'draft', 'draft']);
  imageGeneration.editImageQueueItem(draft!.id);
  expect(statuses(page)).toEqual(['running', 'queued', 'draft']);
  imageGeneration.cancelImageQueueEdit();
  expect(statuses(page)).toEqual(['running', 'queued', 'draft']);
  imageGeneration.removeImageQueueItem(queued!.id);
  generations[0]!.finish();
});

test('a batch makes one independent draft for each product and starts none', async () => {
  const { page, generations } = await openWorkspace();
  page.store.set({ importedImages: [createImage('a'), createImage('b'), createImage('c')] });
  page.imageGeneration.requestMultiProductBatch();
  expect(statuses(page)).toEqual(['draft', 'draft', 'draft']);
  expect(page.store.get().imageQueue.map(({ snapshot }) => snapshot.request.sourceImagePath)).toEqual(
    ['a', 'b', 'c'].map((name) => createImage(name).sourceImagePath),
  );
  expect(generations).toEqual([]);
});

test('says why it cannot start', async () => {
  const { page, generations } = await openWorkspace();
  const attempt = (change: Parameters<typeof page.store.set>[0]): string => {
    page.store.set(change);
    page.imageGeneration.requestImageGeneration();
    return page.store.get().toast.text;
  };
  expect(attempt({ imagePrompt: ' ' })).toBe('请先填写图片生成提示词。');
  expect(attempt({ importedImages: [] })).toBe('商品图生成模式需要一张商品主图，请先添加商品主图');
  expect(generations).toEqual([]);
});

test('a balance that is too small refuses nothing before the cloud was asked once more', async () => {
  const wallet = { availableCents: 0, balanceCents: 0 } as WalletSummary;
  const { page, generations } = await openWorkspace({ getWallet: async () => ({ ...wallet }) });
  page.imageGeneration.requestImageGeneration();
  await vi.waitUntil(() => page.store.get().toast.text === '余额不足，请先充值。');
  expect(generations).toEqual([]);

  wallet.availableCents = 1000; // paid on the phone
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
  generations[0]!.finish();
  await new Promise((next) => setTimeout(next));
  expect(page.store.get()).toMatchObject({ imageResults: [], activeImageJob: null, isGeneratingImages: false });
});
