import { toUserFacingErrorMessage } from '../../shared/toUserFacingErrorMessage.ts';
import { BackendNetworkError, unreachableMessage } from './backendErrors.ts';
import { foreignPage } from './readAnswer.ts';
import { readText } from './readText.ts';
import { UnreadableAnswerError } from './managedRequestErrors.ts';

/** The server's message as a sentence for the user. */
export function translateBackendError(message: string): string {
  return toUserFacingErrorMessage(message, '后端请求失败，请稍后重试。');
}

/** Text that is no JSON reads as an empty record; `readAnswer` knows which. */
export function safeParseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return foreignPage;
  }
}

/** Fails in words that the user is told as malformed data. */
export function parseJsonAnswer(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new UnreadableAnswerError('invalid json');
  }
}

/** The `message` of an error answer. */
export function readServerMessage(payload: unknown): string {
  const hasMessage = typeof payload === 'object' && payload !== null && 'message' in payload;
  return hasMessage ? String(payload.message) : '后端请求失败。';
}

/** Web filters and the sign-in pages of networks refuse whatever is asked with a page, the backend with a record. */
export const isForeignRefusal = ({ status, headers }: Response, text: string): boolean =>
  [403, 404, 451].includes(status) && /^text\/html/i.test(headers.get('content-type') ?? '') && /^\s*</.test(text);

/**
 * What an answer outside 2xx tells the user; its status takes part in choosing the sentence. Fails as a broken line does
 * when it is none of the backend's.
 */
export async function describeErrorAnswer(response: Response): Promise<string> {
  const text = await readText(response).catch(() => '');
  if (isForeignRefusal(response, text)) throw new BackendNetworkError(unreachableMessage);
  return translateBackendError(`HTTP ${response.status}: ${readServerMessage(safeParseJson(text))}`);
}
