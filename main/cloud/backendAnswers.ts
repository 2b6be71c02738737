import { toUserFacingErrorMessage } from '../../shared/toUserFacingErrorMessage.ts';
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

/** What an answer outside 2xx tells the user; its status takes part in choosing the sentence. */
export async function describeErrorAnswer(response: Response): Promise<string> {
  const text = await readText(response).catch(() => '');
  return translateBackendError(`HTTP ${response.status}: ${readServerMessage(safeParseJson(text))}`);
}
