/*
 * Sends requests for paid jobs and hands back parsed JSON, buffered responses or artifact bytes. A
 * JSON call captures a session, sends once through `managedFetchBufferedWithSession` and parses
 * the result; job creation repeats that same single send in a loop. Artifacts are streamed
 * instead, with limits taken from the job's record. Waits for the backend run in `takeStep`, which
 * joins the caller's signal with a time limit and sorts failures into a paused session, the
 * caller's own reason, a timeout or a network error.
 */
import { findStatusObstacle, type Obstacle } from '../../shared/obstacles.ts';
import { findObstacle } from '../../shared/node/findObstacle.ts';
import { withTimeLimit } from '../../shared/withTimeLimit.ts';
import { delay } from '../../shared/node/delay.ts';
import { describeErrorAnswer } from './backendAnswers.ts';
import { BackendNetworkError, unreachableMessage } from './backendErrors.ts';
import type { BackendRequestInit, BackendSession, CapturedSession } from './session/BackendSession.ts';
import { bufferResponse } from './bufferResponse.ts';
import { joinPieces, limitPieces } from './joinPieces.ts';
import type { ManagedArtifactContext, ManagedRequestContext } from './managedJobRecords.ts';
import {
  isManagedSessionPausedError,
  isOpenOutcomeStatus,
  isOrderRefusal,
  ManagedHttpError,
  ManagedNetworkError,
  ManagedSessionPausedError,
  UnreadableAnswerError,
} from './managedRequestErrors.ts';
import type { Wait } from './readPieces.ts';
import {
  createManagedOverflowError,
  MAX_MANAGED_JSON_RESPONSE_BYTES,
  readDeclaredLength,
} from './readResponseBytesWithLimit.ts';
import { receiveFile } from './receiveFile.ts';
import type { ImageRetryOptions } from './retryOptions.ts';

/**
 * Failed answers are read only for their message, so 65536 bytes are the most that is buffered of
 * one.
 */
const maximumErrorBytes = 64 * 1024;
/**
 * The ceiling for the limit that a caller may set, not the limit of each download.
 */
const maximumArtifactBytes = 512 * 1024 * 1024;

export const unreadableMessage = '云端任务响应格式异常，已停止处理。';

/**
 * A class of its own lets the creation loop recognise a used-up attempt by `instanceof`, while
 * other callers can still treat it as a network error.
 */
class OverdueError extends ManagedNetworkError {
  constructor() {
    super('云端请求超时，请稍后重试。');
  }
}

export type ManagedTransport = ReturnType<typeof createManagedTransport>;

/**
 * The road of everything that belongs to a paid job. A request is bound to the session that it began with, may be silent
 * for a limited time, and fails in a way that tells whether the job goes on.
 */
