import type { GenerationJob, GenerationProgressStatus, ProviderError } from '../../shared/records/generation.ts';
import { type Fate, isWaiting } from '../../shared/judgeFailure.ts';
import { findProductPhoto } from '../../shared/productOrigins.ts';
import type { Clock } from '../../shared/node/systemClock.ts';
import { withTimeLimit } from '../../shared/withTimeLimit.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import { storeStop } from '../library/storeStop.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';
import type { ManagedImageJob, ManagedRequestContext, ManagedVideoJob } from '../cloud/managedJobRecords.ts';
import { ManagedSessionPausedError } from '../cloud/managedRequestErrors.ts';
import { adoptResultPlaces } from './adoptResultPlaces.ts';
import { isCancellationRequested } from './isCancellationRequested.ts';
import { isPendingStatus } from './isPendingStatus.ts';
import { JobRequests } from './JobRequests.ts';
import type { JobRunDependencies } from './JobRunDependencies.ts';
import { jobStillExists, persistExistingJob } from './persistExistingJob.ts';
import { normalizeProviderError } from './normalizeProviderError.ts';
import { quietly } from './quietly.ts';
import { Recoveries } from './Recoveries.ts';
import { Setbacks } from './Setbacks.ts';

/** One attempt to bring a job to its end. */
export interface JobRun {
  /** What the page reads when the job was stopped, when the cloud has yet to confirm that, and when it goes on later. */
  readonly texts: Record<'canceled' | 'stopping' | 'resumable', string>;
  run: () => Promise<void>;
  report: (status: GenerationProgressStatus, message: string) => void;
  addError: (error: ProviderError) => void;
}

export type JobListeners<Progress> = Pick<
  JobRunDependencies<Progress>,
  'onProgress' | 'onManagedJobCreated' | 'assertWanted'
>;

/** What is needed of the library, and what is used where it has it. */
export type JobLibrary = Pick<
  AppDatabase,
  | 'upsertJob'
  | 'updateJobForUser'
  | 'getJobForUser'
  | 'listImageJobsForDedup'
  | 'listPendingImageJobs'
  | 'listPendingVideoJobs'
> &
  Partial<Pick<AppDatabase, 'findPictureName' | 'isDeleted' | 'restoreJob' | 'forgetJob'>>;

const isEditJob = ({ request }: GenerationJob): boolean => 'purpose' in request && request.purpose !== undefined;

function judgeFailedJob(job: GenerationJob, fate: Fate): GenerationJob['status'] {
  if (isWaiting(fate) && job.status !== 'canceled') return 'running';
  if (isCancellationRequested(job)) return 'canceled';
  return job.results.length > 0 ? 'partial' : 'failed';
}

interface ActiveRun<Job> {
  job: Job;
  controller: AbortController;
  finished: Promise<Job>;
  /** Those who wait for its end. */
  answers: ((job: Job) => void)[];
}

export const ignore = (): void => undefined;
export const deaf = { onProgress: ignore, onManagedJobCreated: ignore };

/** Waits for the end of jobs that the user has stopped, but not for long: the cloud may refuse a stop for hours. */
const waitBriefly = (ends: Promise<unknown>): Promise<unknown> =>
  withTimeLimit(2000, new Error('The cloud has yet to confirm the stop.'), () => ends).catch(ignore);

/** The paid jobs of one kind. Each is brought to its end or stopped, whatever is repeated, lost or cut off. */
export abstract class PaidJobs<Job extends GenerationJob, Progress> {
  protected readonly database: JobLibrary;
  protected readonly backendClient: BackendClient;
  protected readonly clock: Clock;
  readonly #generatedDir: string;
  readonly #runs = new Map<string, ActiveRun<Job>>();
  readonly #recoveries = new Recoveries();
  readonly #beingStopped = new Set<string>();
  readonly #setbacks: Setbacks;

  constructor(generatedDir: string, database: JobLibrary, backendClient: BackendClient, clock: Clock) {
    this.#generatedDir = generatedDir;
    this.database = database;
    this.backendClient = backendClient;
    this.clock = clock;
    this.#setbacks = new Setbacks(clock.now);
  }

