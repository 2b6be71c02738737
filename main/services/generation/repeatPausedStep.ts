import { isManagedSessionPausedError } from '../backend/managedRequestErrors.ts';

const patience = 3;

/**
 * Runs one step of a job. A renewed access token looks like a change of account to a step under way; as long as the
 * same user is signed in and nobody has stopped the job, the step is simply made again.
 */
export async function repeatPausedStep<Result>(
  step: () => Promise<Result>,
  isStillWanted: () => boolean,
): Promise<Result> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await step();
    } catch (error) {
      if (attempt > patience || !isManagedSessionPausedError(error) || !isStillWanted()) throw error;
    }
  }
}
