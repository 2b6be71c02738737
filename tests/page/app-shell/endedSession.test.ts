/*
 * Plays the end of a session in two ways: the backend no longer knows the user, or a remembered
 * session can be taken up again. Variables outside the page hold what the backend would keep, and
 * the scripted bridge reads them at each call. The first test follows a draft through sign-out and
 * back, the second a question that must vanish without the user answering it.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { ObstacleError } from '../../../shared/obstacles.ts';
import { saveBeforeLeaving } from '../../../renderer/page/leavingSaves.ts';
import { anna, createImage, openTestPage } from '../../doubles/openTestPage.ts';

test('a session that the backend has ended leads to the sign-in, with the work kept', async () => {
  // What outlives a sign-out of the page: the session known to the backend and the last saved
  // workspace.
  const main = { session: anna as typeof anna | null, workspace: null as string | null };
  const savedScreens: string[] = [];
  // What saveBeforeLeaving returns is run when the test ends, also when an expectation fails.
  onTestFinished(saveBeforeLeaving(async () => void savedScreens.push('canvas')));
  const { page } = openTestPage({
    getSession: async () => main.session,
    getWallet: async () => {
      if (!main.session) throw new Error('请先登录账号。');
      return {} as never;
    },
    saveGenerationWorkspaceSnapshot: async (_userId, text) => void (main.workspace = text as string),
    getGenerationWorkspaceSnapshot: async () => main.workspace,
  });
  const { store, session, status, imageGeneration } = page;
  await vi.waitUntil(() => store.get().areImageCataloguesLoaded);
  store.set({ imagePrompt: '窗边的杯子', importedImages: [createImage()] });
  // Only the backend forgets the session; the page still holds the user until the status is
  // refreshed.
  main.session = null;
  imageGeneration.enqueueImageConfiguration('draft');
  await status.refreshStatus();
  expect(store.get().toast.text).not.toContain('暂未刷新');
  // Clears any question left from the refresh, so the one confirmed below can only come from the
  // sign-out.
  store.set({ confirmation: null });
  session.logoutWithGuards(); // drafts don't lock the user in
  await store.get().confirmation?.onConfirm();
  expect(store.get()).toMatchObject({ session: null, imagePrompt: '' });
  // The registered save has run once, although the session was already over.
  expect(savedScreens).toEqual(['canvas']);

  main.session = anna;
  await session.adoptSession(anna);
  await vi.waitUntil(() => store.get().imagePrompt === '窗边的杯子');
  // The configuration queued before the sign-out is back too, so the queue was saved along with
  // the prompt.
  expect(store.get().imageQueue).toHaveLength(1);
});

test('a session that a busy cloud has ended comes back without its user, and takes the question along', async () => {
  // Becomes true only through resumeRememberedSession, so the wallet can't be read until the
  // session has been resumed.
  let isSignedIn = false;
  const { page } = openTestPage({
    getWallet: async () => {
      if (!isSignedIn) throw new ObstacleError('session', '请先登录账号。');
      return {} as never;
    },
    resumeRememberedSession: async () => {
      isSignedIn = true;
      return anna;
    },
  });
  const { store } = page;
  store.set({ obstacle: 'session', isSessionOver: true });
  expect(store.get().confirmation?.title).toBe('登录已过期');
  // Coming back to the window starts the new try. The obstacle and the question must then go
  // without a click.
  window.dispatchEvent(new Event('focus'));
  await vi.waitUntil(() => !store.get().obstacle);
  expect(store.get()).toMatchObject({ isSessionOver: false, confirmation: null });
});
