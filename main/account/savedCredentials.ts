import type { SavedAuthCredentials } from '../../shared/records/account.ts';

const longestReversibleText = 131_072;

/** The record in its one form, or null without a user name. The password is never trimmed. */
export function normalizeSavedCredentials(value: unknown): SavedAuthCredentials | null {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return null;
  const record = value as Record<string, unknown>;
  const username = normalizeUsername(record.username);
  if (!username) return null;
  const { password, rememberPassword } = record;
  const isRemembered = Boolean(rememberPassword) && typeof password === 'string' && password !== '';
  return isRemembered ? { username, rememberPassword: true, password } : { username, rememberPassword: false };
}

export function normalizeUsername(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

/** Plain base64, as earlier versions wrote it; only its exact standard form counts. */
export function decodeLegacyReversibleCredential(text: string): SavedAuthCredentials | null {
  if (text.length > longestReversibleText) return null;
  const bytes = Buffer.from(text, 'base64');
  return bytes.toString('base64') === text ? parseSavedCredentials(bytes.toString('utf8')) : null;
}

export function parseSavedCredentials(json: string): SavedAuthCredentials | null {
  try {
    return normalizeSavedCredentials(JSON.parse(json));
  } catch {
    return null;
  }
}
