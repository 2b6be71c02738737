import { findObstacle } from '../../shared/node/findObstacle.ts';
import { isPassing } from '../../shared/obstacles.ts';
import { JobEndedError } from './JobEndedError.ts';

/** In milliseconds. */
const firstPause = 5000;
const longestPause = 10 * 60_000;
/** So many denials in a row take more than two hours. */
const patience = 20;

/** The backend has denied a job, or sent its files spoilt, again and again. */
export class DeniedJobError extends JobEndedError {
  constructor() {
    super('云端多次答复无法提供这项任务的状态或结果，软件已停止同步；重新生成会作为新任务计费。');
  }
}

/** Paid jobs that could not be followed to their end. Each rests before it is asked for again, longer every time. */
export class Setbacks {
  readonly #setbacks = new Map<string, { count: number; denials: number; time: number }>();
  readonly #now: () => number;

  constructor(now: () => number) {
    this.#now = now;
  }

  /** Notes how a job's last run failed, unless the user has not let it rest. Answers the failure that counts: after too many denials, the job's end. */
  note(jobId: string, error: unknown): unknown {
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
