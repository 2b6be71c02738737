/*
 * Renders the whole app over a scripted bridge and watches how it copes with pages that throw, and
 * what it reports about the question asked on closing. Two tests break the personal centre, one
 * through a bridge call and one through a record, and then leave it or mend the record. The last
 * sends a close request from the bridge and reads the recorded calls to see which request the app
 * says it is showing.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { AppRoot } from '../../../renderer/app-shell/AppRoot.tsx';
import { createCloseConfirmationRequest } from '../../../main/window/closeConfirmation.ts';
import type { AppCloseState } from '../../../shared/records/app.ts';
import type { ProductShotRequest } from '../../../shared/records/generation.ts';
import { createScriptedBridge } from '../../doubles/createScriptedBridge.ts';
import { anna, createJob } from '../../doubles/openTestPage.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('from a page that can’t be drawn, the sidebar leads on', async () => {
  // The failure is provoked, so what is logged about it is kept out of the test output.
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const { api } = createScriptedBridge({
    getSession: async () => anna,
    // This throws at the call itself instead of returning a rejected promise, so a catch on the
    // promise would not stop it.
    getPaymentConfig: () => {
      throw new Error('坏了');
    },
  });
  vi.stubGlobal('lensmora', api);
  const screen = await render(<AppRoot />);
  await screen.getByRole('button', { name: '充值', exact: true }).click();
  await expect.element(screen.getByText('暂时无法打开个人中心，请重试。')).toBeVisible();
  await screen.getByRole('button', { name: '图片生成', exact: true }).click();
  await expect.element(screen.getByRole('heading', { name: '一键商拍套装' })).toBeVisible();
});

test('a page that can’t be drawn for one of its records comes back once that is corrected', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const job = createJob({ presetIds: ['scene'], providerId: 'tovira-cloud' } as ProductShotRequest);
  // A result that is null makes the page throw while it is drawn. The bridge reads the variable at
  // each call, so assigning it later is enough to correct the record.
  let history = [{ ...job, results: [null] as never }];
  const { api } = createScriptedBridge({ getSession: async () => anna, listHistory: async () => history });
  vi.stubGlobal('lensmora', api);
  const screen = await render(<AppRoot />);
  await screen.getByRole('button', { name: '个人中心', exact: true }).click();
  await expect.element(screen.getByText('暂时无法打开个人中心，请重试。')).toBeVisible();
  history = [job as never];
  // The focus event makes the app read its history again; no click is needed for the page to
  // return.
  window.dispatchEvent(new Event('focus'));
  await expect.element(screen.getByRole('tab', { name: '作品' })).toBeVisible();
});

test('the main process knows whether its question is on the screen', async () => {
  const bridge = createScriptedBridge({
    getSession: async () => null,
    setAppCloseState: async () => {},
    respondToAppClose: async () => {},
  });
  vi.stubGlobal('lensmora', bridge.api);
  const screen = await render(<AppRoot />);
  // Keeps the request id of each report, also when it is undefined, so the last entry is the state
  // told last.
  const shownRequests = () =>
    bridge.calls.flatMap(([name, state]) => (name === 'setAppCloseState' ? [(state as AppCloseState).requestId] : []));
  bridge.emit('onAppCloseRequested', createCloseConfirmationRequest('only', [], { hasUnsavedContent: false }));
  await expect.poll(() => shownRequests().at(-1)).toBe('only');
  await screen.getByRole('button', { name: '取消' }).click();
  // An empty list would give undefined as well, but the poll for `only` above has already shown
  // that reports arrive.
  await expect.poll(() => shownRequests().at(-1)).toBeUndefined();
});
