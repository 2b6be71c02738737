import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { GenerationProgress, ImageGenerationJob, ProductShotRequest } from '../../shared/records/generation.ts';
import { normalizeProviderError } from './providers/normalizeProviderError.ts';
import { createSerialQueue, type SerialQueue } from '../../shared/node/createSerialQueue.ts';
import { type Clock, systemClock } from '../../shared/node/systemClock.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';
import { ManagedNetworkError, ManagedSessionPausedError } from '../cloud/managedRequestErrors.ts';
import { listMadeResults } from './downloadManagedResults.ts';
import { findObstacle } from './findObstacle.ts';
import { addImageJobError, ImageJobRun } from './ImageJobRun.ts';
import { isPendingStatus } from './isPendingStatus.ts';
import { isRecoverableManagedFailure } from './isRecoverableManagedFailure.ts';
import type { JobRunDependencies } from './JobRunDependencies.ts';
import { jobStillExists, persistExistingJob } from './persistExistingJob.ts';
import { buildProductShotPromptSnapshots, resolveSeriesGenerationStrategy } from './productShotPrompts.ts';
import {
  createProductShotRequestSignature,
  isServerManagedRequest,
  normalizeRequest,
  requestsMatchForIdempotency,
} from './productShotRequests.ts';
import { quietly } from './quietly.ts';
import { Recoveries } from './Recoveries.ts';
import { DeniedJobError, Setbacks } from './Setbacks.ts';
import { type RunFailureOutcome, settleRunFailure } from './settleRunFailure.ts';
import { type SuspendableRun, suspendRuns } from './suspendRuns.ts';

type ProgressListener = (progress: GenerationProgress) => void;
type ImageJobCallbacks = Pick<JobRunDependencies<GenerationProgress>, 'onProgress' | 'onManagedJobCreated'>;

interface ActiveRun extends SuspendableRun {
  job: ImageGenerationJob;
  finished: Promise<ImageGenerationJob>;
}

const equalOrderOpen = '本地存在多个内容相同且未完成的图片任务；为避免重复扣费，已停止创建新任务。请先恢复原任务。';
const equalOrderStopping = '内容相同的上一个任务正在停止，本项尚未提交，请稍后重试。';
const ignore = (): void => undefined;

/** Makes product shots with the cloud's models: each order once, whatever is repeated, lost or cut off. */
export class ProductShotService {
  readonly #database: AppDatabase;
  readonly #backendClient: BackendClient;
  readonly #generatedDir: string;
  readonly #clock: Clock;
  readonly #activeRuns = new Map<string, ActiveRun>();
  readonly #recoveryByUser = new Recoveries();
  /** One user's orders are matched with what is stored one after another. */
  readonly #claimLocks = new Map<string, SerialQueue>();
  readonly #cancelOperations = new Set<string>();
  readonly #setbacks: Setbacks;

  constructor(userDataPath: string, database: AppDatabase, backendClient: BackendClient, clock = systemClock) {
    this.#generatedDir = join(userDataPath, 'generated-images');
    this.#database = database;
    this.#backendClient = backendClient;
    this.#clock = clock;
    this.#setbacks = new Setbacks(clock.now);
  }

  hasActiveWork(): boolean {
    return this.#activeRuns.size > 0 || this.#cancelOperations.size > 0;
  }

  async generate(
    sentRequest: ProductShotRequest,
    onProgress: ProgressListener,
    userId: string,
    onManagedJobCreated: ImageJobCallbacks['onManagedJobCreated'] = ignore,
  ): Promise<ImageGenerationJob> {
    const request = normalizeRequest(sentRequest);
    if (request.providerId !== 'tovira-cloud' && !isServerManagedRequest(request)) {
      throw new Error('当前模型暂不可用，请稍后重试或联系管理员。');
    }
    const newJobId = randomUUID();
    request.idempotencyKey = request.idempotencyKey?.trim() || newJobId;
    const callbacks = { onProgress: quietly(onProgress), onManagedJobCreated };
    const { finished } = await this.#withClaimLock(userId, async () => {
      const known = userId ? this.#findKnownJob(request, userId) : undefined;
      if (known && !isPendingStatus(known.status)) return { finished: Promise.resolve(known) };
      const job = known ?? (await this.#createJob(newJobId, request, userId));
      const { idempotencyKey } = request;
      const isOther = idempotencyKey !== newJobId && idempotencyKey !== job.request.idempotencyKey;
      if (isOther) return { finished: this.#awaitOther(job) };
      return { finished: this.#startPersistedRun(job, callbacks, { isRethrowing: true }) };
    });
    return finished;
  }

  /** The order of another wish: its reports are not for this one, nor is its failure, unless it is still open. */
  async #awaitOther(other: ImageGenerationJob): Promise<ImageGenerationJob> {
    const callbacks = { onProgress: ignore, onManagedJobCreated: ignore };
    const finished = this.#startPersistedRun(other, callbacks, { isRethrowing: true });
    const { job } = this.#activeRuns.get(other.id)!;
    const failure: unknown = await finished.then(ignore, (error: unknown) => error);
    if (!isPendingStatus(job.status)) return job;
    if (findObstacle(failure) === 'line') throw failure;
    throw new ManagedNetworkError(job.cancelRequestedAt ? equalOrderStopping : equalOrderOpen);
  }

