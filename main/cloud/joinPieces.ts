/** Puts a file together as it arrives: joining its pieces at the end would hold a large one twice. */
export async function joinPieces(pieces: AsyncIterable<Uint8Array>, expectedLength: number): Promise<Uint8Array> {
  let bytes = new Uint8Array(expectedLength);
  let total = 0;
  for await (const piece of pieces) {
    const end = total + piece.length;
    if (end > bytes.length) bytes = enlarge(bytes, end);
    bytes.set(piece, total);
    total = end;
  }
  return bytes.subarray(0, total);
}

/** Hands the pieces on, and fails before they are more than the limit. */
export async function* limitPieces(
  pieces: AsyncIterable<Uint8Array>,
  maximumBytes: number,
  createOverflowError: () => Error,
): AsyncGenerator<Uint8Array> {
  let total = 0;
  for await (const piece of pieces) {
    total += piece.length;
    if (total > maximumBytes) throw createOverflowError();
    yield piece;
  }
}

function enlarge(bytes: Uint8Array, leastLength: number): Uint8Array<ArrayBuffer> {
  const larger = new Uint8Array(Math.max(leastLength, 2 * bytes.length));
  larger.set(bytes);
  return larger;
}
