/** A fresh key for one prompt request; a repeated request with the same key is paid once. */
export function createPromptIdempotencyKey(scope: string): string {
  return `prompt-${scope}:${createRandomPart()}`;
}

export function isValidPromptIdempotencyKey(value: unknown): boolean {
  const text = typeof value === 'string' || typeof value === 'number' ? String(value) : '';
  return /^[\w.:-]{8,128}$/.test(text.trim());
}

function createRandomPart(): string {
  // Browsers offer it only to pages from a secure origin.
  if (typeof globalThis.crypto?.randomUUID === 'function') return crypto.randomUUID();
  return `${Date.now().toString(36)}-${createRandomDigits()}-${createRandomDigits()}`;
}

function createRandomDigits(): string {
  return Math.random().toString(36).slice(2);
}
