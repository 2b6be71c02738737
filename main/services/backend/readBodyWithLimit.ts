/** Reads a whole body without ever holding more than the limit. `createOverflowError` names what went over it. */
export async function readBodyWithLimit(
  response: Response,
  maximumBytes: number,
  signal: AbortSignal | undefined,
  createOverflowError: () => Error,
): Promise<Uint8Array> {
  const declared = Number(response.headers.get('content-length') ?? 0);
  if (Number.isFinite(declared) && declared > maximumBytes) {
    await response.body?.cancel().catch(() => undefined);
    throw createOverflowError();
  }
  if (!response.body) return new Uint8Array();
  const reader = response.body.getReader();
  const stop = (): void => void reader.cancel().catch(() => undefined);
  signal?.addEventListener('abort', stop, { once: true });
  const chunks: Uint8Array[] = [];
  let total = 0;
  try {
    for (;;) {
      signal?.throwIfAborted();
      const { done, value } = await reader.read();
      signal?.throwIfAborted(); // a stopped stream looks like a finished one
      if (done) return Buffer.concat(chunks, total);
      total += value.length;
      if (total > maximumBytes) throw createOverflowError();
      chunks.push(value);
    }
  } catch (error) {
    stop();
    throw error;
  } finally {
    signal?.removeEventListener('abort', stop);
  }
}
