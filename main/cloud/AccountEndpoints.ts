/*
 * Signs users up, in and out through the shared `BackendSession` and keeps the list of remembered
 * accounts in step with it. Signing up and logging in both pass through `#enter`, which asks the
 * backend, begins the session and then welcomes the user. A stored session takes another path: it
 * is refreshed and checked against the backend's profile before it is adopted. Presence calls have
 * a time limit, and their failure stops neither signing in nor logging out.
 */
import type {
  AccountListEntry,
  AuthCredentials,
  FeedbackSubmission,
  SessionSummary,
} from '../../shared/records/account.ts';
import { withTimeLimit } from '../../shared/withTimeLimit.ts';
import type { BackendSession } from './session/BackendSession.ts';
import type { RememberedAccountsFile } from './session/RememberedAccountsFile.ts';
import { type AuthResponse, normalizeAuthResponse, type StoredBackendSession } from './session/StoredBackendSession.ts';

export interface FeedbackReceipt {
  id: string;
  createdAt: string;
}

export interface AccountDependencies {
  session: BackendSession;
  accounts: RememberedAccountsFile;
  /** Called when another session begins or this one ends. */
  forgetAvatar: () => void;
}

/** Logging out and quitting wait no longer than this for a backend that doesn't answer. */
const offlineMarkTimeout = 2000;
/** Signing in waits for the first heartbeat. */
const heartbeatTimeout = 5000;

/** Sign-in, the accounts of this computer, presence and feedback. */
export class AccountEndpoints {
  readonly #session: BackendSession;
  readonly #accounts: RememberedAccountsFile;
  readonly #forgetAvatar: () => void;

  constructor({ session, accounts, forgetAvatar }: AccountDependencies) {
    this.#session = session;
    this.#accounts = accounts;
    this.#forgetAvatar = forgetAvatar;
  }

  signUp(credentials: AuthCredentials): Promise<SessionSummary> {
    return this.#enter('/api/auth/register', credentials);
  }

  login(credentials: AuthCredentials): Promise<SessionSummary> {
    return this.#enter('/api/auth/login', credentials);
  }

  async resumeRememberedSession(): Promise<SessionSummary | null> {
    const stored = await this.#session.readStoredSession();
    if (!stored) return null;
    await this.#session.ensureFreshSession(stored);
    // The watch starts before the profile is requested, so that a switch of account during the
    // wait is noticed. An answer without a profile fails the comparison below as well.
    const requireSameAccount = this.#session.watchAccount('账号已切换，请重新操作。');
    const { session: profile } = await this.#session.request<{ session?: SessionSummary }>('/api/me');
    if (profile?.userId !== requireSameAccount().userId) throw new Error('账号已切换，请重新操作。');
    await this.#session.adoptProfile(profile);
    await this.#welcome(profile);
    return profile;
  }

  async listAccounts(): Promise<AccountListEntry[]> {
    const [entries, remembered] = await Promise.all([
      this.#accounts.readCachedAccounts(),
      this.#session.getRememberedSession(),
    ]);
    // An entry with an empty `accountId` shows its username instead. Without a remembered session
    // no user id matches, and every entry comes out as not remembered.
    return entries.map(({ userId, accountId, username, createdAt }) => ({
      userId,
      accountId: accountId || username,
      username,
      createdAt,
      remembered: userId === remembered?.userId,
    }));
  }

  /** Forgets the account on this computer; the server keeps it. */
  async deleteAccount(userId: string): Promise<void> {
    await this.#accounts.forgetAccount(userId);
    // Asked before `forgetUser`, while the session is still as it was. Removing an account other
    // than the one signed in leaves the avatar alone.
    if (this.#session.getSession()?.userId === userId) this.#forgetAvatar();
    await this.#session.forgetUser(userId);
  }

  async logout(): Promise<void> {
    // Noted before the wait below, during which somebody may sign in again.
    const { sessionEpoch, currentSession } = this.#session;
    // A backend that can't be reached must not keep the user signed in, so the failure is dropped.
    await this.markOffline().catch(() => undefined);
    const hasNewToken = this.#session.currentSession?.token !== currentSession?.token;
    // Both must have changed. Epoch 3 to 4 with a new token is another sign-in, which stays
    // untouched; a new token under the same epoch is still the session to be ended.
    const hasNewSession = this.#session.sessionEpoch !== sessionEpoch && hasNewToken;
    if (hasNewSession) return;
    this.#forgetAvatar();
    await this.#session.endSession();
  }

  async heartbeat(): Promise<void> {
    await this.#reportPresence('/api/presence/heartbeat', heartbeatTimeout);
  }

  /** Leaves the session as it is. */
  async markOffline(): Promise<void> {
    if (this.#session.currentSession) await this.#reportPresence('/api/auth/logout', offlineMarkTimeout);
  }

  async submitFeedback(
    feedback: FeedbackSubmission & { appVersion: string; userAgent: string },
  ): Promise<FeedbackReceipt> {
    const answer = await this.#session.request<{ feedback: FeedbackReceipt }>('/api/feedback', {
      method: 'POST',
      body: feedback,
    });
    // Picks the two members out, so that nothing else in the answer reaches the caller.
    return { id: answer.feedback.id, createdAt: answer.feedback.createdAt };
  }

  /** Stops waiting, but a token refresh that the request has begun goes on, since others share it. */
  async #reportPresence(endpoint: string, timeout: number): Promise<void> {
    const overdue = new Error('云端服务没有及时响应，已停止等待。');
    await withTimeLimit(timeout, overdue, () => this.#session.request(endpoint, { method: 'POST' }));
  }

  async #enter(endpoint: string, credentials: AuthCredentials): Promise<SessionSummary> {
    const answer = await this.#session.request<AuthResponse>(endpoint, {
      method: 'POST',
      body: credentials,
      skipAuth: true,
    });
    return this.#setAuthenticatedSession(normalizeAuthResponse(answer));
  }

  async #setAuthenticatedSession(session: StoredBackendSession): Promise<SessionSummary> {
    // Goes before the new session begins, so that the picture of the previous user is never met
    // under the next one.
    this.#forgetAvatar();
    await this.#session.beginSession(session);
    await this.#welcome(session.session);
    return session.session;
  }

  async #welcome(profile: SessionSummary): Promise<void> {
    // Handed over as a function, so the profile is taken when it is called and not now. If the
    // session has a newer profile of the same user by then, that one is remembered; if another
    // user is signed in, the profile given here is.
    await this.#accounts.rememberAccount(() => {
      const current = this.#session.getSession();
      return current?.userId === profile.userId ? current : profile;
    });
    // The session already stands, so a failed or late heartbeat doesn't turn the sign-in into an
    // error.
    await this.heartbeat().catch(() => undefined);
  }
}
