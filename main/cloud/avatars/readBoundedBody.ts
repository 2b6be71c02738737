/** Reads a body of at most `limit` bytes, or gives null when it is longer or its announced length is wrong. */
export async function readBoundedBody(
  response: Response,
  limit: number,
  signal: AbortSignal,
): Promise<Uint8Array<ArrayBuffer> | null> {
  const announced = response.headers.get('content-length');
  // The header may be missing, but if present it must be plain digits. A body announced as too
  // long is refused before any of it is read.
  if (announced !== null && (!/^\d+$/.test(announced) || Number(announced) > limit)) {
    await response.body?.cancel();
    return null;
  }
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  let length = 0;
  const reader = (response.body ?? new Blob([]).stream()).getReader();
  const stop = (): void => void reader.cancel().catch(() => undefined);
  signal.addEventListener('abort', stop, { once: true });
  try {
    for (;;) {
      signal.throwIfAborted();
      const { done, value } = await reader.read();
      // Cancelling on abort ends a waiting read as done; without this second check a cut-off body
      // could pass for a whole one.
      signal.throwIfAborted();
      if (done) break;
      length += value.length;
      // Exactly `limit` bytes are still allowed.
      if (length > limit) return null;
      chunks.push(value);
    }
  } finally {
    signal.removeEventListener('abort', stop);
    stop();
  }
  if (announced !== null && Number(announced) !== length) return null;
  return new Uint8Array(await new Blob(chunks).arrayBuffer());
}
