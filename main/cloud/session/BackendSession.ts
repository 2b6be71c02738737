import type { SessionSummary } from '../../../shared/records/account.ts';
import { findStatusObstacle, ObstacleError } from '../../../shared/obstacles.ts';
import { createSerialQueue } from '../../../shared/node/createSerialQueue.ts';
import { timeLimits } from '../timeLimits.ts';
import type { HttpFetch, HttpRequestInit } from '../fetchPatiently.ts';
import {
  describeErrorAnswer,
  isForeignRefusal,
  parseJsonAnswer,
  readServerMessage,
  safeParseJson,
  translateBackendError,
} from '../backendAnswers.ts';
import { BackendNetworkError, unreachableMessage } from '../backendErrors.ts';
import { readText } from '../readText.ts';
import { CloudClock } from './CloudClock.ts';
import {
  type BackendSessionStore,
  completeProfile,
  normalizeAuthResponse,
  type StoredBackendSession,
} from './StoredBackendSession.ts';

/** The token and the user that one operation begins with and keeps to its end. */
export interface CapturedSession {
  readonly token: string;
  readonly userId: string;
}

export interface BackendRequestInit extends Omit<HttpRequestInit, 'headers'> {
  headers?: Record<string, string>;
}

export interface BackendRequestOptions {
  method?: string;
  /** Sent as JSON. */
  body?: unknown;
  headers?: Record<string, string>;
  skipAuth?: boolean;
  /** For answers that may be larger than a record. */
  maximumBytes?: number;
}

interface BackendSessionOptions {
  /** Without a trailing slash. */
  baseUrl: string;
  fetchImpl: HttpFetch;
  sessionStore: BackendSessionStore;
}

interface SessionRefreshFlight {
  epoch: number;
  refreshToken: string;
  result: Promise<StoredBackendSession>;
}

/** A token with no more than this left, in milliseconds, is renewed before it is used. */
const renewalMargin = 60_000;

const signInFirst = '请先登录账号。';
const refreshEndpoint = '/api/auth/refresh';

/** The one signed-in session and the requests that go out under it. Every endpoint module works through it. */
export class BackendSession {
  readonly baseUrl: string;
  readonly fetchImpl: HttpFetch;
  readonly clock = new CloudClock();
  /** Changes of the store, one after another. */
  readonly mutateSessionStore = createSerialQueue();
  currentSession: StoredBackendSession | null = null;
  /** Counts the sign-ins, logouts and refused refreshes: the changes that void work under way. */
  sessionEpoch = 0;
  readonly #store: BackendSessionStore;
  #sessionProfileVersion = 0;
  #refreshSessionFlight: SessionRefreshFlight | null = null;
  /** Ended because the backend could not renew it just then. It has refused nobody. */
  #unrenewed: StoredBackendSession | null = null;

  constructor({ baseUrl, fetchImpl, sessionStore }: BackendSessionOptions) {
    this.baseUrl = baseUrl;
    this.fetchImpl = fetchImpl;
    this.#store = sessionStore;
  }

  getSession(): SessionSummary | null {
    return this.currentSession?.session ?? null;
  }

  requireSession(): SessionSummary {
    const session = this.getSession();
    if (!session) throw new ObstacleError('session', signInFirst);
    return session;
  }

  /** The stored profile when nobody is signed in; without a network call. */
  async getRememberedSession(): Promise<SessionSummary | null> {
    return (await this.readStoredSession())?.session ?? null;
  }

  /** False once the user has changed, and after a mere refresh of the token too. */
  isCurrent({ token, userId }: CapturedSession): boolean {
    return this.currentSession?.token === token && this.currentSession.session.userId === userId;
  }

  /** Notes who is signed in. The check that it gives throws `message` once that has changed, else tells the profile. */
  watchAccount(message: string): () => SessionSummary {
    const epoch = this.sessionEpoch;
    const { userId, accountId } = this.requireSession();
    return () => {
      const session = this.getSession();
      const isSame = epoch === this.sessionEpoch && session?.userId === userId && session.accountId === accountId;
      if (!isSame) throw new ObstacleError('session', message);
      return session;
    };
  }

  /**
   * The plain call: JSON there and back, for as long as it moves; a 401 renews the token and sends once more. What comes
   * back may be anything: `readAnswer` tells whether it is an answer.
   */
  async request(endpoint: string, options: BackendRequestOptions = {}): Promise<unknown> {
    const { method, body, headers, skipAuth, maximumBytes } = options;
    const init =
      body === undefined
        ? { method, headers }
        : { method, headers: { ...headers, 'Content-Type': 'application/json' }, body: JSON.stringify(body) };
    const response = skipAuth ? await this.#send(endpoint, init) : await this.#sendSignedIn(endpoint, init);
    const text = await readText(response, maximumBytes).catch((cause: unknown) => {
      throw new ObstacleError('line', unreachableMessage, { cause });
    });
    if (isForeignRefusal(response, text)) throw new ObstacleError('line', unreachableMessage);
    const payload = text ? safeParseJson(text) : {};
    if (!response.ok) {
      const message = translateBackendError(readServerMessage(payload));
      throw new ObstacleError(findStatusObstacle(response.status), message, { cause: response.status });
    }
    return payload;
  }