export function createManagedTransport(session: BackendSession, timing: Required<ImageRetryOptions>) {
  // Pausing stands for "wait for the right user" and is kept apart from failure. If `u1` is
  // expected and `u2` is signed in, the work pauses, as it does when the token or user id is
  // missing.
  async function captureManagedSession(expectedUserId?: string): Promise<CapturedSession> {
    const { token, session: profile } = await session.takeFreshSession().catch((error: unknown) => {
      // A keychain that fails pauses the work of the user that it was for; it never ends it.
      throw expectedUserId && !findObstacle(error) ? new ManagedSessionPausedError() : error;
    });
    if (!token || !profile?.userId) throw new ManagedSessionPausedError();
    if (expectedUserId && expectedUserId !== profile.userId) throw new ManagedSessionPausedError();
    // Frozen because one capture serves all attempts of an operation and is compared with the
    // current session again and again.
    return Object.freeze({ token, userId: profile.userId });
  }

  function assertManagedSessionUnchanged(captured: CapturedSession): void {
    if (!session.isCurrent(captured)) throw new ManagedSessionPausedError();
  }

  async function managedJsonRequest(
    endpoint: string,
    init: BackendRequestInit = {},
    context: ManagedRequestContext = {},
  ): Promise<unknown> {
    const captured = await captureManagedSession(context.expectedUserId);
    return managedJsonRequestWithSession(captured, endpoint, init, context);
  }

  // For callers that already hold a capture and want several requests to stay under that same
  // session.
  async function managedJsonRequestWithSession(
    captured: CapturedSession,
    endpoint: string,
    init: BackendRequestInit = {},
    context: ManagedRequestContext = {},
  ): Promise<unknown> {
    return parseManagedJsonResponse(await managedFetchBufferedWithSession(captured, endpoint, init, context));
  }

  /** What a job has made. Its bytes are as many and of the type as the job's record says. */
  async function managedArtifactRequest(endpoint: string, context: ManagedArtifactContext): Promise<Uint8Array> {
    // A generator does not run until it is first pulled, so the limits are read here before
    // anything is requested. `size` is 0 when the record declares none.
    return joinPieces(streamManagedArtifact(endpoint, context), readArtifactLimits(context).size);
  }

  /** The same piece by piece, for files that are too large to hold. */
  async function* streamManagedArtifact(endpoint: string, context: ManagedArtifactContext): AsyncGenerator<Uint8Array> {
    const { limit, size } = readArtifactLimits(context);
    const { signal: callerSignal, timeoutMs = timing.artifactTimeoutMs } = context;
    // Only the user id is kept. Each `ask` captures again, which picks up a renewed token but
    // pauses if somebody else has signed in.
    const { userId } = await captureManagedSession(context.expectedUserId);
    // A download may outlast its token: it is its user's.
    const ask = async (headers: Record<string, string>, signal?: AbortSignal): Promise<Response> =>
      session.authenticatedFetchWithSession(await captureManagedSession(userId), endpoint, { headers, signal });
    // The time limit applies to each step and not to the whole download, so a large file may take
    // longer than `timeoutMs` in total.
    const wait: Wait = (step) => takeStep(callerSignal, timeoutMs, step);

    const answer = await wait((signal) => ask({}, signal));
    if (!answer.ok) throw await managedResponseError(await wait((signal) => bufferAnswer(answer, limit, signal)));
    let total = 0;
    try {
      // Type and declared length are checked before the first `yield`, so a consumer gets no bytes
      // of an answer refused for either. The pieces are still counted as they arrive, since the
      // declared length alone does not bound them.
      assertArtifactType(answer, context);
      if (readDeclaredLength(answer) > limit) throw createManagedOverflowError();
      const pieces = receiveFile(answer, { askAgain: ask, wait, timing, signal: callerSignal });
      for await (const piece of limitPieces(pieces, limit, createManagedOverflowError)) {
        total += piece.length;
        yield piece;
      }
    } finally {
      // This also runs when the consumer leaves its loop early. A failing cancel is swallowed so
      // that it cannot replace the error already on its way.
      await answer.body?.cancel().catch(() => undefined);
    }
    // Skipped for size 0, which means undeclared. With 1000 declared and 990 received, this throws
    // after the 990 bytes were handed out, so a consumer must not treat its pieces as complete
    // before the generator ends normally.
    if (size > 0 && total !== size) throw new Error('云端产物响应大小与任务声明不一致，已停止保存。');
    // Compares users and not tokens, because the token may rightly have changed during the
    // download.
    if (session.getSession()?.userId !== userId) throw new ManagedSessionPausedError();
  }

  /** Sends the same creation under the same key until its outcome is clear or the time is up. */
  async function fetchManagedImageCreateWithRetry(
    body: NonNullable<BackendRequestInit['body']>,
    idempotencyKey: string,
    captured: CapturedSession,
    signal?: AbortSignal,
    contentType?: string,
    onSetback?: (obstacle: Obstacle) => void,
  ): Promise<Response> {
    const headers = { 'Idempotency-Key': idempotencyKey, ...(contentType && { 'Content-Type': contentType }) };
    // Built once outside the loop, so that key and body are identical in every attempt.
    const init = { method: 'POST', headers, body };
    const { retryWindowMs, networkRetryDelayMs, maxRetryDelayMs } = timing;
    const deadline = Date.now() + retryWindowMs;
    const isOver = (): boolean => Date.now() >= deadline;
    // Nothing limits the number of attempts; only the deadline, a final answer or an error ends
    // the loop.
    for (let failures = 0; ; failures += 1) {
      // The first attempt is made even with an empty window; `takeStep` then raises its time limit
      // to 1 ms.
      if (failures > 0 && isOver()) {
        throw new BackendNetworkError('图片任务创建结果暂时无法确认；原任务编号已安全保留，请稍后重试同一任务。');
      }
      const context = { signal, timeoutMs: deadline - Date.now() };
      const endpoint = '/api/generation/image-jobs';
      const answer = await managedFetchBufferedWithSession(captured, endpoint, init, context).catch(
        (error: unknown) => {
          // A paused session and the caller's own abort come before the retry decision, since
          // repeating would help neither.
          if (isManagedSessionPausedError(error)) throw error;
          if (signal?.aborted && signal.reason instanceof Error) throw signal.reason;
          // An attempt may take all the time that is left, and its timer may be a little ahead of the clock.
          const isLast = signal?.aborted || isOver() || error instanceof OverdueError;
          if (isLast) throw new BackendNetworkError(unreachableMessage, { cause: error });
          return undefined;
        },
      );
      // A status that leaves the outcome open is normally repeated, but is handed to the caller
      // once the window has closed. Other answers that are not final after a setback lead to
      // another round.
      if (answer && (isFinalAnswer(answer, failures > 0) || (isOpenOutcomeStatus(answer.status) && isOver()))) {
        return answer;
      }
      // No answer at all counts as trouble on the line. A status that maps to no obstacle is
      // repeated without telling the caller.
      const obstacle = answer ? findStatusObstacle(answer.status) : 'line';
      if (obstacle) onSetback?.(obstacle);
      // The pause doubles up to its maximum. With a base of 1000 and a maximum of 15000, the
      // pauses are 1000, 2000, 4000, 8000 and then 15000. Stopping the exponent at 20 keeps the
      // factor finite however many failures there are.
      const pause = Math.min(maxRetryDelayMs, networkRetryDelayMs * 2 ** Math.min(failures, 20));
      // Cut to the time that is left, so that the last pause does not run past the deadline.
      await delay(Math.max(0, Math.min(pause, deadline - Date.now())), signal);
    }
  }

  /** Sends once, under the session that the operation began with. */
  async function managedFetchBufferedWithSession(
    captured: CapturedSession,
    endpoint: string,
    init: BackendRequestInit,
    { expectedUserId, signal: callerSignal, timeoutMs = timing.requestTimeoutMs }: ManagedRequestContext,
    maximumBytes = MAX_MANAGED_JSON_RESPONSE_BYTES,
  ): Promise<Response> {
    // Checked before sending and again once the answer is buffered, so an answer fetched for one
    // session is not handed out after another has taken its place.
    assertManagedSessionUnchanged(captured);
    if (expectedUserId && expectedUserId !== captured.userId) throw new ManagedSessionPausedError();
    // Request and body share one time limit, and both get `onMove`, so progress in either can
    // renew it.
    return takeStep(callerSignal, timeoutMs, async (signal, onMove) => {
      const answer = await session.authenticatedFetchWithSession(captured, endpoint, { ...init, signal, onMove });
      const whole = await bufferAnswer(answer, maximumBytes, signal, onMove);
      assertManagedSessionUnchanged(captured);
      return whole;
    });
  }

  return {
    captureManagedSession,
    assertManagedSessionUnchanged,
    managedJsonRequest,
    managedJsonRequestWithSession,
    managedArtifactRequest,
    streamManagedArtifact,
    fetchManagedImageCreateWithRetry,
    managedFetchBufferedWithSession,
  };
}

