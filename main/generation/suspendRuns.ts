import type { GenerationJob } from '../../shared/records/generation.ts';
import { withTimeLimit } from '../../shared/withTimeLimit.ts';

export interface SuspendableRun {
  job: GenerationJob;
  controller: AbortController;
  finished: Promise<unknown>;
}

/** In milliseconds. */
const stopLimit = 2000;

/**
 * Ends runs on this computer. One that the user has stopped first gets a moment to tell the cloud, which would else make
 * and charge everything that was ordered.
 */
export async function suspendRuns(runs: readonly SuspendableRun[], reason: Error): Promise<void> {
  const stopping = runs.filter(({ job }) => job.cancelRequestedAt !== undefined);
  for (const run of runs) if (!stopping.includes(run)) run.controller.abort(reason);
  if (stopping.length === 0) return;
  const ends = stopping.map(({ finished }) => finished);
  await withTimeLimit(stopLimit, reason, () => Promise.allSettled(ends)).catch(() => undefined);
  for (const { controller } of stopping) controller.abort(reason);
}
