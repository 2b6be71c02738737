import type { GenerationJob } from '../../shared/records/generation.ts';
import { JobEndedError } from './JobEndedError.ts';

/** The user has stopped the job, whether or not the cloud has confirmed it. */
export function isCancellationRequested({ status, cancelRequestedAt }: GenerationJob): boolean {
  return status === 'canceled' || cancelRequestedAt !== undefined;
}

export function assertNotCanceled(job: GenerationJob): void {
  if (isCancellationRequested(job)) throw new JobEndedError('任务已停止。');
}
