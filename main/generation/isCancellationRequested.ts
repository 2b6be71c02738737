import type { GenerationJob } from '../../shared/records/generation.ts';

/** The user has stopped the job, whether or not the cloud has confirmed it. */
export function isCancellationRequested({ status, cancelRequestedAt }: GenerationJob): boolean {
  return status === 'canceled' || cancelRequestedAt !== undefined;
}
