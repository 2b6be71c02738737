import {
  type AccountAvatarClient,
  type AvatarRequestInit,
  type AvatarSessionCapture,
  createAccountAvatarClient,
} from './createAccountAvatarClient.ts';
import { BackendNetworkError } from '../backendErrors.ts';
import type { BackendSession } from '../session/BackendSession.ts';

export function createBackendAvatarClient(session: BackendSession, timeoutMs: number): AccountAvatarClient {
  return createAccountAvatarClient({
    timeoutMs,
    capture: (userId) => captureAvatarSession(session, userId),
    fetch: (path, init, capture) => fetchAccountAvatar(session, path, init, capture),
  });
}

function captureAvatarSession(session: BackendSession, userId: string): AvatarSessionCapture {
  const accountSwitched = '账号已切换，请重新操作。';
  const assertCurrent = session.watchAccount(accountSwitched);
  if (session.requireSession().userId !== userId) throw new Error(accountSwitched);
  return { userId, cacheKey: `${session.sessionEpoch}:${userId}`, assertCurrent };
}

/** Sends under the session that the call began with, and once more after a renewal of its token. */
export async function fetchAccountAvatar(
  session: BackendSession,
  path: string,
  init: AvatarRequestInit,
  capture: AvatarSessionCapture,
): Promise<Response> {
  const check = (): void => {
    init.signal.throwIfAborted();
    capture.assertCurrent();
  };
  const headers = {
    ...init.headers,
    // The content is checked by its announced length, which a compressed answer doesn't tell.
    'Accept-Encoding': 'identity',
    'X-Tovira-UserId': capture.userId,
  };
  return session.sendWithRenewal(path, { ...init, headers }, check, (cause) => {
    check();
    return new BackendNetworkError('头像服务暂时无法连接，请稍后刷新确认。', { cause });
  });
}
