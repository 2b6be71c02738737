/*
 * Checks which ways off a page are refused while work is going on, and which canvases a user finds
 * open after signing in again. Each test signs a user in through openTestPage, calls the page's
 * actions directly and reads the outcome from the store. The bridge records its calls by name,
 * which shows whether a refused sign-out got through to it.
 */
import { expect, test, vi } from 'vitest';
import { anna, ben, openTestPage } from '../../doubles/openTestPage.ts';

async function open() {
  const opened = openTestPage();
  const { store } = opened.page;
  // Returning before the session is there would let a test run its actions on a page without a
  // user.
  await vi.waitUntil(() => store.get().session);
  return { ...opened, store };
}

test('nobody leaves the canvas, or the app, while one of its nodes runs', async () => {
  const { page, store, bridge } = await open();
  const place = { page: 'gallery', galleryViewMode: 'infiniteCanvas', personalCenterTab: 'overview' } as const;
  store.set({ ...place, isInfiniteGenerationActive: true });
  const ways: [() => void, string][] = [
    [() => page.navigation.navigateToPage('image'), '再离开无限画布。'],
    [() => page.navigation.openRechargePage(), '再离开无限画布。'],
    [() => page.navigation.changeGalleryViewMode('works'), '再离开无限画布。'],
    [() => page.navigation.retouchPreview({ src: '', title: '', filePath: '/cup.png' }), '再离开无限画布。'],
    [() => page.session.logoutWithGuards(), '再退出登录。'],
  ];
  // A refused attempt must leave the place untouched, so each attempt starts where the one before
  // it did.
  for (const [leave, end] of ways) {
    leave();
    expect(store.get()).toMatchObject(place);
    expect(store.get().toast.text).toBe(`单节点生成仍在处理中；请等待完成或先取消，${end}`);
  }
  // The same call that was refused in the loop now succeeds, with nothing but this flag changed.
  store.set({ isInfiniteGenerationActive: false });
  page.navigation.openRechargePage();
  expect(store.get()).toMatchObject({ page: 'personal', personalCenterTab: 'recharge' });
  expect(bridge.calls.map(([name]) => name)).not.toContain('logout');
});

test('a single draft refuses the sign-out and shows its queue', async () => {
  const { page, store, bridge } = await open();
  page.imageGeneration.enqueueImageConfiguration('draft', false);
  page.session.logoutWithGuards();
  expect(store.get()).toMatchObject({ isImageQueueOpen: true, isVideoQueueOpen: false });
  expect(bridge.calls.map(([name]) => name)).not.toContain('logout');
});

test('the canvases open again what the same user had open, also after a sign-out, and nothing of somebody else', async () => {
  const { page, store } = await open();
  page.navigation.setActivePersonalCanvasProject('of-anna');
  await page.session.logoutSession();
  await page.session.adoptSession(anna);
  expect(store.get().activeCanvasProjects).toEqual({ personal: 'of-anna', infinite: null });
  // Anna finds nothing the second time either: her open canvas outlives her own sign-out, but not
  // a session of Ben in between.
  for (const user of [ben, anna]) {
    await page.session.logoutSession();
    await page.session.adoptSession(user);
    expect(store.get().activeCanvasProjects).toEqual({ personal: null, infinite: null });
  }
});
