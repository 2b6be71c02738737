import type { SessionSummary } from '../../../shared/records/account.ts';
import { name, record, text } from '../../../shared/node/recordReaders.ts';
import { readAnswer } from '../readAnswer.ts';
import { UnreadableAnswerError } from '../managedRequestErrors.ts';

/** The signed-in session: held in memory, and kept by the session store. */
export interface StoredBackendSession {
  token: string;
  /** Empty when the sign-in gave none. */
  refreshToken: string;
  accessTokenExpiresAt: string;
  refreshTokenExpiresAt: string;
  /** The server's profile of the user, whole. */
  session: SessionSummary;
}

export interface BackendSessionStore {
  get(): Promise<StoredBackendSession | null>;
  save(session: StoredBackendSession): Promise<void>;
  clear(): Promise<void>;
}

/** What sign-up, login and refresh answer. */
export interface AuthResponse {
  token: string;
  refreshToken?: string;
  accessTokenExpiresAt?: string;
  refreshTokenExpiresAt?: string;
  session: SessionSummary;
}

const assumedTokenLife = 600_000;

export const sessionProfile = record<SessionSummary>(
  { userId: name },
  { accountId: text, username: text, createdAt: text },
);

/** An answer that tells only whose it is takes no name away. */
export function completeProfile(told: SessionSummary, known: SessionSummary): SessionSummary {
  return {
    ...told,
    accountId: told.accountId || known.accountId,
    username: told.username || known.username,
    createdAt: told.createdAt || known.createdAt,
  };
}

const authResponse = record<AuthResponse>(
  { token: name, session: sessionProfile },
  { refreshToken: text, accessTokenExpiresAt: text, refreshTokenExpiresAt: text },
);

/** `now` is the cloud's time, as are all expiries. */
export function normalizeAuthResponse(
  response: unknown,
  requireRefreshToken = false,
  now = Date.now(),
): StoredBackendSession {
  const answer = readAnswer(response, authResponse, '登录响应格式异常，请重新登录。');
  const { token, refreshToken, accessTokenExpiresAt, refreshTokenExpiresAt, session } = answer;
  if (requireRefreshToken && !refreshToken) {
    throw new UnreadableAnswerError('登录刷新响应格式异常，请重新登录。');
  }
  const assumedExpiry = new Date(now + assumedTokenLife).toISOString();
  return {
    token,
    refreshToken: refreshToken || '',
    accessTokenExpiresAt: accessTokenExpiresAt ?? assumedExpiry,
    refreshTokenExpiresAt: refreshTokenExpiresAt ?? assumedExpiry,
    session,
  };
}
