/*
 * Checks how the page reacts to progress events that reach it from outside. Each test first lets
 * the page load its catalogues, then changes what the bridge would list and emits an event. The
 * page has to read the list again to learn the news, and the tests look for the result in the
 * store, the toast or the recorded notifications.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { buildImageGenerationRequest } from '../../../renderer/workspaces/deriveImageWorkspace.ts';
import type { CanvasProjectSummary } from '../../../shared/records/canvas.ts';
import type { ImageGenerationJob } from '../../../shared/records/generation.ts';
import { createJob, openTestPage } from '../../doubles/openTestPage.ts';

// Only the first test fakes the clock. Restoring it here also works when that test fails halfway,
// so the waits of later tests don't hang.
afterEach(() => void vi.useRealTimers());

test('a job that went on after a restart is announced once, when all its reports are in', async () => {
  const history: ImageGenerationJob[] = [];
  const { page, bridge } = openTestPage({ listHistory: async () => history });
  const { store } = page;
  await vi.waitUntil(() => store.get().areImageCataloguesLoaded);
  const job = createJob(buildImageGenerationRequest(store.get()), { status: 'partial' });
  // listHistory hands out this very array, so the push changes what the next reading returns. It
  // comes after the catalogues have loaded, which makes the job new to the page.
  history.push(job);

  // Faked only now, because the wait above needs real time. Just the timeouts are replaced;
  // everything else keeps its normal clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const report = async (): Promise<void> => {
    // The event says 'completed' while the job in the history is 'partial'. The expected text and
    // notification id follow the history.
    const progress = { jobId: job.id, presetId: 'custom', status: 'completed', message: '' } as const;
    bridge.emit('onGenerationProgress', progress);
    bridge.emit('onGenerationProgress', progress);
    // The async variant lets promises settle between timers, so a reading of the history that a
    // timer starts can finish too.
    await vi.advanceTimersByTimeAsync(600);
  };
  await report();
  // Four events in two bursts must end in a single notification.
  await report();
  expect(store.get().toast).toMatchObject({ text: '部分生成完成', tone: 'warn' });
  const notices = bridge.calls.filter(([name]) => name === 'showSystemNotification');
  expect(notices).toEqual([[expect.any(String), expect.objectContaining({ id: `image:${job.id}:partial` })]]);
});

test('pictures of a job that was stopped too late appear as soon as they are there', async () => {
  const history: ImageGenerationJob[] = [];
  const { page, bridge } = openTestPage({ listHistory: async () => history });
  const { store } = page;
  await vi.waitUntil(() => store.get().areImageCataloguesLoaded);
  const job = createJob(buildImageGenerationRequest(store.get()), { status: 'canceled' });
  history.push(job);
  // The job counts as canceled, yet a completed report for it must still bring it into the
  // history.
  bridge.emit('onGenerationProgress', { jobId: job.id, presetId: 'custom', status: 'completed', message: '' });
  await vi.waitFor(() => expect(store.get().historyJobs).toEqual([job]));
});

test('works of other computers appear while the page is open, without a word', async () => {
  const history: ImageGenerationJob[] = [];
  const { page, bridge } = openTestPage({ listHistory: async () => history });
  const { store } = page;
  await vi.waitUntil(() => store.get().areImageCataloguesLoaded);
  // Kept for comparison: the toast must be the same after the work has arrived.
  const { toast } = store.get();
  history.push(createJob(buildImageGenerationRequest(store.get()), { status: 'completed' }));
  // This form of the event names received records instead of a running job.
  bridge.emit('onGenerationProgress', { receivedIds: [history[0]!.id], copyIds: {} });
  await vi.waitUntil(() => store.get().historyJobs.length === 1);
  expect(store.get().toast).toEqual(toast);
});

test('whoever has changed a canvas on two computers is told where the copy is, whatever is open', async () => {
  const canvases = [
    { id: 'shelf', title: '上架' },
    { id: 'copy', title: '上架（冲突副本）' },
  ];
  const { page, bridge } = openTestPage({ listCanvasProjects: async () => canvases as CanvasProjectSummary[] });
  await vi.waitUntil(() => page.store.get().areImageCataloguesLoaded);
  // copyIds leads from the changed canvas to its copy. The event holds ids only, so both titles in
  // the message have to come from the project list.
  bridge.emit('onGenerationProgress', { receivedIds: ['shelf', 'copy'], copyIds: { shelf: 'copy' } });
  await vi.waitUntil(() => page.store.get().toast.text.includes('“上架”也在另一台电脑上修改过'));
  expect(page.store.get().toast.text).toContain('“上架（冲突副本）”');
});
