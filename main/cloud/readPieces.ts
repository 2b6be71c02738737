/** Gives a step up that takes too long. */
export type Wait = <Answer>(step: (signal?: AbortSignal) => Promise<Answer>) => Promise<Answer>;

/** The body of an answer, piece by piece. */
export async function* readPieces(
  { body }: Response,
  signal: AbortSignal | undefined,
  wait: Wait,
): AsyncGenerator<Uint8Array> {
  const reader = body?.getReader();
  const stop = (): void => void reader?.cancel().catch(() => undefined);
  signal?.addEventListener('abort', stop, { once: true });
  try {
    for (;;) {
      signal?.throwIfAborted();
      const piece = await wait(async () => reader?.read());
      signal?.throwIfAborted(); // a stopped stream looks like a finished one
      if (!piece?.value) return;
      yield piece.value;
    }
  } finally {
    signal?.removeEventListener('abort', stop);
    stop();
  }
}