  async cancel(jobId: string, userId: string): Promise<void> {
    this.#cancelOperations.add(jobId);
    try {
      await this.#withClaimLock(userId, ignore); // an order being placed has no run yet that could be told
      await this.#cancelJob(jobId, userId);
    } finally {
      this.#cancelOperations.delete(jobId);
    }
  }

  /** For workflows, which know a job by its number in the cloud as soon as it has one. */
  async cancelRemoteJob(jobId: string, userId: string): Promise<void> {
    const jobs = this.#database.listPendingImageJobs(userId);
    const job = jobs.find(({ id, remoteJobId }) => id === jobId || remoteJobId === jobId);
    if (job) await this.cancel(job.id, userId);
  }

  /** Stores the wish first, so that it survives whatever happens next. */
  async #cancelJob(jobId: string, userId: string): Promise<void> {
    const run = this.#activeRuns.get(jobId);
    const stored = this.#database.getJobForUser(jobId, userId);
    const job = run?.job ?? (stored?.mediaType === 'image' ? stored : undefined);
    if (!job || job.userId !== userId || !isPendingStatus(job.status)) return;
    job.cancelRequestedAt ??= this.#timestamp();
    if (!(await this.#persist(job))) return;
    if (job.remoteJobId) {
      const context = { expectedUserId: userId, signal: run?.controller.signal };
      const answer = await this.#backendClient.cancelManagedImageJob(job.remoteJobId, context).catch(() => undefined);
      // What was made before the stop has been paid: a run fetches it.
      if (answer?.status === 'canceled' && !answer.artifacts?.length) {
        job.status = 'canceled';
        await this.#persist(job);
      }
    }
    // Without a run somebody has to see the cloud's answer through.
    if (isPendingStatus(job.status) && !this.#activeRuns.has(jobId))
      this.resumePendingJobs(userId, ignore).catch(ignore);
  }

  /** Ends the user's work on this computer. The cloud's jobs go on, except those that are being stopped. */
  suspendUser(userId: string): Promise<void> {
    const reason = new ManagedSessionPausedError();
    this.#recoveryByUser.stop(userId, reason);
    const runs = [...this.#activeRuns.values()].filter(({ job }) => job.userId === userId);
    return suspendRuns(runs, reason);
  }

  /** Brings every unfinished job of the user to its end, one after another. */
  resumePendingJobs(userId: string, onProgress: ProgressListener): Promise<void> {
    return this.#recoveryByUser.run(userId, (signal) => this.#resumePendingJobsSerial(userId, onProgress, signal));
  }

  async #resumePendingJobsSerial(userId: string, onProgress: ProgressListener, signal: AbortSignal): Promise<void> {
    for (const { id } of this.#database.listPendingImageJobs(userId)) {
      if (signal.aborted) return;
      await this.#activeRuns.get(id)?.finished.catch(ignore);
      if (this.#setbacks.isResting(id)) continue;
      const started = await this.#withClaimLock(userId, () => {
        const job = this.#database.getJobForUser(id, userId);
        if (signal.aborted || job?.mediaType !== 'image' || !isPendingStatus(job.status)) return undefined;
        const callbacks = { onProgress: quietly(onProgress), onManagedJobCreated: ignore };
        return { finished: this.#startPersistedRun(adopt(job, userId), callbacks, { isRethrowing: false }) };
      });
      await started?.finished;
    }
  }

  #withClaimLock<Result>(userId: string, operation: () => Promise<Result> | Result): Promise<Result> {
    const lock = this.#claimLocks.get(userId) ?? createSerialQueue();
    this.#claimLocks.set(userId, lock);
    return lock(operation);
  }

  /** The job that this order has already made: by its key, else an unfinished one of the same content. */
  #findKnownJob(request: ProductShotRequest, userId: string): ImageGenerationJob | undefined {
    const key = request.idempotencyKey;
    const jobs = this.#database.listImageJobsForDedup(userId, key);
    const withKey = jobs.filter((job) => (job.request.idempotencyKey?.trim() || job.id) === key);
    if (withKey.length > 1) {
      throw new Error('本地存在多个相同图片任务编号；为避免重复扣费，已停止本次操作。请保留数据目录并检查任务记录。');
    }
    if (withKey[0]) {
      if (!requestsMatchForIdempotency(withKey[0].request, request)) {
        throw new Error('同一图片任务编号已用于不同请求；为避免错误扣费，本次操作已停止。');
      }
      return adopt(withKey[0], userId);
    }
    const signature = createProductShotRequestSignature(request);
    const alike = jobs.filter(
      (job) => isPendingStatus(job.status) && createProductShotRequestSignature(job.request) === signature,
    );
    if (alike.length > 1) {
      throw new Error(equalOrderOpen);
    }
    return alike[0] && adopt(alike[0], userId);
  }

