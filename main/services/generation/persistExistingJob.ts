import type { GenerationJob } from '../../../shared/records/generation.ts';
import type { AppDatabase } from '../AppDatabase.ts';

/** Writes the job as it is now. False when its record is gone: a job that the user has deleted never comes back. */
export function persistExistingJob(
  database: Pick<AppDatabase, 'updateJobForUser'>,
  job: GenerationJob,
  now: number,
): Promise<boolean> {
  job.updatedAt = new Date(now).toISOString();
  return database.updateJobForUser(job, job.userId);
}
