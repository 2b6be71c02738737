import type { Clock } from '../../shared/node/systemClock.ts';
import { UnconfirmedCancelError } from '../cloud/managedRequestErrors.ts';
import { isCloudAtWork } from './isCloudAtWork.ts';
import { type FollowedJob, watchForEnd } from './watchForEnd.ts';

export interface CloudJobWatch<Job> {
  /** Fails as the line does: whoever follows the job decides when to go on. */
  read: () => Promise<Job>;
  cancel: () => Promise<Job>;
  /** The files that were ordered. */
  orderedCount: number;
  /** The user has stopped the job, now or long ago. */
  isStopped: () => boolean;
  /** Before each wait for the next look. */
  report?: (job: Job) => void;
  /** Milliseconds until the next look. */
  pace: (job: Job) => number;
  /** Cancels a stopped job at each look; else only until the cloud has answered once. */
  repeatsCancel?: boolean;
  /** Without one the job may take as long as it likes. */
  limit?: {
    isReached: () => boolean;
    /** What a job that was cut off then counts as. */
    expire: (job: Job) => Job;
  };
  clock: Pick<Clock, 'delay'>;
  signal: AbortSignal;
}

/** How often a job that is over its time is cancelled, as long as no answer tells that it was. */
const patience = 3;

/** Follows a job in the cloud to its end, and cancels it there once the user has stopped it or its time is over. */
export async function followCloudJob<Job extends FollowedJob>(job: Job, watch: CloudJobWatch<Job>): Promise<Job> {
  const { read, orderedCount, isStopped, pace, repeatsCancel = false, limit, clock, signal } = watch;
  const isOver = watchForEnd(orderedCount);
  let current = job;
  let isCancelAnswered = false;
  /** A cancel that fails is sent again: it must not end the run, which fetches what comes all the same. */
  const cancel = async (): Promise<Job | undefined> => {
    const answer = await watch.cancel().catch(() => undefined);
    signal.throwIfAborted();
    return answer;
  };
  /** A job that has not heard of its cancel would go on, and cost what nobody fetches. */
  const end = async (): Promise<Job> => {
    for (let tries = 0; tries < patience; tries += 1) {
      if (tries > 0) await clock.delay(pace(current), signal);
      const answer = await cancel();
      if (answer?.status) return answer;
      current = await read();
      if (!isCloudAtWork(current)) return current;
    }
    if (!current.status) throw new UnconfirmedCancelError();
    return current;
  };

  while (!isOver(current)) {
    if (isCloudAtWork(current)) {
      if (isStopped() && (repeatsCancel || !isCancelAnswered)) {
        const answer = await cancel();
        isCancelAnswered = answer !== undefined;
        current = answer ?? current;
        if (!isCloudAtWork(current)) continue;
      }
      if (limit?.isReached()) {
        current = await end();
        if (current.status !== 'completed') return limit.expire(current);
        continue;
      }
    }
    watch.report?.(current);
    await clock.delay(pace(current), signal);
    current = await read();
  }
  return current;
}
