/*
 * Lists the user's history in several forms and moves jobs and single results into the recycle
 * bin, back out, or away for good. The shape of the list request decides between ids, chosen jobs,
 * changes since a known state, and the whole list. The last two first claim jobs without an owner
 * and then resume pending cloud jobs. Changes to the history go through withCloudSync.
 */
import type { GenerationJob, HistoryChanges } from '../../shared/records/generation.ts';
import type { CloudWork } from '../CloudWork.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import { omitPrompts } from '../library/jobPrompts.ts';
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
  const listJobs = (userId: string, contents?: 'without-prompts'): GenerationJob[] =>
    contents ? database.listJobs(userId).map(omitPrompts) : database.listJobs(userId);

  // The state names a change count and a user, and the page sends it back as `since`. If it was
  // taken under another user, `listed` is null, as the changes since then say nothing about this
  // user's list. Count and changes are read without an await between them, so no change slips
  // through.
  function listChanges(userId: string, since: string): HistoryChanges {
    const { recordChanges } = database;
    // Splits at the first space only: '17 u 1' gives '17' and 'u 1'. An empty string leaves
    // knownUserId undefined, which leads to null below.
    const [number = '', knownUserId] = since.split(/ (.*)/s);
    return {
      state: `${recordChanges.count} ${userId}`,
      listed:
        knownUserId === userId
          ? Object.fromEntries(
              recordChanges.listSince('history_job', Number(number)).map((id) => [id, database.isListed(id, userId)]),
            )
          : null,
    };
  }

  /** A full disk must not hide the history: what could not be written now is written with the next change. */
  const claimUnownedJobs = (userId: string): Promise<void> => database.claimUnownedJobs(userId).catch(() => undefined);

  return {
    'history:list': async ({ userId }, part) => {
      // This form and the two below return early, without claiming jobs or resuming cloud work.
      if (part === 'ids') return database.listJobIds(userId);
      if (Array.isArray(part)) {
        // A job that was not found keeps its place as an empty entry, so the answers line up with
        // the ids asked for.
        return database.findJobs(part, userId).map((job) => job && omitPrompts(job));
      }
      // A single job comes with its prompts, in a list of one, or an empty list if it was not
      // found.
      if (typeof part === 'object' && 'jobId' in part)
        return database.findJobs([part.jobId], userId).flatMap((job) => job ?? []);
      // Comes before the listing, so that jobs claimed just now are already in the answer.
      await claimUnownedJobs(userId);
      const answer = typeof part === 'object' ? listChanges(userId, part.since) : listJobs(userId, part);
      // Not awaited: the answer is already taken and need not wait for the cloud.
      cloudWork.resumePendingCloudJobs(userId);
      return answer;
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
