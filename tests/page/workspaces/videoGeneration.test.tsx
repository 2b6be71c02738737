/*
 * Drives the video queue of a whole page against a scripted bridge, from the press of the button
 * to the finished job. `openWorkspace` holds every order open and hands back `requests` and
 * `finishes`, so a test decides when and how a video ends. Most steps wait on the store or on
 * `requests`, because quoting and ordering run asynchronously. The tests cover order keys, storing
 * before ordering, cancelling, retrying and what happens to the price.
 */
import { expect, test, vi } from 'vitest';
import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import type { VideoGenerationJob, VideoGenerationRequest } from '../../../shared/records/generation.ts';
import type { ManagedVideoModel } from '../../../shared/records/models.ts';
import { ObstacleError } from '../../../shared/obstacles.ts';
import { createImage, openTestPage } from '../../doubles/openTestPage.ts';

const model = {
  providerId: 'volcano',
  modelId: 'doubao-seedance-2-0',
  displayName: 'Doubao Seedance 2.0',
  serverManaged: true,
  enabled: true,
  supportsImageToVideo: true,
  aspectRatioMode: 'selectable',
  audioMode: 'selectable',
  aspectRatios: ['16:9', '9:16'],
  durations: [5, 10],
  resolutions: ['720p', '1080p'],
  settlementMode: 'duration_seconds',
} as ManagedVideoModel;

/** A page ready to make a video. Each one waits until the test lets it end. */
async function openWorkspace(
  quote: LensmoraApi['quoteManagedVideoJob'] = async () => ({ ...model, estimatedPoints: 40 }),
) {
  const requests: VideoGenerationRequest[] = [];
  // Runs parallel to `requests`: `finishes[1]` settles the promise of `requests[1]`. Without a
  // change the job ends as completed.
  const finishes: ((change?: Partial<VideoGenerationJob>) => void)[] = [];
  const cancelVideoRequest = vi.fn<LensmoraApi['cancelVideoRequest']>(async () => null);
  const opened = openTestPage({
    // Each reading of the catalogue gets its own copy, so nothing the page does to it reaches the
    // shared constant.
    listManagedVideoModels: async () => [structuredClone(model)],
    quoteManagedVideoJob: quote,
    cancelVideoRequest,
    generateProductVideo: (request) =>
      new Promise((resolve) => {
        // The body of a promise runs at once, so the request is recorded in the same moment as the
        // order is made, long before its answer.
        requests.push(request);
        // The id is built when the finisher is called: with one request recorded it is job-1, with
        // two it is job-2. The change is spread last and can replace the id, the status or the
        // errors.
        finishes.push((change) =>
          resolve({
            id: `job-${requests.length}`,
            mediaType: 'video',
            status: 'completed',
            request,
            results: [],
            errors: [],
            ...change,
          } as VideoGenerationJob),
        );
      }),
  });
  const { store } = opened.page;
  // Waits for the end of loading and not for a price, so the helper also returns when the quote
  // throws, as two tests below need.
  await vi.waitUntil(() => store.get().managedVideoModels.length > 0 && !store.get().videoQuote.isLoading);
  // With the confirmation switched off, a request goes straight into the queue. The nested spreads
  // keep the other preferences as the page loaded them.
  store.set({
    videoPrompt: '镜头缓慢推近',
    firstFrames: [createImage()],
    preferences: {
      ...store.get().preferences,
      generation: { ...store.get().preferences.generation, confirmBeforeGeneration: false },
    },
  });
  return { ...opened, store, requests, finishes, cancelVideoRequest };
}

test('videos run one after the other, each order under its own key', async () => {
  const { page, store, requests, finishes } = await openWorkspace();
  page.videoGeneration.requestVideoGeneration();
  expect(store.get().toast.text).toBe('正在生成视频队列第 1 项…'); // the last word, after that of joining the queue
  page.videoGeneration.requestVideoGeneration();
  await vi.waitUntil(() => requests.length === 1);
  // The second press came while the first video was running, so it waits in the queue and has not
  // reached the bridge.
  expect(store.get().videoQueue.map(({ status }) => status)).toEqual(['running', 'queued']);
  // The first video fails on purpose: the queue must go on to the second all the same, and the
  // failed entry is the one retried later.
  finishes[0]!({
    status: 'failed',
    errors: [{ providerId: 'volcano', code: 'x', message: '画面不清楚', retryable: true }],
  });
  await vi.waitUntil(() => requests.length === 2);
  finishes[1]!();
  await vi.waitUntil(() => !store.get().isGeneratingVideo);
  page.videoGeneration.retryQueueItem(store.get().videoQueue[0]!.id);
  await vi.waitUntil(() => requests.length === 3);
  // Two presses and one retry make three orders. A retry under the key of the failed order would
  // leave two keys in the set.
  expect(new Set(requests.map(({ idempotencyKey }) => idempotencyKey)).size).toBe(3);
  finishes[2]!();
});