  protected abstract readonly mediaType: Job['mediaType'];
  /** Whether a job that failed this way goes on later. */
  protected abstract readonly isRecoverable: (error: unknown, isTaken: boolean) => boolean;
  protected abstract createRun(job: Job, dependencies: JobRunDependencies<Progress>): JobRun;
  protected abstract listPendingJobs(userId: string): Job[];
  protected abstract cancelInCloud(
    remoteJobId: string,
    context: ManagedRequestContext,
  ): Promise<ManagedImageJob | ManagedVideoJob>;

  hasActiveWork(): boolean {
    return this.#runs.size > 0 || this.#beingStopped.size > 0;
  }

  protected isFollowed(jobId: string): boolean {
    return this.#runs.has(jobId);
  }

  /** Files are called differently on every computer: the name has to travel with the order. */
  protected nameProduct<Order extends Job['request']>(order: Order, userId: string): Order {
    const photo = findProductPhoto({ request: order, sourceImagePath: order.sourceImagePath });
    const productName = order.productName || (photo && this.database.findPictureName?.(userId, photo));
    return { ...order, ...(productName && { productName }) };
  }

  /** Stores a new job, and follows it. What the disk does not take is not ordered, now or later. */
  protected place(job: Job, listeners: JobListeners<Progress>): Promise<Job> {
    return this.follow(job, listeners, this.#store(job));
  }

  async #store(job: Job): Promise<void> {
    try {
      await this.database.upsertJob(job);
    } catch (error) {
      try {
        await this.database.forgetJob?.(job.id, job.userId); // the library still holds it in memory
      } catch {
        // It has left the memory; the disk has refused this write, too.
      }
      throw error;
    }
  }

  /**
   * At most one run for a job. It fails with what has cut it off, unless the user has stopped the job. Who waits for it
   * then gets it as it is, soon after the stop is stored; the run goes on, and stores what still comes.
   */
  protected follow(job: Job, listeners: JobListeners<Progress>, storing?: Promise<void>): Promise<Job> {
    const { answers, finished } = this.#runs.get(job.id) ?? this.#start(job, listeners, storing);
    return new Promise((answer, fail) => {
      answers.push(answer);
      finished.then(answer, fail);
    });
  }

