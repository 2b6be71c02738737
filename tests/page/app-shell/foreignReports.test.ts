/*
 * Feeds the page with reports from the bridge and checks which of them may change its state. For
 * extended pictures, the order of arrival and the time of the last update matter; for videos, it
 * is whether the job belongs to the page and whether a stop was asked for. State is read from the
 * store, and toasts are collected where being told once is the point.
 */
import { expect, test, vi } from 'vitest';
import type { GenerationJob } from '../../../shared/records/generation.ts';
import type { AiRatioAdaptationTask } from '../../../shared/records/images.ts';
import { anna, createImage, openTestPage } from '../../doubles/openTestPage.ts';

/**
 * The minute becomes the last digit of the update time, so it must be from 0 to 9. It decides
 * which of two reports on one task is newer.
 */
const task = (id: string, targetAspectRatio: string, minute: number): AiRatioAdaptationTask =>
  ({
    id,
    userId: anna.userId,
    sourceImagePath: '/data/cup.png',
    targetAspectRatio,
    status: 'completed',
    chargedPoints: 30,
    derivative: createImage(id),
    createdAt: '2026-03-10T10:00:00Z',
    updatedAt: `2026-03-10T10:0${minute}:00Z`,
  }) as AiRatioAdaptationTask;

test('a paid extension that ended while the page was closed is there without a word, a later one is told once', async () => {
  // Does nothing until the page asks for its workspace; then it becomes the function that answers.
  // This lets the test choose when the restore takes place.
  let restoreWorkspace = (_text: string | null): void => {};
  const opened = openTestPage({
    listAiRatioAdaptationTasks: async () => [task('old', '16:9', 1)],
    getGenerationWorkspaceSnapshot: () => new Promise((resolve) => (restoreWorkspace = resolve)),
  });
  const { page, bridge } = opened;
  const { store } = page;
  const said: string[] = [];
  store.watch(
    ({ toast }) => [toast.key],
    () => said.push(store.get().toast.text),
  );
  const listExtensions = (): string[] =>
    Object.values(store.get().ratioAdaptedImages).map(({ originalPath }) => originalPath);
  // The finished task must be in before the workspace is restored, to show that the restore, which
  // knows no extensions, doesn't wipe it out.
  await vi.waitUntil(() => listExtensions().length === 1);
  restoreWorkspace(JSON.stringify({ version: 1, savedAt: '', image: { prompt: '杯子' }, video: {} }));
  await vi.waitUntil(() => store.get().imagePrompt === '杯子');
  expect(listExtensions()).toEqual(['/picked/old.png']);

  bridge.emit('onAiRatioAdaptationProgress', { task: task('new', '4:5', 3) });
  bridge.emit('onAiRatioAdaptationProgress', { task: task('new', '4:5', 3) });
  // A late report: it says running at 10:02, after completion was told for 10:03. It must not turn
  // the task back.
  bridge.emit('onAiRatioAdaptationProgress', { task: { ...task('new', '4:5', 2), status: 'running' } });
  expect(listExtensions()).toEqual(['/picked/old.png', '/picked/new.png']);
  expect(Object.values(store.get().outpaintTasks).map(({ status }) => status)).toEqual(['completed', 'completed']);
  // The earlier task is silent, and the repeated report adds nothing. The ratio and the 30 credits
  // come from the task itself.
  expect(said.filter((text) => text.includes('扩图'))).toEqual(['AI 扩图已完成并适配为 4:5，实际扣除 30 积分。']);
});

test('reports of foreign jobs leave the running video alone', () => {
  const opened = openTestPage();
  const { store } = opened.page;
  store.set({ currentVideoRequestId: 'mine', currentVideoJobId: 'job-1', isGeneratingVideo: true });
  const mine = { currentVideoJobId: 'job-1', currentVideoRequestId: 'mine', isGeneratingVideo: true };
  // This job has another id and another request than the running video, so neither its progress
  // nor its end may touch the state.
  opened.bridge.emit('onVideoProgress', { jobId: 'job-2', status: 'running', message: '', requestId: 'canvas' });
  opened.bridge.emit('onVideoProgress', { jobId: 'job-2', status: 'completed', message: '', requestId: 'canvas' });
  // Without a request id only the job id can tell that this one is foreign.
  opened.bridge.emit('onVideoProgress', { jobId: 'job-3', status: 'canceled', message: '' });
  expect(store.get()).toMatchObject(mine);
  // Job and request both match here, so this report does end the running state.
  opened.bridge.emit('onVideoProgress', { jobId: 'job-1', status: 'completed', message: '', requestId: 'mine' });
  expect(store.get()).toMatchObject({ currentVideoJobId: null, isGeneratingVideo: false });
});

test('a film that was stopped keeps the page free, although the cloud goes on with it', () => {
  const { page, bridge } = openTestPage();
  const { store } = page;
  const report = { jobId: 'film', status: 'running', message: '' } as const;
  bridge.emit('onVideoProgress', report);
  // With no video running, a report without a request id is taken up. This shows that the same
  // report is refused below because of the stop.
  expect(store.get().isGeneratingVideo).toBe(true);
  // The job still counts as running; the time at which the stop was requested is what sets it
  // apart.
  const stopped = { id: 'film', mediaType: 'video', status: 'running', cancelRequestedAt: '2026-03-10T10:00:00Z' };
  store.set({ historyJobs: [stopped as GenerationJob] });
  bridge.emit('onVideoProgress', report);
  expect(store.get()).toMatchObject({ currentVideoJobId: null, isGeneratingVideo: false });
});
