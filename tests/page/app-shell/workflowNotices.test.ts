/*
 * Checks what the page makes of progress events from the canvas runner. The first test emits queue
 * and folder events and compares the toast and the ids of the system notifications, with the
 * preferences on and then off. The second counts how often the wallet is read while a workflow
 * starts and stops.
 */
import { expect, test, vi } from 'vitest';
import type { CanvasQueueItem, CanvasRunnerState } from '../../../shared/records/workflow.ts';
import { openTestPage } from '../../doubles/openTestPage.ts';

/**
 * The casts allow records with just the fields these tests need.
 */
const state = { projectId: 'p', updatedAt: 't' } as CanvasRunnerState;
const item = { id: 'a', projectId: 'p', displayName: '杯子.png', sourcePath: '/data/cup.png' } as CanvasQueueItem;

test('the end of a queued picture and new files of a watched folder are told, each only if wanted', async () => {
  const { page, bridge } = openTestPage();
  await vi.waitFor(() => expect(page.store.get().session).not.toBeNull());
  // Picks the ids out of all recorded bridge calls, in the order in which they were sent.
  const listNotices = (): unknown[] =>
    bridge.calls.flatMap(([name, notice]) =>
      name === 'showSystemNotification' ? [(notice as { id: string }).id] : [],
    );

  bridge.emit('onCanvasRunnerProgress', { projectId: 'p', state, queueItem: { ...item, status: 'running' } });
  expect(listNotices()).toEqual([]);
  bridge.emit('onCanvasRunnerProgress', { projectId: 'p', state, queueItem: { ...item, status: 'completed' } });
  expect(page.store.get().toast.text).toBe('杯子.png 的无限画布队列已完成。');
  bridge.emit('onCanvasRunnerProgress', { projectId: 'p', state, source: 'watch-folder', discoveredCount: 2 });
  expect(page.store.get().toast.text).toBe('监听文件夹已新增 2 个文件。');
  // The ids are put together from the events: project p, item a and its status for the queue,
  // project p and updatedAt t for the folder.
  expect(listNotices()).toEqual(['canvas:p:a:completed', 'watch:p:t']);

  page.settings.updatePreferenceSection('notifications', { canvasQueueCompleted: false, watchFolderDiscovered: false });
  bridge.emit('onCanvasRunnerProgress', { projectId: 'p', state, queueItem: { ...item, status: 'completed' } });
  bridge.emit('onCanvasRunnerProgress', { projectId: 'p', state, source: 'watch-folder', discoveredCount: 2 });
  // The same two events come again with both preferences off, and the count stays at two.
  expect(listNotices()).toHaveLength(2);
});

test('a workflow that the user stops gives back what it had reserved, and the balance shows it', async () => {
  const { page, bridge } = openTestPage();
  await vi.waitFor(() => expect(page.store.get().session).not.toBeNull());
  const countReadings = (): number => bridge.calls.filter(([name]) => name === 'getWallet').length;
  // Opening the page reads the wallet too. That reading has to be in the count before it serves as
  // the starting point.
  await vi.waitFor(() => expect(countReadings()).toBeGreaterThan(0));
  const before = countReadings();
  for (const status of ['paused', 'running', 'paused'] as const) {
    bridge.emit('onCanvasRunnerProgress', { projectId: 'p', state: { ...state, status } });
  }
  // Two of the three states are 'paused', but exactly one further reading is expected.
  await vi.waitFor(() => expect(countReadings()).toBe(before + 1));
});
