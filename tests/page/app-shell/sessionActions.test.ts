/*
 * Checks what happens when session actions overlap or fail. Two tests hold an answer of the bridge
 * back with a gate, start an action without awaiting it, change the session or press again, and
 * only then open the gate. The other two sign out with unsaved work or with dialogs open and read
 * what is left in the store.
 */
import { expect, test, vi } from 'vitest';
import { createGate } from '../../doubles/createGate.ts';
import { anna, ben, openTestPage } from '../../doubles/openTestPage.ts';

test('a new account name that arrives after another sign-in renames nobody', async () => {
  const gate = createGate();
  const opened = openTestPage({
    updateAccountName: async (username) => {
      await gate.opened;
      return { ...anna, username };
    },
  });
  const { store, session } = opened.page;
  await vi.waitUntil(() => store.get().session);
  // Not awaited, because the answer waits for the gate. It carries Anna's account and arrives when
  // Ben is already signed in, so storing it would put Anna's record into Ben's session.
  const renaming = session.saveAccountName('安娜家居');
  await session.logoutSession();
  await session.adoptSession(ben);
  gate.open();
  await expect(renaming).rejects.toThrow('账户状态已变化，请重新打开个性化设置后确认名称。');
  expect(store.get().session).toEqual(ben);
});

test('two presses sign out once, so that nobody who signs in at once is thrown out', async () => {
  const gate = createGate();
  const { page, bridge } = openTestPage({ logout: () => gate.opened });
  const { store, session } = page;
  await vi.waitUntil(() => store.get().session);
  session.logoutWithGuards();
  // The first sign-out is still waiting at the gate, so this press meets one in progress and must
  // not send a second call.
  session.logoutWithGuards();
  expect(store.get().toast.text).toBe('正在退出登录…');
  gate.open();
  await vi.waitUntil(() => !store.get().session);
  await session.adoptSession(ben);
  expect(bridge.calls.filter(([name]) => name === 'logout')).toHaveLength(1);
  // The text about the running sign-out must be gone as well, not only the old session.
  expect(store.get()).toMatchObject({ session: ben, toast: { text: '' } });
});

test('who signs out hears that the workspace could not be saved', async () => {
  const saveGenerationWorkspaceSnapshot = vi.fn<() => Promise<void>>(async () => undefined);
  const { store, session } = openTestPage({ saveGenerationWorkspaceSnapshot }).page;
  // The mock starts to fail only after it has been called once, so the failure belongs to a later
  // save. The changed prompt gives the sign-out something new to store.
  await vi.waitUntil(() => saveGenerationWorkspaceSnapshot.mock.calls.length > 0);
  saveGenerationWorkspaceSnapshot.mockRejectedValue(new Error('The disk is full.'));
  store.set({ imagePrompt: '杯子' });
  await session.logoutSession();
  expect(store.get().toast.text).toContain('保存失败');
});

test('nothing that was open goes over to the next user', async () => {
  const { store, session } = openTestPage().page;
  await vi.waitUntil(() => store.get().session);
  const exportNotice = { tone: 'success', title: '导出成功', message: '/home/anna/杯子.png' } as const;
  store.set({ imageConfirmMode: 'single_product', isFeedbackOpen: true, configPanel: 'model', exportNotice });
  await session.logoutSession();
  await session.adoptSession(ben);
  // Every field set above appears here with its closed value; a field that survived would show Ben
  // something of Anna's.
  const closed = { imageConfirmMode: null, isFeedbackOpen: false, configPanel: null, exportNotice: null };
  expect(store.get()).toMatchObject(closed);
});