  async #createJob(id: string, request: ProductShotRequest, userId: string): Promise<ImageGenerationJob> {
    const createdAt = this.#timestamp();
    const seriesGenerationStrategy = resolveSeriesGenerationStrategy(request);
    const job: ImageGenerationJob = {
      id,
      userId,
      mediaType: 'image',
      request,
      promptSnapshots: buildProductShotPromptSnapshots(request),
      ...(seriesGenerationStrategy && { seriesGenerationStrategy }),
      sourceImagePath: request.sourceImagePath,
      status: 'running',
      results: [],
      errors: [],
      createdAt,
      updatedAt: createdAt,
    };
    await this.#database.upsertJob(job);
    return job;
  }

  #startPersistedRun(
    job: ImageGenerationJob,
    callbacks: ImageJobCallbacks,
    { isRethrowing }: { isRethrowing: boolean },
  ): Promise<ImageGenerationJob> {
    const active = this.#activeRuns.get(job.id);
    if (active) return active.finished;
    const controller = new AbortController();
    const finished = this.#runPersistedJob(job, callbacks, controller.signal, isRethrowing).finally(() =>
      this.#activeRuns.delete(job.id),
    );
    this.#activeRuns.set(job.id, { job, controller, finished });
    return finished;
  }

  async #runPersistedJob(
    job: ImageGenerationJob,
    callbacks: ImageJobCallbacks,
    signal: AbortSignal,
    isRethrowing: boolean,
  ): Promise<ImageGenerationJob> {
    const run = new ImageJobRun(job, {
      ...callbacks,
      backendClient: this.#backendClient,
      generatedDir: this.#generatedDir,
      persist: () => this.#persist(job),
      exists: () => jobStillExists(this.#database, job),
      signal,
      clock: this.#clock,
    });
    try {
      await run.run();
      job.status = resolveJobStatus(job);
      await this.#persist(job);
      return job;
    } catch (failure) {
      const error = this.#setbacks.note(job, failure);
      const isStopRequested = job.status === 'canceled' || job.cancelRequestedAt !== undefined;
      this.#settleFailure(job, error, run.hasEnded, callbacks.onProgress);
      await this.#persist(job);
      if (isRethrowing && !isStopRequested) throw error;
      return job;
    }
  }

  /** Decides from a failure whether the job goes on later, and tells the page. */
  #settleFailure(job: ImageGenerationJob, failure: unknown, hasEnded: boolean, onProgress: ProgressListener): void {
    const { request } = job;
    const { providerId, presetIds } = request;
    const error = normalizeProviderError({ providerId, error: failure });
    const isRecoverable = isRecoverableManagedFailure(failure, job.remoteJobId !== undefined);
    const outcome = settleRunFailure(job, {
      isRecoverable,
      hasEnded: hasEnded || failure instanceof DeniedJobError,
    });
    const reports: Record<RunFailureOutcome, [status: GenerationProgress['status'], message: string]> = {
      canceled: ['canceled', '任务已停止。'],
      stopping: ['running', '停止请求已保存，软件会继续确认云端状态。'],
      resumable: ['failed', `${error.message} 原图片任务编号已安全保留，稍后重试或重新打开软件会继续同步。`],
      failed: ['failed', error.message],
    };
    const [status, message] = reports[outcome];
    for (const presetId of presetIds) {
      if (outcome === 'failed') addImageJobError(job, { ...error, presetId });
      onProgress({ jobId: job.id, presetId, status, message });
    }
  }

  #persist(job: ImageGenerationJob): Promise<boolean> {
    return persistExistingJob(this.#database, job, this.#clock.now());
  }

  #timestamp(): string {
    return new Date(this.#clock.now()).toISOString();
  }
}

/** Jobs of older versions may lack their owner, their kind or their key. */
function adopt(job: ImageGenerationJob, userId: string): ImageGenerationJob {
  job.userId = userId;
  job.mediaType = 'image';
  job.request.idempotencyKey ||= job.id;
  return job;
}

export function resolveJobStatus(job: ImageGenerationJob): ImageGenerationJob['status'] {
  const { status, errors, request } = job;
  if (status === 'canceled') return 'canceled';
  if (listMadeResults(job).length > 0) return errors.length > 0 ? 'partial' : 'completed';
  return errors.length >= request.presetIds.length ? 'failed' : 'running';
}
