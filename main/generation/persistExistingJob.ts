import type { GenerationJob } from '../../shared/records/generation.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';

/**
 * Writes the job as it is now. False when its record is gone: a job that the user has deleted never comes back. A job
 * without an owner can't be told from a deleted one, and is always written.
 */
export async function persistExistingJob(
  database: Pick<AppDatabase, 'updateJobForUser' | 'upsertJob'>,
  job: GenerationJob,
  now: number,
): Promise<boolean> {
  job.updatedAt = new Date(now).toISOString();
  if (job.userId) return database.updateJobForUser(job, job.userId);
  await database.upsertJob(job);
  return true;
}

export function jobStillExists(database: Pick<AppDatabase, 'getJobForUser'>, { id, userId }: GenerationJob): boolean {
  return !userId || database.getJobForUser(id, userId) !== null;
}
