import { joinPieces, limitPieces } from './joinPieces.ts';
import { readPieces } from './readPieces.ts';

/** For every answer that is a record. */
export const MAX_MANAGED_JSON_RESPONSE_BYTES = 2 * 1024 * 1024;

export const createManagedOverflowError = (): Error => new Error('云端响应体超过客户端安全上限，已停止接收。');

/**
 * Reads a whole body without ever holding more than the limit. `createOverflowError` names what went over it; `onPiece`
 * hears whenever something has arrived.
 */
export async function readResponseBytesWithLimit(
  response: Response,
  maximumBytes = MAX_MANAGED_JSON_RESPONSE_BYTES,
  signal?: AbortSignal,
  createOverflowError = createManagedOverflowError,
  onPiece?: () => void,
): Promise<Uint8Array> {
  const declared = readDeclaredLength(response);
  if (declared > maximumBytes) {
    await response.body?.cancel().catch(() => undefined);
    throw createOverflowError();
  }
  const pieces = readPieces(response, signal, async (step) => {
    const piece = await step();
    onPiece?.();
    return piece;
  });
  return joinPieces(limitPieces(pieces, maximumBytes, createOverflowError), declared);
}

/** 0 where the answer tells none. */
export function readDeclaredLength({ headers }: Response): number {
  const length = Number(headers.get('content-length'));
  return Number.isSafeInteger(length) && length > 0 ? length : 0;
}
