/*
 * Plays the main process's side of closing the app. The page reports unsaved content through
 * `setAppCloseState`, receives `onAppCloseRequested`, and answers with `respondToAppClose` after
 * its registered saves have run. The tests emit the request on the bridge double, press the
 * buttons of the confirmation in the store and read the recorded calls, whose order matters. The
 * last test applies the same care to leaving the retouching editor for another page.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { saveBeforeLeaving } from '../../../renderer/page/leavingSaves.ts';
import { anna, createImage, openTestPage } from '../../doubles/openTestPage.ts';

const question = {
  requestId: 'only',
  title: '',
  message: '退出？',
  detailLines: [],
  cancelLabel: '取消',
  confirmLabel: '退出',
  hasUnfinishedWork: true,
};

test('the main process always knows what closing would interrupt', () => {
  const { page, bridge } = openTestPage();
  const lastReport = (): unknown => bridge.calls.findLast(([name]) => name === 'setAppCloseState')?.[1];
  const nothing = { hasUnsavedContent: false, unsavedContentLabels: [] };
  expect(lastReport()).toEqual(nothing);
  // A prompt of nothing but white space doesn't count as unsaved content.
  page.store.set({ imagePrompt: '  \n' });
  expect(lastReport()).toEqual(nothing);
  page.store.set({
    canvasDirty: { personal: true, infinite: true },
    importedImages: [createImage()],
    videoPrompt: '旋转',
    imageQueue: [{ status: 'draft', snapshot: { estimatedCostPoints: 8 } }] as never,
    videoQueue: [{ status: 'completed' }] as never,
  });
  // The draft in the image queue is named, while the completed video job is not, since closing
  // would interrupt nothing there.
  const unsavedContentLabels = ['AI修图', '无限画布', '图片生成工作区', '视频生成工作区', '图片生成队列'];
  expect(lastReport()).toEqual({ hasUnsavedContent: true, unsavedContentLabels });
});

test('each question before closing is answered once, and the workspace is saved before the window goes', async () => {
  const opened = openTestPage({ respondToAppClose: async () => true as never });
  const { page, bridge } = opened;
  // Waits for the save at start-up, so that it can't be mistaken for the one that closing causes.
  await vi.waitUntil(() => bridge.calls.some(([name]) => name === 'saveGenerationWorkspaceSnapshot'));
  bridge.emit('onAppCloseRequested', { ...question, requestId: 'first' });
  bridge.emit('onAppCloseRequested', { ...question, requestId: 'second' });
  // A newer question displaces the open one, which is refused at once so that its sender isn't
  // left without an answer.
  expect(bridge.calls.at(-1)).toEqual(['respondToAppClose', { requestId: 'first', confirmed: false }]);
  const { confirmation } = page.store.get();
  expect(confirmation).toMatchObject({ title: '退出？', message: '退出后未完成任务和当前状态可能无法恢复。' });
  // Written after the question appeared: the snapshot has to be taken on confirming, not on
  // asking.
  page.store.set({ imagePrompt: '刚刚写下' });
  bridge.calls.length = 0;
  await confirmation!.onConfirm();
  expect(bridge.calls.filter(([name]) => /^(save|respond)/.test(name))).toEqual([
    ['saveGenerationWorkspaceSnapshot', anna.userId, expect.stringContaining('刚刚写下')],
    ['respondToAppClose', { requestId: 'second', confirmed: true }],
  ]);
});

test('an end that is decided is not asked about: the page says that it has heard, saves and answers', async () => {
  const steps: string[] = [];
  const { page, bridge } = openTestPage({ respondToAppClose: async ({ requestId }) => void steps.push(requestId) });
  // One save fails and the other takes 50 ms. The answer must wait for the slow one and must not
  // be held back by the failure.
  onTestFinished(saveBeforeLeaving(() => Promise.reject(new Error('磁盘已满'))));
  onTestFinished(
    saveBeforeLeaving(async () => {
      await new Promise((resolve) => setTimeout(resolve, 50));
      steps.push('saved');
    }),
  );
  bridge.emit('onAppCloseRequested', { ...question, isDecided: true });
  expect(page.store.get().confirmation).toBeNull();
  // The request id is sent back synchronously, before the saves are done, so the main process
  // knows early that the page is at work.
  expect(bridge.calls.at(-1)).toEqual(['setAppCloseState', expect.objectContaining({ requestId: 'only' })]);
  await vi.waitFor(() => expect(steps).toEqual(['saved', 'only']));
});

test('a canvas that can not be saved keeps the window open until the user gives its edits up', async () => {
  const { page, bridge } = openTestPage({ respondToAppClose: async () => true as never });
  onTestFinished(saveBeforeLeaving(() => Promise.reject(new Error('磁盘已满'))));
  page.store.set({ canvasDirty: { personal: false, infinite: true } });
  bridge.emit('onAppCloseRequested', question);
  const { confirmation } = page.store.get();
  await expect(confirmation!.onConfirm()).rejects.toThrow('无限画布未能保存。再次点击“退出”会放弃这些修改。');
  expect(bridge.calls.some(([name]) => name === 'respondToAppClose')).toBe(false);
  // The same confirmation is pressed again. The first press failed and gave the warning, so this
  // one closes without the save.
  await confirmation!.onConfirm();
  expect(bridge.calls.at(-1)).toEqual(['respondToAppClose', { requestId: 'only', confirmed: true }]);
});

test('unsaved retouching keeps the user in the editor until it is saved or given up', async () => {
  const opened = openTestPage();
  const { store, navigation } = opened.page;
  // Answers the editor's save request with a failure, once; the page must then stay where it is.
  const refuse = (event: Event): void => (event as CustomEvent).detail.complete(false);
  window.addEventListener('lensmora:personal-canvas-save-before-navigation', refuse, { once: true });
  store.set({ page: 'gallery', galleryViewMode: 'personalCanvas', canvasDirty: { personal: true, infinite: false } });
  opened.bridge.emit('onOpenSettings', undefined);
  expect(store.get().page).toBe('gallery');
  await expect(store.get().confirmation!.onConfirm()).rejects.toThrow('AI修图保存失败，已留在当前页面，请重试。');
  expect(store.get().page).toBe('gallery');
  navigation.navigateToPage('video');
  // The alternate button gives the edits up, so it clears the dirty mark and goes on to the page
  // asked for last.
  await store.get().confirmation!.onAlternate!();
  expect(store.get()).toMatchObject({ page: 'video', canvasDirty: { personal: false } });
});
