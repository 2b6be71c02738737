import { isOrderRefusal, ManagedHttpError } from '../cloud/managedRequestErrors.ts';

/**
 * Whether the cloud has taken on a job, or may have: whoever refuses an order that was sent before need not know of the
 * earlier attempt.
 */
export function isTakenOn({ remoteJobId }: { remoteJobId?: string }, isNew: boolean, error: unknown): boolean {
  const isUnclear = !isNew && error instanceof ManagedHttpError && !isOrderRefusal(error.status);
  return remoteJobId !== undefined || isUnclear;
}
