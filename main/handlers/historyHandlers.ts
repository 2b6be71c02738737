import type { GenerationJob } from '../../shared/records/generation.ts';
import { omitRepeatedPrompts } from '../../shared/repeatedPrompts.ts';
import type { CloudWork } from '../CloudWork.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { RecycleBin } from '../storage/RecycleBin.ts';
import type { IpcHandlers } from './IpcHandlers.ts';
import { withCloudSync } from './withCloudSync.ts';

export interface HistoryDependencies {
  database: AppDatabase;
  recycleBin: RecycleBin;
  cloudWork: Pick<CloudWork, 'queueCloudLibrarySync' | 'resumePendingCloudJobs'>;
}

export function createHistoryHandlers({
  database,
  recycleBin,
  cloudWork,
}: HistoryDependencies): IpcHandlers<'history'> {
  const listKeys = (userId: string): string[] =>
    database.listJobIds(userId).map((id) => `${id} ${database.recordChanges.numberOf('history_job', id)}`);

  const readJob = (userId: string, key: string): GenerationJob | null => {
    const job = database.findListedJob(key.slice(0, key.lastIndexOf(' ')), userId);
    return job && omitRepeatedPrompts(job);
  };

  /** A full disk must not hide the history: what could not be written now is written with the next change. */
  const claimUnownedJobs = (userId: string): Promise<void> => database.claimUnownedJobs(userId).catch(() => undefined);

  return {
    'history:list': async ({ userId }, part) => {
      if (Array.isArray(part)) return part.map((key) => readJob(userId, key));
      await claimUnownedJobs(userId);
      const jobs = part === 'keys' ? listKeys(userId) : database.listJobs(userId);
      cloudWork.resumePendingCloudJobs(userId);
      return jobs;
    },
    'history:list-trash': async ({ userId }) => {
      await claimUnownedJobs(userId);
      return recycleBin.listTrash(userId);
    },
    'history:trash': ({ userId }, jobId) => withCloudSync(cloudWork, database.trashJob(jobId, userId)),
    'history:restore': ({ userId }, jobId) => withCloudSync(cloudWork, database.restoreJob(jobId, userId)),
    'history:delete-forever': ({ userId }, jobId) =>
      withCloudSync(cloudWork, recycleBin.deleteJobForever(userId, jobId)),
    'history:delete-result': ({ userId }, request) => withCloudSync(cloudWork, recycleBin.trashResult(userId, request)),
    'history:restore-result': ({ userId }, request) =>
      withCloudSync(cloudWork, recycleBin.restoreResult(userId, request)),
    'history:delete-result-forever': ({ userId }, request) =>
      withCloudSync(cloudWork, recycleBin.deleteResultForever(userId, request)),
  };
}
