import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { VideoGenerationJob, VideoGenerationRequest, VideoProgress } from '../../shared/records/generation.ts';
import { normalizeProviderError } from './providers/normalizeProviderError.ts';
import { type Clock, systemClock } from '../../shared/node/systemClock.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';
import { ManagedSessionPausedError } from '../cloud/managedRequestErrors.ts';
import { isPendingStatus } from './isPendingStatus.ts';
import { isRecoverableManagedRequest } from './isRecoverableManagedFailure.ts';
import type { JobRunDependencies } from './JobRunDependencies.ts';
import { jobStillExists, persistExistingJob } from './persistExistingJob.ts';
import { quietly } from './quietly.ts';
import { Recoveries } from './Recoveries.ts';
import { RememberedStops } from './RememberedStops.ts';
import { DeniedJobError, Setbacks } from './Setbacks.ts';
import { type RunFailureOutcome, settleRunFailure } from './settleRunFailure.ts';
import { type SuspendableRun, suspendRuns } from './suspendRuns.ts';
import { tellRemoteJobId } from './tellRemoteJobId.ts';
import { DeletedJobError, VideoJobRun } from './VideoJobRun.ts';
import {
  createStableVideoJobId,
  createVideoRequestSignature,
  getVideoIdempotencyKey,
  getVideoRunKey,
  normalizeVideoIdempotencyKey,
  normalizeVideoRequest,
  videoRequestsMatchForIdempotency,
} from './videoRequests.ts';

type VideoJobCallbacks = Pick<JobRunDependencies<VideoProgress>, 'onProgress' | 'onManagedJobCreated'>;

/** What a failed run says, by whether the user waits for it or it was taken up again in the background. */
const failureTexts = {
  fresh: {
    stopping: '停止请求已保存，软件会继续确认云端状态。',
    recoverable: '云端任务可通过原任务编号安全重试，重新打开软件后会继续同步。',
  },
  resumed: {
    stopping: '停止请求已保存，稍后会继续确认云端状态。',
    recoverable: '原任务编号仍已保留，稍后可再次恢复。',
  },
};

const ignore = (): void => undefined;

/** Makes product videos with the cloud's models: each order once, whatever is repeated, lost or cut off. */
export class VideoGenerationService {
  readonly #database: AppDatabase;
  readonly #backendClient: BackendClient;
  readonly #generatedDir: string;
  readonly #clock: Clock;
  readonly #activeJobs = new Map<string, SuspendableRun & { job: VideoGenerationJob }>();
  readonly #idempotentRuns = new Map<string, { signature: string; run: Promise<VideoGenerationJob> }>();
  readonly #recoveryByUser = new Recoveries();
  readonly #cancelOperations = new Set<string>();
  readonly #cancelIntents: RememberedStops;
  readonly #setbacks: Setbacks;

  constructor(userDataPath: string, database: AppDatabase, backendClient: BackendClient, clock = systemClock) {
    this.#generatedDir = join(userDataPath, 'generated-videos');
    this.#database = database;
    this.#backendClient = backendClient;
    this.#clock = clock;
    this.#cancelIntents = new RememberedStops(clock.now);
    this.#setbacks = new Setbacks(clock.now);
  }

  hasActiveWork(): boolean {
    return this.#activeJobs.size > 0 || this.#cancelOperations.size > 0;
  }

