import { readResponseBytesWithLimit } from './readResponseBytesWithLimit.ts';

/** As `text` of an answer, which would go on as long as something comes. */
export async function readText(response: Response, maximumBytes?: number): Promise<string> {
  return new TextDecoder().decode(await readResponseBytesWithLimit(response, maximumBytes));
}