  async authenticatedFetch(endpoint: string, init?: BackendRequestInit): Promise<Response> {
    const { token, session } = await this.takeFreshSession();
    return this.authenticatedFetchWithSession({ token, userId: session.userId }, endpoint, init);
  }

  /** Sends once under the given session, whatever has become of it, and hands the answer back as it is. */
  async authenticatedFetchWithSession(
    { token }: CapturedSession,
    endpoint: string,
    init: BackendRequestInit = {},
  ): Promise<Response> {
    return this.#send(
      endpoint,
      { silenceLimitMs: timeLimits.thinking, ...withBearer(init, token) },
      (cause) => new BackendNetworkError(unreachableMessage, { cause }),
    );
  }

  /** The failure that an answer outside 2xx stands for. */
  async responseError(response: Response): Promise<Error> {
    return new ObstacleError(findStatusObstacle(response.status), await describeErrorAnswer(response));
  }

  /**
   * Sends with a fresh token and, after a 401, once more with a renewed one. `assertCurrent` throws when that would go
   * out under another account than the first time.
   */
  async sendWithRenewal(
    endpoint: string,
    init: BackendRequestInit,
    assertCurrent: () => void,
    describeFailure: (cause: unknown, isRepeated: boolean) => Error,
  ): Promise<Response> {
    const { token } = await this.takeFreshSession();
    const send = (bearer: string): Promise<Response> => {
      assertCurrent();
      return this.#send(endpoint, withBearer(init, bearer), (cause) => describeFailure(cause, bearer !== token));
    };
    const response = await send(token);
    // A refused refresh can't be mended by another one.
    if (response.status !== 401 || endpoint === refreshEndpoint) return response;
    await response.body?.cancel().catch(() => undefined);
    assertCurrent();
    const isRenewed = this.currentSession?.token !== token;
    const renewed = isRenewed ? await this.takeFreshSession() : await this.refreshSession();
    return send(renewed.token);
  }

  /** The signed-in or else the remembered session, good for another minute at least. It is current from then on. */
  async takeFreshSession(): Promise<StoredBackendSession> {
    return this.ensureFreshSession(this.currentSession ?? (await this.readStoredSession()));
  }

  async ensureFreshSession(stored: StoredBackendSession | null): Promise<StoredBackendSession> {
    if (!stored) throw new ObstacleError('session', signInFirst);
    const active = (this.currentSession ??= stored);
    const timeLeft = Date.parse(this.clock.toLocalTime(active.accessTokenExpiresAt)) - Date.now();
    return timeLeft > renewalMargin ? active : this.refreshSession(active);
  }

  /** Any number of callers share one refresh. */
  async refreshSession(stored = this.currentSession): Promise<StoredBackendSession> {
    if (!stored?.refreshToken) throw new ObstacleError('session', '登录已过期，请重新登录。');
    const epoch = this.sessionEpoch;
    const { refreshToken } = stored;
    if (this.#refreshSessionFlight?.epoch === epoch && this.#refreshSessionFlight.refreshToken === refreshToken) {
      return this.#refreshSessionFlight.result;
    }
    const flight = { epoch, refreshToken, result: this.#refresh(stored, epoch) };
    this.#refreshSessionFlight = flight;
    try {
      return await flight.result;
    } finally {
      if (this.#refreshSessionFlight === flight) this.#refreshSessionFlight = null;
    }
  }

  /**
   * The current session, or what the store remembers. Waits for the changes of the store that are already queued, so
   * that a session just logged out of is never taken up again.
   */
  async readStoredSession(): Promise<StoredBackendSession | null> {
    if (this.currentSession) return this.currentSession;
    const epoch = this.sessionEpoch;
    await this.mutateSessionStore(() => undefined);
    const stored = await this.#readStore();
    return epoch === this.sessionEpoch ? stored : null;
  }

  /** What can be signed in again without its user: the remembered session, or one that a busy backend has ended. */
  async findResumableSession(): Promise<StoredBackendSession | null> {
    return (await this.readStoredSession()) ?? this.#unrenewed;
  }

  /** Stores the current session, unless it is no longer the one that the caller means. */
  async writeStoredSession(session: StoredBackendSession, epoch = this.sessionEpoch): Promise<void> {
    await this.mutateSessionStore(async () => {
      const current = this.#findUnchanged(session, epoch);
      if (current) await this.#store.save(current);
    });
  }

  async beginSession(session: StoredBackendSession): Promise<void> {
    this.sessionEpoch += 1;
    this.currentSession = session;
    this.#unrenewed = null;
    await this.writeStoredSession(session);
  }

  async endSession(): Promise<void> {
    this.sessionEpoch += 1;
    this.currentSession = null;
    this.#unrenewed = null;
    const epoch = this.sessionEpoch;
    await this.mutateSessionStore(async () => {
      if (epoch === this.sessionEpoch && !this.currentSession) await this.#store.clear();
    });
  }

  /** Drops the user's session, here and in the store; nothing happens to another user's. */
  async forgetUser(userId: string): Promise<void> {
    if (this.currentSession?.session.userId === userId) this.currentSession = null;
    if (this.#unrenewed?.session.userId === userId) this.#unrenewed = null;
    if (this.currentSession) return;
    await this.mutateSessionStore(async () => {
      const stored = await this.#readStore();
      if (stored?.session.userId === userId) await this.#store.clear();
    });
  }

  /** Takes over the user's profile as the server has just told it; a refresh under way keeps the new name. */
  async adoptProfile(profile: SessionSummary): Promise<void> {
    if (!this.currentSession) return;
    this.#sessionProfileVersion += 1;
    this.currentSession = { ...this.currentSession, session: profile };
    await this.writeStoredSession(this.currentSession);
  }

  async #refresh(stored: StoredBackendSession, epoch: number): Promise<StoredBackendSession> {
    const profileVersion = this.#sessionProfileVersion;
    const response = await this.fetchImpl(this.baseUrl + refreshEndpoint, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ refreshToken: stored.refreshToken }),
      signal: AbortSignal.timeout(timeLimits.refresh),
    }).catch(failRefresh);
    if (!response.ok) {
      const message = await describeErrorAnswer(response);
      const obstacle = findStatusObstacle(response.status);
      if (obstacle === 'line') failRefresh(response.status);
      await this.#endRefusedSession(stored, epoch, obstacle === 'cloud');
      throw new ObstacleError('session', message);
    }
    // By a clock that is hours ahead each new token has expired: every request would take the others' token away.
    this.clock.readTime(response);
    const renewed = normalizeAuthResponse(
      parseJsonAnswer(await readText(response).catch(failRefresh)),
      true,
      this.clock.now(),
    );
    const { session: known } = this.#requireUnchanged(stored, epoch);
    renewed.session = completeProfile(renewed.session, known);
    if (profileVersion !== this.#sessionProfileVersion) renewed.session.username = known.username;
    this.currentSession = renewed;
    await this.writeStoredSession(renewed, epoch);
    return this.#requireUnchanged(renewed, epoch);
  }

  /** The server no longer knows the session; a newer one is left alone. */
  async #endRefusedSession(refused: StoredBackendSession, epoch: number, isBackendBusy: boolean): Promise<void> {
    await this.mutateSessionStore(async () => {
      if (!this.#findUnchanged(refused, epoch)) return;
      this.#unrenewed = isBackendBusy ? refused : null;
      this.sessionEpoch += 1;
      this.currentSession = null;
      await this.#store.clear();
    });
  }

  /** The current session if it is still the given one; its profile may have changed. */
  #findUnchanged({ token }: StoredBackendSession, epoch: number): StoredBackendSession | null {
    return epoch === this.sessionEpoch && this.currentSession?.token === token ? this.currentSession : null;
  }

  #requireUnchanged(session: StoredBackendSession, epoch: number): StoredBackendSession {
    const current = this.#findUnchanged(session, epoch);
    if (!current) throw new ObstacleError('session', '账号已切换，旧账号的会话刷新结果已忽略。');
    return current;
  }

  async #readStore(): Promise<StoredBackendSession | null> {
    const stored = await this.#store.get();
    if (!stored?.token || !stored.refreshToken || !stored.session?.userId) return null;
    const { session } = stored;
    return { ...stored, session: { ...session, accountId: session.accountId || session.username } };
  }

  async #sendSignedIn(endpoint: string, init: BackendRequestInit): Promise<Response> {
    const { userId } = (await this.takeFreshSession()).session;
    const assertSameUser = (): void => {
      if (this.getSession()?.userId !== userId) throw new ObstacleError('session', '账号已切换，请重新操作。');
    };
    return this.sendWithRenewal(endpoint, init, assertSameUser, (cause, isRepeated) =>
      isRepeated
        ? new BackendNetworkError('登录会话已刷新，但请求重试失败，请检查网络连接后重试。', { cause })
        : new ObstacleError('line', unreachableMessage, { cause }),
    );
  }

  async #send(
    endpoint: string,
    init: BackendRequestInit,
    describeFailure = (cause: unknown): Error => new ObstacleError('line', unreachableMessage, { cause }),
  ): Promise<Response> {
    try {
      const response = await this.fetchImpl(this.baseUrl + endpoint, { ...init, method: init.method ?? 'GET' });
      this.clock.readTime(response);
      return response;
    } catch (cause) {
      throw describeFailure(cause);
    }
  }
}

function withBearer(init: BackendRequestInit, token: string): BackendRequestInit {
  return { ...init, headers: { ...init.headers, Authorization: `Bearer ${token}` } };
}

function failRefresh(cause: unknown): never {
  throw new BackendNetworkError('无法刷新登录会话，请检查网络连接后重试。', { cause });
}
