/*
 * Signs users up, in and out, resumes a remembered session, and reports presence and feedback, all
 * through one shared BackendSession. Sign-up and login go through enter, which begins the session
 * from the answer; like a resumed session they end in welcome, which remembers the account and
 * sends a first heartbeat. The session can change during any wait, so profile reads and logout
 * compare it again before they act on it. The only state kept here is the credentials of a sign-up
 * whose answer was lost.
 */
import { isDeepStrictEqual } from 'node:util';
import type {
  AccountListEntry,
  AuthCredentials,
  FeedbackSubmission,
  SessionSummary,
} from '../../shared/records/account.ts';
import { isDiskError } from '../../shared/node/isDiskError.ts';
import { isPassing, readObstacle } from '../../shared/obstacles.ts';
import { withTimeLimit } from '../../shared/withTimeLimit.ts';
import { name, record } from '../../shared/node/recordReaders.ts';
import { readAnswer } from './readAnswer.ts';
import type { BackendSession } from './session/BackendSession.ts';
import type { RememberedAccountsFile } from './session/RememberedAccountsFile.ts';
import {
  completeProfile,
  normalizeAuthResponse,
  sessionProfile,
  type StoredBackendSession,
} from './session/StoredBackendSession.ts';

export interface FeedbackReceipt {
  id: string;
  createdAt: string;
}

interface AccountDependencies {
  session: BackendSession;
  accounts: RememberedAccountsFile;
  /** Called when another session begins or this one ends. */
  forgetAvatar: () => void;
}

const feedbackAnswer = record<{ feedback: FeedbackReceipt }>({ feedback: record<FeedbackReceipt>({ id: name }) });

/** Logging out and quitting wait no longer than this for a backend that doesn't answer. */
const offlineMarkTimeout = 2000;
/** Signing in waits for the first heartbeat. */
const heartbeatTimeout = 5000;

