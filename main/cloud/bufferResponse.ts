import { readResponseBytesWithLimit } from './readResponseBytesWithLimit.ts';

/** The same answer with its whole body in memory, so that nothing can break off any more. */
export async function bufferResponse(
  response: Response,
  ...limits: [maximumBytes: number, signal: AbortSignal, createOverflowError: () => Error]
): Promise<Response> {
  return replaceBody(response, await readResponseBytesWithLimit(response, ...limits));
}

export function replaceBody({ status, statusText, headers }: Response, bytes: Uint8Array): Response {
  // oxlint-disable-next-line typescript/no-unnecessary-type-assertion -- the compiler refuses memory that may be shared
  const body = bytes.length > 0 ? (bytes as Uint8Array<ArrayBuffer>) : null;
  return new Response(body, { status, statusText, headers });
}
