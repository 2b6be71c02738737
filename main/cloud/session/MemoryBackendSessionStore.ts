/*
 * Holds a single session in memory, null until one is saved and again after a clear. It is cloned
 * on the way in and on the way out, so a caller that changes its own object never alters the
 * stored one.
 */
import type { BackendSessionStore, StoredBackendSession } from './StoredBackendSession.ts';

/** Remembers the session for as long as the process lives. */
export class MemoryBackendSessionStore implements BackendSessionStore {
  #session: StoredBackendSession | null = null;

  async get(): Promise<StoredBackendSession | null> {
    return structuredClone(this.#session);
  }

  async save(session: StoredBackendSession): Promise<void> {
    this.#session = structuredClone(session);
  }

  async clear(): Promise<void> {
    this.#session = null;
  }
}
