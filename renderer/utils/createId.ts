/** A name that nothing else has, for what the page makes: queue entries, nodes, paid requests. */
export function createId(): string {
  // Browsers offer it only to pages from a secure origin.
  if (typeof globalThis.crypto?.randomUUID === 'function') return crypto.randomUUID();
  return `${Date.now()}-${Math.random().toString(16).slice(2, 10)}`;
}
