import { BackendNetworkError, unreachableMessage } from './backendErrors.ts';
import type { HttpFetch, HttpRequestInit } from './fetchPatiently.ts';

/** For the files beside the backend. Their addresses are the permission, so no token goes along. */
export async function fetchFromStorage(fetch: HttpFetch, url: string, init: HttpRequestInit): Promise<Response> {
  try {
    return await fetch(url, init);
  } catch (cause) {
    if (init.signal?.aborted) throw cause; // the caller's own reason
    throw new BackendNetworkError(unreachableMessage, { cause });
  }
}
