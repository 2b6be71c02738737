import { readResponseBytesWithLimit } from './readResponseBytesWithLimit.ts';

/** The same answer with its whole body in memory, so that nothing can break off any more. */
export async function bufferResponse(...parameters: Parameters<typeof readResponseBytesWithLimit>): Promise<Response> {
  const bytes = await readResponseBytesWithLimit(...parameters);
  const [{ status, statusText, headers }] = parameters;
  // oxlint-disable-next-line typescript/no-unnecessary-type-assertion -- the compiler refuses memory that may be shared
  const body = bytes.length > 0 ? (bytes as Uint8Array<ArrayBuffer>) : null;
  return new Response(body, { status, statusText, headers });
}
