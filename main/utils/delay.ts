import { setTimeout as wait } from 'node:timers/promises';

/** Ends early with the signal's own reason. */
export async function delay(milliseconds: number, signal?: AbortSignal): Promise<void> {
  signal?.throwIfAborted();
  await wait(milliseconds, undefined, { signal }).catch((error: unknown) => {
    throw signal?.reason ?? error;
  });
}
