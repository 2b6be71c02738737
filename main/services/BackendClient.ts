import type { SessionSummary } from '../../shared/records/account.ts';
import { BackendSession } from './backend/BackendSession.ts';
import { MemoryBackendSessionStore } from './backend/MemoryBackendSessionStore.ts';
import type { ImageRetryOptions, PromptRetryOptions } from './backend/retryOptions.ts';
import type { BackendSessionStore } from './backend/StoredBackendSession.ts';
import { resolveBackendUrl, withoutTrailingSlashes } from './backendUrl.ts';

/** The main process's only road to the vendor's backend. Each family of calls is a module in `backend/`. */
export class BackendClient {
  readonly #session: BackendSession;

  constructor(
    userDataPath: string,
    baseUrl: string = resolveBackendUrl(),
    fetchImpl: typeof fetch = fetch,
    promptRetryOptions: PromptRetryOptions = {},
    imageRetryOptions: ImageRetryOptions = {},
    sessionStore: BackendSessionStore = new MemoryBackendSessionStore(),
  ) {
    const session = new BackendSession({
      baseUrl: withoutTrailingSlashes(baseUrl),
      fetch: fetchImpl,
      store: sessionStore,
    });
    this.#session = session;
  }

  getBackendUrl(): string {
    return this.#session.baseUrl;
  }

  getSession(): SessionSummary | null {
    return this.#session.getSession();
  }

  requireSession(): SessionSummary {
    return this.#session.requireSession();
  }
}