  #start(job: Job, listeners: JobListeners<Progress>, storing?: Promise<void>): ActiveRun<Job> {
    const controller = new AbortController();
    const finished = this.#run(job, listeners, controller.signal, storing).finally(() => this.#runs.delete(job.id));
    const run: ActiveRun<Job> = { job, controller, finished, answers: [] };
    this.#runs.set(job.id, run);
    return run;
  }

  /** Whoever asks for the job after its stop wants what comes of it, and goes on waiting. */
  async #dismiss({ job, finished, answers }: ActiveRun<Job>): Promise<void> {
    const dismissed = answers.splice(0);
    await waitBriefly(finished);
    for (const answer of dismissed) answer(job);
  }

  async #run(job: Job, listeners: JobListeners<Progress>, signal: AbortSignal, storing?: Promise<void>): Promise<Job> {
    await storing;
    const isNew = storing !== undefined;
    const requests = new JobRequests(job.userId, signal, !isNew);
    const run = this.createRun(job, {
      ...listeners,
      onProgress: quietly(listeners.onProgress),
      backendClient: this.backendClient,
      generatedDir: this.#generatedDir,
      requests,
      persist: () => this.#persist(job),
      exists: () => jobStillExists(this.database, job),
      signal,
      clock: this.clock,
    });
    await run.run().catch((error: unknown) => this.#settleFailure(job, run, error, isNew, requests.isUnsent));
    return job;
  }

  /** Stores what becomes of the job, and tells the page. */
  async #settleFailure(job: Job, run: JobRun, cause: unknown, isNew: boolean, isUnsent: boolean): Promise<void> {
    const { fate, failure } = this.#setbacks.judge(job, isNew, cause, this.isRecoverable);
    const error = normalizeProviderError({ providerId: job.request.providerId, error: failure });
    // Whoever wants it orders it again, at the price of then. Edits learn from their job that they were refused.
    const isUnplaced = isEditJob(job) ? isUnsent && isWaiting(fate) : isUnsent || fate === 'unpaid';
    const forgetJob = isUnplaced ? this.database.forgetJob : undefined;
    job.status = judgeFailedJob(job, forgetJob ? 'unpaid' : fate);
    if (job.status === 'partial' || job.status === 'failed') run.addError(error);
    if (forgetJob && job.status === 'failed') await forgetJob(job.id, job.userId);
    else await this.#persist(job);
    if (job.status === 'canceled') return run.report('canceled', run.texts.canceled);
    if (isCancellationRequested(job)) return run.report('running', run.texts.stopping);
    run.report('failed', job.status === 'running' ? `${error.message} ${run.texts.resumable}` : error.message);
    // Pictures that are here have been paid: whoever has ordered them gets them.
    if (job.status !== 'partial') throw failure;
  }

  /**
   * Stops a job, known by its id, its number in the cloud or the key of its order. Stores the wish first, so that it
   * survives whatever happens next.
   */
  async cancel(name: string, userId: string): Promise<Job | null> {
    const stored =
      this.read(name, userId) ??
      this.listPendingJobs(userId).find(({ remoteJobId, request }) =>
        [remoteJobId, request.idempotencyKey].includes(name),
      );
    const active = this.#runs.get(stored?.id ?? name);
    const job = active?.job ?? (stored && { ...stored, userId });
    if (job?.userId !== userId || !isPendingStatus(job.status)) return null;
    this.#beingStopped.add(job.id);
    try {
      job.cancelRequestedAt ??= new Date(this.clock.now()).toISOString();
      if ((await storeStop(this.#persist(job))) === false) return null;
      if (active) void this.#dismiss(active);
      if (job.remoteJobId) {
        const context = { expectedUserId: userId, signal: active?.controller.signal };
        const answer = await this.cancelInCloud(job.remoteJobId, context).catch(ignore);
        // What was made before the stop has been paid: a run fetches it.
        if (answer?.status === 'canceled' && !answer.artifacts?.length) {
          job.status = 'canceled';
          if ((await storeStop(this.#persist(job))) === false) return null;
        }
      }
      // Somebody has to see the cloud's answer through.
      if (isPendingStatus(job.status)) this.follow(job, deaf).catch(ignore);
      return job;
    } finally {
      this.#beingStopped.delete(job.id);
    }
  }

  /**
   * Ends the user's work on this computer. The cloud's jobs go on. One that the user has stopped first gets a moment to
   * tell the cloud, which would else make and charge everything that was ordered.
   */
  async suspendUser(userId: string): Promise<void> {
    const reason = new ManagedSessionPausedError();
    this.#recoveries.stop(userId);
    const runs = [...this.#runs.values()].filter(({ job }) => job.userId === userId);
    const stopping = runs.filter(({ job }) => job.cancelRequestedAt !== undefined);
    for (const run of runs) if (!stopping.includes(run)) run.controller.abort(reason);
    await waitBriefly(Promise.allSettled(stopping.map(({ finished }) => finished)));
    for (const { controller } of stopping) controller.abort(reason);
  }

  /** Brings every unfinished job of the user to its end, one after another. */
  resumePendingJobs(userId: string, onProgress: (progress: Progress) => void): Promise<void> {
    return this.#recoveries.run(userId, async (signal) => {
      for (const { id } of this.listPendingJobs(userId)) {
        const active = this.#runs.get(id);
        if (active && !active.controller.signal.aborted) continue;
        await active?.finished.catch(ignore);
        // An earlier turn may have taken long: what counts is the record as it is now.
        const job = this.read(id, userId);
        if (signal.aborted) return;
        if (!job || !isPendingStatus(job.status) || this.#setbacks.isResting(id)) continue;
        const end = this.follow(job, { ...deaf, onProgress }).catch(ignore);
        await (isCancellationRequested(job) ? waitBriefly(end) : end);
      }
    });
  }

  protected read(jobId: string, userId: string): Job | undefined {
    const job = this.database.getJobForUser(jobId, userId);
    return job?.mediaType === this.mediaType ? ({ ...job, userId } as Job) : undefined;
  }

  async #persist(job: Job): Promise<boolean> {
    const comesOut = adoptResultPlaces(job, this.read(job.id, job.userId));
    if (comesOut) await this.database.restoreJob?.(job.id, job.userId);
    return persistExistingJob(this.database, job, this.clock.now());
  }
}
