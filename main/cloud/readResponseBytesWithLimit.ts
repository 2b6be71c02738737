/** Reads a whole body without ever holding more than the limit. `createOverflowError` names what went over it. */
export async function readResponseBytesWithLimit(
  response: Response,
  maximumBytes: number,
  signal: AbortSignal | undefined,
  createOverflowError: () => Error,
): Promise<Uint8Array> {
  const header = Number(response.headers.get('content-length'));
  const declared = Number.isSafeInteger(header) && header > 0 ? header : 0;
  if (declared > maximumBytes) {
    await response.body?.cancel().catch(() => undefined);
    throw createOverflowError();
  }
  if (!response.body) return new Uint8Array();
  const reader = response.body.getReader();
  const stop = (): void => void reader.cancel().catch(() => undefined);
  signal?.addEventListener('abort', stop, { once: true });
  let bytes = new Uint8Array(declared); // Joining pieces at the end would hold a large file twice.
  let total = 0;
  try {
    for (;;) {
      signal?.throwIfAborted();
      const { done, value } = await reader.read();
      signal?.throwIfAborted(); // a stopped stream looks like a finished one
      if (done) return bytes.subarray(0, total);
      const end = total + value.length;
      if (end > maximumBytes) throw createOverflowError();
      if (end > bytes.length) bytes = enlarge(bytes, end);
      bytes.set(value, total);
      total = end;
    }
  } catch (error) {
    stop();
    throw error;
  } finally {
    signal?.removeEventListener('abort', stop);
  }
}

function enlarge(bytes: Uint8Array, leastLength: number): Uint8Array<ArrayBuffer> {
  const larger = new Uint8Array(Math.max(leastLength, 2 * bytes.length));
  larger.set(bytes);
  return larger;
}
