import type { GenerationJob } from '../../shared/records/generation.ts';

/** "stopping": the cloud still has to confirm a stop. "resumable": the job goes on at the next opportunity. */
export type RunFailureOutcome = 'canceled' | 'failed' | 'stopping' | 'resumable';

/** Gives a job the status that it has after a failed run. `hasEnded` says that the cloud's part is over. */
export function settleRunFailure(
  job: GenerationJob,
  { isRecoverable, hasEnded }: { isRecoverable: boolean; hasEnded: boolean },
): RunFailureOutcome {
  const outcome = chooseOutcome(job, isRecoverable, hasEnded);
  job.status = outcome === 'canceled' || outcome === 'failed' ? outcome : 'running';
  return outcome;
}

function chooseOutcome(
  { status, cancelRequestedAt, remoteJobId }: GenerationJob,
  isRecoverable: boolean,
  hasEnded: boolean,
): RunFailureOutcome {
  if (status === 'canceled') return 'canceled';
  if (cancelRequestedAt === undefined) return isRecoverable ? 'resumable' : 'failed';
  const isCloudAtWork = remoteJobId !== undefined && !hasEnded;
  return isRecoverable || isCloudAtWork ? 'stopping' : 'canceled';
}
