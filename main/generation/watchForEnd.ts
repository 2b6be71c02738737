import type { ManagedImageJob, ManagedVideoJob } from '../cloud/managedJobRecords.ts';
import { isCloudAtWork } from './isCloudAtWork.ts';

/** What its record tells of a job's end. */
export type FollowedJob = Pick<ManagedVideoJob, 'status' | 'errorMessage' | 'actualDurationSeconds'> &
  Pick<ManagedImageJob, 'chargedPoints'> & { artifacts?: unknown[] };

/** How often a completed job that lists less than was ordered is read again. */
const patience = 2;
/** The same for one that lists nothing, but has been charged or tells how long its video is. */
const patienceWithProof = 60;

/**
 * Answers whether a job is over. It may be "completed" before its files are listed: what is still missing a little later
 * has not been made, unless the job says otherwise. Then it fails, to be asked for again another time.
 */
export function watchForEnd(orderedCount: number): (job: FollowedJob) => boolean {
  let readCount = 0;
  return (job) => {
    const { status, artifacts = [], errorMessage, chargedPoints = 0, actualDurationSeconds = 0 } = job;
    if (isCloudAtWork(job)) return false;
    if (status !== 'completed' || errorMessage || artifacts.length >= orderedCount) return true;
    readCount += 1;
    const hasMade = artifacts.length === 0 && (chargedPoints > 0 || actualDurationSeconds > 0);
    if (readCount <= (hasMade ? patienceWithProof : patience)) return false;
    if (hasMade) throw new Error('云端已完成这项任务，但还没有提供文件，稍后会再次获取。');
    return true;
  };
}
