/*
 * Repeats a POST under an unchanged key while its outcome is open, and reads from answers what
 * became of that key. Each pass of the loop ends in one of three ways: a settled answer is
 * returned, an error is thrown, or a pause leads to the next pass. Before such a pause
 * onOutcomeOpen tells the caller that the backend may already have taken the request on. Whether
 * the key may then be given up is a separate question, which shouldReleasePromptIdempotencyKey
 * answers from the final response.
 */
import { withTimeLimit } from '../../../shared/withTimeLimit.ts';
import { delay } from '../../../shared/node/delay.ts';
import { safeParseJson } from '../backendAnswers.ts';
import { BackendNetworkError, PromptResponseIntegrityError, unreachableMessage } from '../backendErrors.ts';
import type { BackendSession, CapturedSession } from '../session/BackendSession.ts';
import { bufferResponse } from '../bufferResponse.ts';
import type { PromptRetryOptions } from '../retryOptions.ts';

/**
 * An answer above 1 MiB is an integrity error, which is not retried.
 */
export const MAX_PROMPT_RESPONSE_BYTES = 1024 * 1024;

/** What the backend says has become of a key. */
type PromptIdempotencyStatus = 'not-created' | 'in-progress' | 'terminal-failure';

interface PromptAttempt {
  endpoint: string;
  body: FormData;
  key: string;
  captured: CapturedSession;
  signal?: AbortSignal;
  /** Called when an attempt may have been taken on although it gave no answer. */
  onOutcomeOpen?: () => void;
}

const statuses: readonly unknown[] = ['not-created', 'in-progress', 'terminal-failure'];
const isPromptIdempotencyStatus = (value: unknown): value is PromptIdempotencyStatus => statuses.includes(value);
/**
 * Client errors that free the key without a word on its status. 409 is absent, as it can mean that
 * the request is still running.
 */
const releasingStatuses = [400, 401, 402, 403, 404, 413, 415, 422, 429];
/**
 * In milliseconds, for answers that name no usable pause.
 */
const pollPause = 500;

export const createCancelError = (): Error => new Error('已取消提示词生成。');