/** An expired sign-in is final here, since no repetition mends it; the job goes on under the next one. */
function isFinalAnswer({ ok, status }: Response, isOutcomeOpen: boolean): boolean {
  // Once an attempt has failed, an earlier one may already have created the job. Refusing the
  // repeat then proves little, so only success, 401 or a refusal of the order itself ends the
  // loop. On a first attempt, any status that does not leave the outcome open is final.
  return isOutcomeOpen ? ok || status === 401 || isOrderRefusal(status) : !isOpenOutcomeStatus(status);
}

/** One wait for the backend, for as long as anything moves. Its failure tells whether the job goes on. */
async function takeStep<Answer>(
  callerSignal: AbortSignal | undefined,
  timeoutMs: number,
  step: (signal: AbortSignal, onMove: (unseenMs?: number) => void) => Promise<Answer>,
): Promise<Answer> {
  // Created in advance so that the `catch` can recognise this step's own timeout by identity.
  const overdue = new OverdueError();
  try {
    callerSignal?.throwIfAborted();
    // Whole milliseconds and at least one: 0.4 or a negative remainder both become 1.
    return await withTimeLimit(Math.max(1, Math.floor(timeoutMs)), overdue, (limitSignal, renew) =>
      step(callerSignal ? AbortSignal.any([callerSignal, limitSignal]) : limitSignal, renew),
    );
  } catch (error) {
    if (isManagedSessionPausedError(error)) throw error;
    // The caller's reason is passed on only if it is an `Error`; an abort with a plain string
    // falls through and becomes a network error.
    if (callerSignal?.aborted && callerSignal.reason instanceof Error) throw callerSignal.reason;
    if (error === overdue) throw error;
    // Unwraps a network error so that the new one points at the underlying failure and not at
    // another wrapper.
    const cause = error instanceof BackendNetworkError ? error.cause : error;
    throw new ManagedNetworkError(unreachableMessage, { cause });
  }
}