test('a video is stored as running before it is ordered, so that a crash does not order it again', async () => {
  const { page, bridge, requests, finishes } = await openWorkspace();
  // Lets the save that follows the opening happen first, so that the press starts from a page
  // already at rest.
  await vi.waitUntil(() => bridge.calls.some(([name]) => name === 'saveGenerationWorkspaceSnapshot'));
  page.videoGeneration.requestVideoGeneration();
  await vi.waitUntil(() => requests.length === 1);
  // The position of the order in the call log. Only calls before it count, and the last save among
  // them is what a restart would find.
  const ordering = bridge.calls.findIndex(([name]) => name === 'generateProductVideo');
  // An entry is the name followed by its arguments, so this skips the name and the first argument
  // and takes the second, a JSON string.
  const [, , stored] = bridge.calls
    .slice(0, ordering)
    .findLast(([name]) => name === 'saveGenerationWorkspaceSnapshot')!;
  expect(JSON.parse(stored as string).video.queue).toMatchObject([{ status: 'running' }]);
  finishes[0]!();
});

test('a video can be cancelled before its job has a number', async () => {
  const { page, requests, finishes, cancelVideoRequest } = await openWorkspace();
  page.videoGeneration.requestVideoGeneration();
  await vi.waitUntil(() => requests.length === 1);
  await page.videoGeneration.cancelVideoGeneration();
  // The order is still unanswered here, so no job id exists. The key sent along with the request
  // is what identifies it.
  expect(cancelVideoRequest).toHaveBeenCalledWith(requests[0]!.idempotencyKey);
  finishes[0]!({ status: 'canceled' });
  await vi.waitUntil(() => page.store.get().videoQueue[0]!.status === 'canceled');
});

test('a video that is still being made is not ordered again, and comes when it is there', async () => {
  const { page, store, requests, finishes } = await openWorkspace();
  page.videoGeneration.requestVideoGeneration();
  await vi.waitUntil(() => requests.length === 1);
  // The page takes this job for failed, while the history set below says that the same job is
  // still running.
  finishes[0]!({ id: 'job', status: 'failed' });
  await vi.waitUntil(() => store.get().activeVideoJob);
  const job = store.get().activeVideoJob!;
  store.set({ historyJobs: [{ ...job, status: 'running' }] });
  // With the job running in the history, the retry waits for it instead of ordering. Once the
  // history shows it completed, its results move into the queue entry and the page, and the count
  // of requests stays at one.
  page.videoGeneration.retryQueueItem(store.get().videoQueue[0]!.id);
  const results = [{ videoPath: '/a.webm' }] as VideoGenerationJob['results'];
  store.set({ historyJobs: [{ ...job, status: 'completed', results }] });
  expect(store.get()).toMatchObject({ videoQueue: [{ status: 'completed' }], videoResults: results });
  expect(requests).toHaveLength(1);
});

test('the price stands while the catalogue is read again', async () => {
  const quote = { ...model, estimatedPoints: 40 };
  let isSlow = false;
  // Once slow, a quote never settles, so whatever the store shows afterwards cannot come from a
  // new answer.
  const { page, store, bridge } = await openWorkspace(async () => (isSlow ? new Promise(() => {}) : quote));
  const countQuotes = (): number => bridge.calls.filter(([name]) => name === 'quoteManagedVideoJob').length;
  const known = countQuotes();
  isSlow = true;
  await page.status.refreshStatus();
  expect(countQuotes()).toBeGreaterThan(known);
  // The quote was asked for again, yet the old price stays and is not marked as loading, because
  // nothing it depends on has changed.
  expect(store.get().videoQuote).toMatchObject({ value: quote, isLoading: false });
  // Another duration makes the old price wrong, so it is dropped at once and not kept until the
  // new one arrives.
  page.videoGeneration.setVideoDuration(10);
  expect(store.get().videoQuote).toMatchObject({ value: null, isLoading: true });
});

test('nothing is ordered without a price', async () => {
  const { page, store, requests } = await openWorkspace(async () => {
    throw new Error('报价服务繁忙');
  });
  page.videoGeneration.requestVideoGeneration();
  await vi.waitUntil(() => store.get().toast.text === '报价服务繁忙');
  expect(requests).toEqual([]);
});

test('a price that could not be read is asked for again, by a press and by itself', async () => {
  let failure: Error | null = new ObstacleError('cloud', '报价服务繁忙');
  const { page, store, requests } = await openWorkspace(async () => {
    if (failure) throw failure;
    return { ...model, estimatedPoints: 40 };
  });
  // Can be read without waiting, since `openWorkspace` returns after the first quote has ended,
  // here with a failure.
  expect(store.get().videoQuote.error).toBe('报价服务繁忙');
  failure = null;
  // The press finds no price, asks for one again and then goes on to order, without a second
  // press.
  page.videoGeneration.requestVideoGeneration();
  await vi.waitUntil(() => requests.length === 1);

  failure = new ObstacleError('line', '无法连接');
  // A changed duration needs a new quote, which fails with the obstacle `line`. Nothing is pressed
  // after that: the page has to ask again of its own accord once `failure` is cleared.
  page.videoGeneration.setVideoDuration(10);
  await vi.waitUntil(() => store.get().videoQuote.error === '无法连接');
  failure = null;
  await vi.waitUntil(() => store.get().videoQuote.value !== null);
});
