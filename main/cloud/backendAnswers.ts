import { toUserFacingErrorMessage } from '../../shared/toUserFacingErrorMessage.ts';

/** The server's message as a sentence for the user. */
export function translateBackendError(message: string): string {
  return toUserFacingErrorMessage(message, '后端请求失败，请稍后重试。');
}

/** Text that is no JSON reads as an empty record. */
export function safeParseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return {};
  }
}

/** Fails in words that the user is told as malformed data. `null` reads as an empty record. */
export function parseJsonAnswer<Answer>(text: string): Partial<Answer> {
  try {
    return (JSON.parse(text) as Partial<Answer> | null) ?? {};
  } catch {
    throw new Error('invalid json');
  }
}

/** The `message` of an error answer. */
export function readServerMessage(payload: unknown): string {
  const hasMessage = typeof payload === 'object' && payload !== null && 'message' in payload;
  return hasMessage ? String(payload.message) : '后端请求失败。';
}

/** What an answer outside 2xx tells the user; its status takes part in choosing the sentence. */
export async function describeErrorAnswer(response: Response): Promise<string> {
  const text = await response.text().catch(() => '');
  return translateBackendError(`HTTP ${response.status}: ${readServerMessage(safeParseJson(text))}`);
}