function bufferAnswer(
  answer: Response,
  maximumBytes: number,
  signal?: AbortSignal,
  onMove?: () => void,
): Promise<Response> {
  // The smaller limit wins for failures: a caller's 1000 stays 1000, while 10 MB shrinks to 64 KB.
  const limit = answer.ok ? maximumBytes : Math.min(maximumBytes, maximumErrorBytes);
  return bufferResponse(answer, limit, signal, undefined, onMove);
}

function readArtifactLimits(context: ManagedArtifactContext): { limit: number; size: number } {
  const limit = Math.floor(Number(context.maximumBytes));
  // The negated form also refuses `NaN`, which a missing limit turns into; `!(NaN > 0)` is true.
  // `"2048.7"` becomes 2048.
  if (!(limit > 0 && limit <= maximumArtifactBytes)) throw new Error('云端产物下载大小上限无效，已停止下载。');
  const size = Math.floor(Number(context.expectedSize ?? 0));
  if (!(size >= 0 && size <= limit)) throw new Error('云端产物大小声明异常，已停止下载。');
  return { limit, size };
}

function assertArtifactType({ headers }: { headers: Headers }, { expectedMimeType }: ManagedArtifactContext): void {
  const type = normalizeResponseMimeType(headers.get('content-type'));
  // An absent type is refused even if the expected one is empty too. Case and parameters do not
  // count: `Image/PNG; q=1` matches `image/png`.
  if (!type || type !== normalizeResponseMimeType(expectedMimeType)) {
    throw new Error('云端产物响应类型与任务声明不一致，已停止保存。');
  }
}

/** The content of a success; anything else is thrown. */
export async function parseManagedJsonResponse(answer: Response): Promise<unknown> {
  if (!answer.ok) throw await managedResponseError(answer);
  // A successful status with unreadable JSON gets its own error class, distinct from an HTTP
  // failure.
  return answer.json().catch((cause: unknown) => {
    throw new UnreadableAnswerError(unreadableMessage, { cause });
  });
}

export async function managedResponseError(answer: Response): Promise<ManagedHttpError> {
  // The status is kept beside the message, so that callers can decide by number and not by
  // wording.
  return new ManagedHttpError(answer.status, await describeErrorAnswer(answer));
}

function normalizeResponseMimeType(value: string | null | undefined): string {
  return (value ?? '').split(';')[0]!.trim().toLowerCase();
}