  async generate(
    request: VideoGenerationRequest,
    onProgress: (progress: VideoProgress) => void,
    userId: string,
    onManagedJobCreated: VideoJobCallbacks['onManagedJobCreated'] = ignore,
  ): Promise<VideoGenerationJob> {
    const callbacks = { onProgress: quietly(onProgress), onManagedJobCreated };
    const key = getVideoIdempotencyKey(request);
    if (!key)
      return this.#generateFreshJob(randomUUID(), await this.#normalizeManagedRequest(request), userId, callbacks);
    if (!userId) throw new Error('带任务编号的视频生成必须关联登录账号。');

    const jobId = createStableVideoJobId(userId, key);
    const stored = this.#findStoredJob(jobId, userId, request);
    const order = { ...(stored?.request ?? (await this.#normalizeManagedRequest(request))), idempotencyKey: key };
    const signature = createVideoRequestSignature(order);
    const runKey = getVideoRunKey(userId, key);
    const active = this.#idempotentRuns.get(runKey);
    if (active) {
      if (active.signature !== signature) throw createKeyMisuseError();
      return active.run;
    }
    const run = this.#generateIdempotentJob(jobId, order, userId, callbacks).finally(() => {
      if (this.#idempotentRuns.get(runKey)?.run === run) this.#idempotentRuns.delete(runKey);
      this.#cancelIntents.delete(runKey);
    });
    this.#idempotentRuns.set(runKey, { signature, run });
    return run;
  }

  /** Stores the wish first, so that it survives whatever happens next. */
  async cancel(jobId: string, userId: string): Promise<VideoGenerationJob | null> {
    const active = this.#activeJobs.get(jobId);
    const job = active?.job ?? this.#readJob(jobId, userId);
    if (!job || job.userId !== userId || !isPendingStatus(job.status)) return null;
    this.#cancelOperations.add(jobId);
    try {
      job.cancelRequestedAt ??= this.#timestamp();
      if (!(await this.#persist(job))) return null;
      if (job.remoteJobId) {
        const context = { expectedUserId: userId, signal: active?.controller.signal };
        const answer = await this.#backendClient.cancelManagedVideoJob(job.remoteJobId, context).catch(() => undefined);
        // What was made before the stop has been paid: a run fetches it.
        if (answer?.status === 'canceled' && !answer.artifacts?.length) {
          job.status = 'canceled';
          if (!(await this.#persist(job))) return null;
        }
      }
      // Without a run somebody has to see the cloud's answer through.
      if (isPendingStatus(job.status) && !this.#activeJobs.has(jobId))
        this.resumePendingJobs(userId, ignore).catch(ignore);
      return job;
    } finally {
      this.#cancelOperations.delete(jobId);
    }
  }

  /** For workflows, which know a job by its number in the cloud as soon as it has one. */
  async cancelRemoteJob(jobId: string, userId: string): Promise<void> {
    const jobs = this.#database.listPendingVideoJobs(userId);
    const job = jobs.find(({ id, remoteJobId }) => id === jobId || remoteJobId === jobId);
    if (job) await this.cancel(job.id, userId);
  }

  /** Also stops an order whose job does not exist yet. */
  async cancelByIdempotencyKey(idempotencyKey: string, userId: string): Promise<VideoGenerationJob | null> {
    const key = normalizeVideoIdempotencyKey(idempotencyKey);
    this.#cancelIntents.add(getVideoRunKey(userId, key));
    return this.cancel(createStableVideoJobId(userId, key), userId);
  }

  /** Ends the user's work on this computer. The cloud's jobs go on, except those that are being stopped. */
  suspendUser(userId: string): Promise<void> {
    const reason = new ManagedSessionPausedError();
    this.#recoveryByUser.stop(userId, reason);
    const runs = [...this.#activeJobs.values()].filter(({ job }) => job.userId === userId);
    return suspendRuns(runs, reason);
  }

  /** Brings every unfinished job of the user to its end, one after another. */
  resumePendingJobs(userId: string, onProgress: (progress: VideoProgress) => void): Promise<void> {
    const callbacks = { onProgress: quietly(onProgress), onManagedJobCreated: ignore };
    return this.#recoveryByUser.run(userId, (signal) => this.#resumePendingJobsSerial(userId, callbacks, signal));
  }

  async #resumePendingJobsSerial(userId: string, callbacks: VideoJobCallbacks, signal: AbortSignal): Promise<void> {
    for (const { id } of this.#database.listPendingVideoJobs(userId)) {
      if (signal.aborted) return;
      if (this.#setbacks.isResting(id)) continue;
      // An earlier turn may have taken long: what counts is the record as it is now.
      const job = this.#readJob(id, userId);
      if (!job || !isPendingStatus(job.status) || this.#activeJobs.has(id)) continue;
      job.userId = userId;
      const greeting = job.remoteJobId ? '正在恢复并同步云端视频任务…' : '正在使用原任务编号恢复云端视频任务…';
      await this.#run(job, callbacks, 'resumed', greeting);
    }
  }

  async #normalizeManagedRequest(request: VideoGenerationRequest): Promise<VideoGenerationRequest> {
    return normalizeVideoRequest(request, await this.#backendClient.listManagedVideoModels());
  }

  #readJob(jobId: string, userId: string): VideoGenerationJob | undefined {
    const job = this.#database.getJobForUser(jobId, userId);
    return job?.mediaType === 'video' ? job : undefined;
  }

  /** The job that this order has already made. Fails when the key stands for something else. */
  #findStoredJob(jobId: string, userId: string, request: VideoGenerationRequest): VideoGenerationJob | undefined {
    const stored = this.#database.getJobForUser(jobId, userId);
    if (!stored) return undefined;
    if (stored.mediaType !== 'video') {
      throw new Error('同一视频任务编号已被其他任务占用；为避免重复扣费，本次操作已停止。');
    }
    const hasSameKey = stored.request.idempotencyKey?.trim() === request.idempotencyKey?.trim();
    if (!hasSameKey || !videoRequestsMatchForIdempotency(stored.request, request)) throw createKeyMisuseError();
    return stored;
  }

  async #generateIdempotentJob(
    jobId: string,
    order: VideoGenerationRequest,
    userId: string,
    callbacks: VideoJobCallbacks,
  ): Promise<VideoGenerationJob> {
    const stored = this.#findStoredJob(jobId, userId, order);
    if (!stored) return this.#generateFreshJob(jobId, order, userId, callbacks);
    if (stored.remoteJobId) await tellRemoteJobId(callbacks.onManagedJobCreated, stored.remoteJobId);
    if (!isPendingStatus(stored.status)) return stored;
    await this.resumePendingJobs(userId, callbacks.onProgress);
    const job = this.#readJob(jobId, userId);
    if (!job) throw new Error('本地视频任务记录已删除，已停止恢复。');
    if (job.remoteJobId && job.remoteJobId !== stored.remoteJobId) {
      await tellRemoteJobId(callbacks.onManagedJobCreated, job.remoteJobId);
    }
    return job;
  }

  async #generateFreshJob(
    id: string,
    request: VideoGenerationRequest,
    userId: string,
    callbacks: VideoJobCallbacks,
  ): Promise<VideoGenerationJob> {
    const createdAt = this.#timestamp();
    const key = request.idempotencyKey;
    const isStopped = key !== undefined && this.#cancelIntents.has(getVideoRunKey(userId, key));
    const job: VideoGenerationJob = {
      id,
      userId,
      mediaType: 'video',
      request,
      sourceImagePath: request.sourceImagePath,
      status: isStopped ? 'canceled' : 'running',
      results: [],
      errors: [],
      createdAt,
      updatedAt: createdAt,
      ...(isStopped && { cancelRequestedAt: createdAt }),
    };
    if (isStopped) {
      await this.#database.upsertJob(job);
      callbacks.onProgress({ jobId: id, status: 'canceled', message: '视频任务已停止。' });
      return job;
    }
    return this.#run(job, callbacks, 'fresh', '正在上传首帧并创建云端视频任务…');
  }

  /** Follows a job to its end. Only a fresh run raises its failure: its caller waits for a video. */
  async #run(
    job: VideoGenerationJob,
    callbacks: VideoJobCallbacks,
    kind: keyof typeof failureTexts,
    greeting: string,
  ): Promise<VideoGenerationJob> {
    const { onProgress } = callbacks;
    const controller = new AbortController();
    let finish = ignore;
    const finished = new Promise<void>((resolve) => (finish = resolve));
    this.#activeJobs.set(job.id, { job, controller, finished });
    try {
      if (kind === 'fresh') await this.#database.upsertJob(job);
      onProgress({ jobId: job.id, status: 'running', message: greeting });
      const run = new VideoJobRun(job, {
        ...callbacks,
        backendClient: this.#backendClient,
        generatedDir: this.#generatedDir,
        persist: () => this.#persist(job),
        exists: () => jobStillExists(this.#database, job),
        signal: controller.signal,
        clock: this.#clock,
      });
      await run.run().catch((error: unknown) => this.#settleFailure(job, error, run.hasEnded, kind, onProgress));
      return job;
    } finally {
      this.#activeJobs.delete(job.id);
      finish();
    }
  }

  /** Decides from a failure whether the job goes on later, stores that and tells the page. */
  async #settleFailure(
    job: VideoGenerationJob,
    cause: unknown,
    hasEnded: boolean,
    kind: keyof typeof failureTexts,
    onProgress: (progress: VideoProgress) => void,
  ): Promise<void> {
    const texts = failureTexts[kind];
    const failure = this.#setbacks.note(job, cause);
    const error = normalizeProviderError({ providerId: job.request.providerId, error: failure });
    const isRecoverable = isRecoverableManagedRequest(failure, job.remoteJobId !== undefined);
    const outcome = settleRunFailure(job, {
      isRecoverable,
      hasEnded: hasEnded || failure instanceof DeniedJobError,
    });
    const reports: Record<RunFailureOutcome, [status: VideoProgress['status'], message: string]> = {
      canceled: ['canceled', '视频任务已停止。'],
      stopping: ['running', texts.stopping],
      resumable: ['failed', `${error.message} ${texts.recoverable}`],
      failed: ['failed', error.message],
    };
    const [status, message] = reports[outcome];
    if (outcome === 'failed') job.errors.push(error);

    const isDeleted = failure instanceof DeletedJobError || !(await this.#persist(job));
    if (isDeleted) {
      job.status = 'failed';
      onProgress({ jobId: job.id, status: 'failed', message: new DeletedJobError().message });
      return;
    }
    onProgress({ jobId: job.id, status, message });
    if (kind === 'fresh' && status === 'failed') throw failure;
  }

  #persist(job: VideoGenerationJob): Promise<boolean> {
    return persistExistingJob(this.#database, job, this.#clock.now());
  }

  #timestamp(): string {
    return new Date(this.#clock.now()).toISOString();
  }
}

function createKeyMisuseError(): Error {
  return new Error('同一视频任务编号已用于不同请求；为避免重复扣费，本次操作已停止。');
}
