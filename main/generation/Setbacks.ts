import { findObstacle } from '../../shared/node/findObstacle.ts';
import { type Fate, judgeFailure } from '../../shared/judgeFailure.ts';
import { isPassing } from '../../shared/obstacles.ts';
import { isOrderRefusal, ManagedHttpError } from '../cloud/managedRequestErrors.ts';
import { isRecoverableManagedFailure } from './isRecoverableManagedFailure.ts';
import { JobEndedError } from './JobEndedError.ts';

/** In milliseconds. */
const firstPause = 5000;
const longestPause = 10 * 60_000;
/** So many denials in a row take more than two hours. */
const patience = 20;

/** The backend has denied a job, or sent its files spoilt, again and again. */
class DeniedJobError extends JobEndedError {
  constructor() {
    super('云端多次答复无法提供这项任务的状态或结果，软件已停止同步；重新生成会作为新任务计费。');
  }
}

/** What becomes of a paid order after a failure. */
export const judgeOrder = (failure: unknown, isTaken: boolean, isRecoverable = isRecoverableManagedFailure): Fate =>
  judgeFailure(findObstacle(failure), isRecoverable(failure, isTaken));

/** Paid jobs that could not be followed to their end. Each rests before it is asked for again, longer every time. */
export class Setbacks {
  readonly #setbacks = new Map<string, { count: number; denials: number; time: number }>();
  readonly #now: () => number;

  constructor(now: () => number) {
    this.#now = now;
  }

  /** What becomes of the job, and the failure that counts. */
  judge(
    job: { id: string; remoteJobId?: string },
    isNew: boolean,
    cause: unknown,
    isRecoverable?: typeof isRecoverableManagedFailure,
  ): { fate: Fate; failure: unknown } {
    // Whoever refuses an order that was sent before need not know of the earlier attempt.
    const isUnclear = !isNew && cause instanceof ManagedHttpError && !isOrderRefusal(cause.status);
    const isTaken = job.remoteJobId !== undefined || isUnclear;
    const failure = isTaken ? this.#note(job.id, cause) : cause;
    return { fate: judgeOrder(failure, isTaken, isRecoverable), failure };
  }

  /** Retries during the rest don't count. After too many denials the failure is the job's end. */
  #note(jobId: string, error: unknown): unknown {
    const obstacle = findObstacle(error);
    const isDiskFull = obstacle === 'disk';
    const isCloudAway = isPassing(obstacle) && !isDiskFull;
    if (isCloudAway || error instanceof JobEndedError || this.isResting(jobId)) return error;
    const { count, denials } = this.#setbacks.get(jobId) ?? { count: 0, denials: 0 };
    const next = { count: count + 1, denials: isDiskFull ? 0 : denials + 1, time: this.#now() };
    this.#setbacks.set(jobId, next);
    if (next.denials < patience) return error;
    this.#setbacks.delete(jobId);
    return new DeniedJobError();
  }

  isResting(jobId: string): boolean {
    const setback = this.#setbacks.get(jobId);
    if (!setback) return false;
    const pause = Math.min(longestPause, firstPause * 2 ** (setback.count - 1));
    return Math.abs(this.#now() - setback.time) < pause;
  }
}
