/*
 * Runs the sign-in screen through a login, a refusal, a locked keychain and saved accounts that
 * arrive late or are typed over. The helper renders it with a scripted keychain and two mocks: one
 * answers the request, the other is called once the user is let in. Between them lies a delay,
 * which stands still until a test advances the faked timers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AuthScreen } from '../../../renderer/app-shell/login/AuthScreen.tsx';
import type { SessionSummary } from '../../../shared/records/account.ts';
import { createGate } from '../../doubles/createGate.ts';
import { createScriptedBridge } from '../../doubles/createScriptedBridge.ts';

const session = { userId: 'u', accountId: 'tv-806214', username: '暮野家居', createdAt: '' };

// Just the timeouts are faked, so the delay before the user is let in passes only when a test says
// so.
beforeEach(() => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => vi.useRealTimers());

/**
 * Without settings the keychain is empty and answers at once. `keychain` holds back the reading of
 * the saved account, while `isKeychainLocked` makes only the saving fail.
 */
async function open({
  saved = null as { username: string; rememberPassword: boolean } | null,
  isKeychainLocked = false,
  keychain = Promise.resolve(),
}) {
  const bridge = createScriptedBridge({
    getSavedAuthCredentials: () => keychain.then(() => saved),
    saveAuthCredentials: () => (isKeychainLocked ? Promise.reject(new Error('钥匙串已锁定')) : Promise.resolve()),
  });
  const onAuthenticate = vi.fn<(...args: string[]) => Promise<SessionSummary>>(() => Promise.resolve(session));
  const onAuthenticated = vi.fn<(session: SessionSummary) => Promise<void>>(() => Promise.resolve());
  const screen = await render(
    <AuthScreen bridge={bridge.api} onAuthenticate={onAuthenticate} onAuthenticated={onAuthenticated} />,
  );
  return { ...bridge, screen, onAuthenticate, onAuthenticated };
}

test('two quick presses of Enter send one request, and the account is remembered by its id', async () => {
  const { screen, calls, onAuthenticate, onAuthenticated } = await open({});
  await screen.getByLabelText('账号 ID / 账号名').fill('暮野家居');
  await screen.getByLabelText('密码', { exact: true }).fill('secret');
  await screen.getByRole('checkbox').click();
  // The click on the checkbox took the focus, so it goes back to the password for Enter to be
  // pressed there.
  await screen.getByLabelText('密码', { exact: true }).click();
  await userEvent.keyboard('{Enter}{Enter}');
  expect(onAuthenticate.mock.calls).toEqual([['login', '暮野家居', 'secret']]);
  // The name typed was 暮野家居, but what is saved is the account id that came back with the session.
  expect(calls.at(-1)).toEqual([
    'saveAuthCredentials',
    { username: 'tv-806214', password: 'secret', rememberPassword: true },
  ]);
  // The request has already succeeded here; letting the user in still waits for the timer.
  expect(onAuthenticated).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(950);
  expect(onAuthenticated).toHaveBeenCalledWith(session);
});

test('a locked keychain is told, but does not keep the user out', async () => {
  const { screen, onAuthenticated } = await open({
    saved: { username: 'tv-806214', rememberPassword: false },
    isKeychainLocked: true,
  });
  // The sign-in uses the name filled in from the keychain, so it must have arrived before the
  // button is pressed.
  await expect.element(screen.getByLabelText('账号 ID / 账号名')).toHaveValue('tv-806214');
  await screen.getByRole('button', { name: '登录' }).click();
  // The alert comes from the refused save, which is tried although the password isn't to be
  // remembered.
  await expect.element(screen.getByRole('alert')).toHaveTextContent('钥匙串已锁定');
  await vi.advanceTimersByTimeAsync(950);
  expect(onAuthenticated).toHaveBeenCalledWith(session);
});

test('a refusal shows its sentence and leaves the fields for another try', async () => {
  const { screen, onAuthenticate } = await open({});
  // Rejects only the first request; the second press gets the default answer, a session.
  onAuthenticate.mockRejectedValueOnce(new Error('账号或密码不正确。'));
  await screen.getByText('创建账号').click();
  await screen.getByLabelText('账号名').fill('暮野');
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByRole('alert')).toHaveTextContent('账号或密码不正确。');
  await expect.element(screen.getByLabelText('账号名')).toHaveValue('暮野');
  await screen.getByRole('button', { name: '创建账号' }).click();
  expect(onAuthenticate).toHaveBeenCalledTimes(2);
  // The alert element stays in the page after the successful try, with its text emptied.
  await expect.element(screen.getByRole('alert')).toHaveTextContent(/^$/);
});

test('an account that the keychain names late takes no word from somebody who is typing another', async () => {
  // The keychain can't answer until the gate opens, which leaves time to type a name first.
  const gate = createGate();
  const { screen } = await open({ saved: { username: 'tv-806214', rememberPassword: false }, keychain: gate.opened });
  const name = screen.getByLabelText('账号 ID / 账号名');
  await name.fill('雪');
  gate.open();
  await gate.opened;
  // The opened gate doesn't mean that the screen has handled the answer yet. This step in the
  // browser gives it time, so that an overwritten name would show.
  await screen.getByLabelText('密码', { exact: true }).click();
  await expect.element(name).toHaveValue('雪');
});

test('another name that is begun just as the keychain answers takes the place of the account', async () => {
  const { screen } = await open({ saved: { username: 'tv-806214', rememberPassword: false } });
  const name = screen.getByLabelText('账号 ID / 账号名');
  await expect.element(name).toHaveValue('tv-806214');
  // Nothing is clicked or cleared before typing. The result is `xue` and not `tv-806214xue` only
  // if the filled-in name has the focus and is selected.
  await userEvent.keyboard('xue');
  await expect.element(name).toHaveValue('xue');
});