/** Sends one request under one key until the backend has settled it or the time is up. Never gives the key up itself. */
export async function fetchPromptWithRetry(
  session: BackendSession,
  { endpoint, body, key, captured, signal = new AbortController().signal, onOutcomeOpen }: PromptAttempt,
  { retryWindowMs, networkRetryDelayMs, maxRetryDelayMs }: Required<PromptRetryOptions>,
): Promise<Response> {
  const deadline = Date.now() + retryWindowMs;
  const getTimeLeft = (): number => Math.max(0, deadline - Date.now());
  // One object for the whole call, so that the catch below can tell the expired limit from other
  // network errors by identity.
  const overdue = new BackendNetworkError(unreachableMessage);
  // At least 1 ms, so the first attempt goes out even with an empty window.
  const attempt = (): Promise<Response> =>
    withTimeLimit(Math.max(1, getTimeLeft()), overdue, async (limitSignal, onMove) => {
      const limited = AbortSignal.any([signal, limitSignal]);
      const init = { method: 'POST', headers: { 'Idempotency-Key': key }, body, signal: limited, onMove };
      const response = await session.authenticatedFetchWithSession(captured, endpoint, init);
      // The body is read inside the limit as well, so a stalled download cannot outlast it.
      return bufferResponse(response, MAX_PROMPT_RESPONSE_BYTES, limited, () => new PromptResponseIntegrityError());
    });

  /** A cancel only cuts it short; the next pass reports it. */
  const wait = (milliseconds: number): Promise<void> =>
    delay(Math.min(milliseconds, getTimeLeft()), signal).catch(() => undefined);

  // Counted over the whole call; an answer in between does not reset it.
  let networkFailures = 0;
  for (let isFirst = true; ; isFirst = false) {
    if (signal.aborted) throw createCancelError();
    if (!isFirst && getTimeLeft() === 0) {
      throw new BackendNetworkError('提示词请求结果暂时无法确认；原请求标识已安全保留，请稍后重试同一操作。');
    }
    const answer = await attempt().catch((error: unknown) => {
      // Comes first, because a cancel also makes the fetch fail and would otherwise pass for a
      // network error.
      if (signal.aborted) throw createCancelError();
      if (error === overdue || error instanceof PromptResponseIntegrityError) throw error;
      // No answer and time left: undefined sends the loop into another pass.
      if (getTimeLeft() > 0) return undefined;
      throw error instanceof BackendNetworkError
        ? error
        : new BackendNetworkError(unreachableMessage, { cause: error });
    });
    if (!answer) {
      onOutcomeOpen?.();
      // Doubles up to the maximum: with a delay of 1000 and a maximum of 5000 the pauses are 1000,
      // 2000, 4000, 5000. The cap of 20 keeps the power from growing without end.
      const pause = Math.min(maxRetryDelayMs, networkRetryDelayMs * 2 ** Math.min(networkFailures, 20));
      networkFailures += 1;
      await wait(pause);
      continue;
    }
    const status = await readPromptIdempotencyStatus(answer);
    const isInProgress = isPromptRequestInProgress(answer, status);
    const isOpenFailure = answer.status >= 500 && status !== 'terminal-failure';
    // A 500 that says 'terminal-failure' returns at once, as does a 409 without 'in-progress'; a
    // bare 500 is tried again.
    if (!isInProgress && !isOpenFailure) return answer;
    if (getTimeLeft() === 0) {
      // With the time up, a server failure is handed over so that the caller can report it.
      if (isOpenFailure) return answer;
      throw new Error('提示词请求仍在云端处理中；原请求标识已安全保留，请稍后重试同一操作。');
    }
    onOutcomeOpen?.();
    await wait(promptRetryAfterMs(answer, maxRetryDelayMs));
  }
}

export async function readPromptIdempotencyStatus(answer: Response): Promise<PromptIdempotencyStatus | undefined> {
  // The header wins over the body. The body is read from a copy, so the caller can still read the
  // answer.
  const header = answer.headers.get('idempotency-status');
  if (isPromptIdempotencyStatus(header)) return header;
  const content = safeParseJson(await answer.clone().text()) ?? {};
  const body = content as { idempotencyStatus?: unknown; code?: unknown; retryable?: unknown };
  if (isPromptIdempotencyStatus(body.idempotencyStatus)) return body.idempotencyStatus;
  return body.code === 'PROMPT_REQUEST_IN_PROGRESS' && body.retryable === true ? 'in-progress' : undefined;
}

export function isPromptRequestInProgress(
  { status }: Response,
  idempotency: PromptIdempotencyStatus | undefined,
): boolean {
  return status === 409 && idempotency === 'in-progress';
}

/** Whether a final failure shows that the backend has created nothing, so that the next attempt is a new request. */
export async function shouldReleasePromptIdempotencyKey(answer: Response): Promise<boolean> {
  const idempotency = await readPromptIdempotencyStatus(answer);
  if (idempotency === 'terminal-failure') return true;
  // A 409 with 'not-created' frees the key, a bare 409 does not, and a bare 500 does not either.
  if (answer.status < 400 || answer.status >= 500 || idempotency === 'in-progress') return false;
  return idempotency === 'not-created' || releasingStatuses.includes(answer.status);
}

export function promptRetryAfterMs({ headers }: Response, maximum: number): number {
  const header = headers.get('retry-after')?.trim();
  const seconds = header ? Number(header) : Number.NaN;
  // "3" gives 3000 ms and "0" gives none. A date or a negative number fails the comparison and
  // gives 500. The maximum holds for each of them.
  return Math.min(maximum, seconds >= 0 ? Math.floor(seconds * 1000) : pollPause);
}
