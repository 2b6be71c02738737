import { delay } from '../../shared/node/delay.ts';
import { isOpenOutcomeStatus, isManagedSessionPausedError } from './managedRequestErrors.ts';
import { readPieces, type Wait } from './readPieces.ts';
import type { ImageRetryOptions } from './retryOptions.ts';

interface FileRequest {
  /** Asks for the file once more, with these headers. */
  askAgain: (headers: Record<string, string>, signal?: AbortSignal) => Promise<Response>;
  /** Without it a step may take any time. */
  wait?: Wait;
  timing: Required<ImageRetryOptions>;
  signal?: AbortSignal;
}

const takeAnyTime: Wait = (step) => step();

/**
 * The file behind an answer, piece by piece. After a break it goes on where it stopped, if the storage allows that: it has
 * to know the version that the first pieces are of.
 */
export async function* receiveFile(answer: Response, request: FileRequest): AsyncGenerator<Uint8Array> {
  const { wait = takeAnyTime, signal } = request;
  const version = answer.headers.get('etag') ?? '';
  let current = answer;
  let received = 0;
  for (;;) {
    try {
      for await (const piece of readPieces(current, signal, wait)) {
        received += piece.length;
        yield piece;
      }
      return;
    } catch (error) {
      const canGoOn = received > 0 && version.startsWith('"') && !signal?.aborted;
      const rest = canGoOn ? await askForRest(request, version, received) : undefined;
      if (!rest) throw error;
      current = rest;
    }
  }
}

/** Nothing when the line stays dead, or the storage sends files as a whole only. */
async function askForRest(
  { askAgain, wait = takeAnyTime, timing, signal }: FileRequest,
  version: string,
  start: number,
): Promise<Response | undefined> {
  const { retryWindowMs, networkRetryDelayMs, maxRetryDelayMs } = timing;
  const headers = { Range: `bytes=${start}-`, 'If-Range': version };
  const deadline = performance.now() + retryWindowMs;
  for (let pause = networkRetryDelayMs; ; pause = Math.min(maxRetryDelayMs, 2 * pause)) {
    const answer = await wait((limit) => askAgain(headers, limit)).catch((error: unknown) => {
      if (signal?.aborted || isManagedSessionPausedError(error)) throw error;
    });
    if (answer?.status === 206 && answer.headers.get('content-range')?.startsWith(`bytes ${start}-`)) return answer;
    await answer?.body?.cancel().catch(() => undefined);
    const isBreakOver = answer && !isOpenOutcomeStatus(answer.status);
    if (isBreakOver || performance.now() + pause > deadline) return undefined;
    await delay(pause, signal);
  }
}