/** Sign-in, the accounts of this computer, presence and feedback. */
export function createAccountEndpoints({ session, accounts, forgetAvatar }: AccountDependencies) {
  /** Of a sign-up whose answer was lost: the account may be there, and would refuse its own name. */
  let unansweredSignUp: AuthCredentials | undefined;

  async function signUp(credentials: AuthCredentials): Promise<SessionSummary> {
    const register = () => enter('/api/auth/register', credentials);
    // Compared by value, since a second attempt may bring a new object with the same content. With
    // nothing remembered this is false.
    const isRepeated = isDeepStrictEqual(credentials, unansweredSignUp);
    // Cleared before the attempt, so that a final refusal leaves no credentials behind.
    unansweredSignUp = undefined;
    try {
      // When the first attempt did create the account, login succeeds where register would find
      // the name taken; if login fails, register runs after all. The await is needed for the catch
      // below to see a rejection.
      return await (isRepeated ? login(credentials).catch(register) : register());
    } catch (error) {
      // Only a passing obstacle leaves it open whether the account was made; any other error is an
      // answer.
      if (isPassing(readObstacle(error))) unansweredSignUp = credentials;
      throw error;
    }
  }

  function login(credentials: AuthCredentials): Promise<SessionSummary> {
    return enter('/api/auth/login', credentials);
  }

  async function resumeRememberedSession(): Promise<SessionSummary | null> {
    const stored = await session.findResumableSession();
    if (!stored) return null;
    // The token has to be fresh before the profile is asked for, and the profile is adopted before
    // welcome reads the session again.
    await session.ensureFreshSession(stored);
    const profile = await readProfile();
    await session.adoptProfile(profile);
    await welcome(profile);
    return profile;
  }

  async function readProfile(): Promise<SessionSummary> {
    // The watch starts before the request, so a switch of account while it runs is noticed
    // afterwards.
    const requireSameAccount = session.watchAccount('账号已切换，请重新操作。');
    const me = readAnswer(
      await session.request('/api/me'),
      record<{ session: SessionSummary }>({ session: sessionProfile }),
    );
    const known = requireSameAccount();
    // The local account may be unchanged while the answer names another user, so the two ids are
    // compared as well.
    if (me.session.userId !== known.userId) throw new Error('账号已切换，请重新操作。');
    return completeProfile(me.session, known);
  }

  /** The user may have taken another name on another computer, or takes one here meanwhile. */
  async function refreshProfile(): Promise<void> {
    const known = session.getSession()?.username;
    const profile = await readProfile();
    // If the name was "a" and the answer says "b", it is adopted only while the session still says
    // "a". A name taken here during the request may be newer than the answer and stays.
    const isNews = profile.username !== known && session.getSession()?.username === known;
    if (!isNews) return;
    await session.adoptProfile(profile);
    await accounts.rememberAccount(() => profile);
  }

  async function listAccounts(): Promise<AccountListEntry[]> {
    const [entries, remembered] = await Promise.all([accounts.readCachedAccounts(), session.getRememberedSession()]);
    return entries.map(({ userId, accountId, username, createdAt }) => ({
      userId,
      accountId: accountId || username,
      username,
      createdAt,
      remembered: userId === remembered?.userId,
    }));
  }

  /** Forgets the account on this computer; the server keeps it. */
  async function deleteAccount(userId: string): Promise<void> {
    await accounts.forgetAccount(userId);
    // Asked before forgetUser, while the session can still tell whether this user is the one
    // signed in.
    if (session.getSession()?.userId === userId) forgetAvatar();
    await session.forgetUser(userId);
  }

  async function logout(): Promise<void> {
    // A snapshot from before the wait; the lines below compare the live session with it.
    const { sessionEpoch, currentSession } = session;
    // A failed report is ignored, so that logging out also works offline.
    await markOffline().catch(() => undefined);
    // A renewed token alone, or a new epoch alone, doesn't stop the logout. Only when both changed
    // has somebody signed in during the wait, and that session must not be ended.
    const hasNewToken = session.currentSession?.token !== currentSession?.token;
    const hasNewSession = session.sessionEpoch !== sessionEpoch && hasNewToken;
    if (hasNewSession) return;
    forgetAvatar();
    await session.endSession();
  }

  async function heartbeat(): Promise<void> {
    await reportPresence('/api/presence/heartbeat', heartbeatTimeout);
  }

  /** Leaves the session as it is. */
  async function markOffline(): Promise<void> {
    // With nobody signed in there is no presence to end, and no request is sent.
    if (session.currentSession) await reportPresence('/api/auth/logout', offlineMarkTimeout);
  }

  async function submitFeedback(
    feedback: FeedbackSubmission & { appVersion: string; userAgent: string },
  ): Promise<FeedbackReceipt> {
    const answer = await session.request('/api/feedback', { method: 'POST', body: feedback });
    const { id, createdAt } = readAnswer(answer, feedbackAnswer).feedback;
    return { id, createdAt };
  }

  /** Stops waiting, but a token refresh that the request has begun goes on, since others share it. */
  async function reportPresence(endpoint: string, timeout: number): Promise<void> {
    const overdue = new Error('云端服务没有及时响应，已停止等待。');
    // The callback takes no abort signal, so the time limit ends the waiting and not the request.
    await withTimeLimit(timeout, overdue, () => session.request(endpoint, { method: 'POST' }));
  }

  async function enter(endpoint: string, credentials: AuthCredentials): Promise<SessionSummary> {
    const answer = await session.request(endpoint, { method: 'POST', body: credentials, skipAuth: true });
    return setAuthenticatedSession(normalizeAuthResponse(answer, false, session.clock.now()));
  }

  async function setAuthenticatedSession(stored: StoredBackendSession): Promise<SessionSummary> {
    // The former account's avatar goes before the new session begins, so that it can't appear
    // under the new one.
    forgetAvatar();
    await session.beginSession(stored);
    await welcome(stored.session);
    return stored.session;
  }

  async function welcome(profile: SessionSummary): Promise<void> {
    // The session is read when this callback runs, so a name adopted since then is kept. The given
    // profile serves when another user, or nobody, is signed in by that time.
    const remembered = accounts.rememberAccount(() => {
      const current = session.getSession();
      return current?.userId === profile.userId ? current : profile;
    });
    await remembered.catch((error: unknown) => {
      if (!isDiskError(error)) throw error; // with a full disk the user has to come in all the same, to free space
    });
    // Presence is not worth failing a sign-in for; a silent backend delays it by 5 seconds at
    // most.
    await heartbeat().catch(() => undefined);
  }

  return {
    signUp,
    login,
    resumeRememberedSession,
    refreshProfile,
    listAccounts,
    deleteAccount,
    logout,
    heartbeat,
    markOffline,
    submitFeedback,
  };
}
