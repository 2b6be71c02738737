import { readResponseBytesWithLimit } from './readResponseBytesWithLimit.ts';

/** Like `text` of an answer, which would read on for as long as something comes. */
export async function readText(response: Response, maximumBytes?: number): Promise<string> {
  return new TextDecoder().decode(await readResponseBytesWithLimit(response, maximumBytes));
}
