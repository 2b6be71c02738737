/*
 * Turns a request for a product video into a stored job and follows it through the cloud. The job
 * id comes from user and key, so a repeated order finds the stored job and takes it up instead of
 * placing another. The base class does the placing, following and cancelling, and the small
 * protected methods supply what is particular to video. A stop that comes before its job is
 * remembered, and the order that arrives later uses it up without going to the cloud.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { VideoGenerationJob, VideoGenerationRequest, VideoProgress } from '../../shared/records/generation.ts';
import { findObstacle } from '../../shared/node/findObstacle.ts';
import { isPassing } from '../../shared/obstacles.ts';
import { systemClock } from '../../shared/node/systemClock.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';
import type { ManagedRequestContext, ManagedVideoJob } from '../cloud/managedJobRecords.ts';
import { isPendingStatus } from './isPendingStatus.ts';
import { isRecoverableManagedRequest } from './isRecoverableManagedFailure.ts';
import type { JobRunDependencies } from './JobRunDependencies.ts';
import { ignore, type JobLibrary, type JobListeners, PaidJobs } from './PaidJobs.ts';
import { quietly } from './quietly.ts';
import { RememberedStops } from './RememberedStops.ts';
import { tellRemoteJobId } from './tellRemoteJobId.ts';
import { DeletedJobError, VideoJobRun } from './VideoJobRun.ts';
import {
  createStableVideoJobId,
  getVideoIdempotencyKey,
  getVideoRunKey,
  normalizeVideoIdempotencyKey,
  normalizeVideoRequest,
  videoRequestsMatchForIdempotency,
} from './videoRequests.ts';

/** Makes product videos with the cloud's models: each order once, whatever is repeated, lost or cut off. */
export class VideoGenerationService extends PaidJobs<VideoGenerationJob, VideoProgress> {
  protected readonly mediaType = 'video';
  protected readonly isRecoverable = isRecoverableManagedRequest;
  readonly #stopsWithoutJob: RememberedStops;

  constructor(userDataPath: string, database: JobLibrary, backendClient: BackendClient, clock = systemClock) {
    super(join(userDataPath, 'generated-videos'), database, backendClient, clock);
    // `now` is handed over as a bare function, so a clock given here must not rely on `this`
    // inside it.
    this.#stopsWithoutJob = new RememberedStops(clock.now);
  }

  async generate(
    sentRequest: VideoGenerationRequest,
    onProgress: (progress: VideoProgress) => void,
    userId: string,
    onManagedJobCreated: JobListeners<VideoProgress>['onManagedJobCreated'] = ignore,
  ): Promise<VideoGenerationJob> {
    const key = getVideoIdempotencyKey(sentRequest);
    if (key && !userId) throw new Error('带任务编号的视频生成必须关联登录账号。');
    // An order without a key gets a random id, so sending it twice makes two jobs.
    const id = key ? createStableVideoJobId(userId, key) : randomUUID();
    const listeners = { onProgress, onManagedJobCreated };
    // Looks with the request as sent, before any wait, so a repeat of a stored order needs no list
    // of models.
    let job = this.#findStoredJob(id, userId, sentRequest);
    if (!job) {
      // Waiting here lets a second call with the same key store its job meanwhile, hence the
      // second look below. The key is spread last so that its normalized form wins.
      const request = { ...(await this.#fitToModels(sentRequest)), ...(key && { idempotencyKey: key }) };
      job = this.#findStoredJob(id, userId, request); // another click was faster
      if (!job) return this.#place(id, request, userId, listeners);
    }
    if (job.remoteJobId) await tellRemoteJobId(onManagedJobCreated, job.remoteJobId);
    if (!isPendingStatus(job.status)) return job;
    // Joining a run that is already under way passes its failure on to this caller. A run resumed
    // here does not: if it is cut off, the caller gets the stored job, perhaps still pending,
    // instead of an error.
    if (this.isFollowed(id)) return this.follow(job, listeners);
    await this.follow(job, listeners).catch(ignore); // What cuts it off again leaves it as open as it was.
    const left = this.read(id, userId);
    if (!left) throw new Error('本地视频任务记录已删除，已停止恢复。');
    return left;
  }

  /** Also stops an order whose job does not exist yet. */
  async cancelByIdempotencyKey(idempotencyKey: string, userId: string): Promise<VideoGenerationJob | null> {
    const key = normalizeVideoIdempotencyKey(idempotencyKey);
    const id = createStableVideoJobId(userId, key);
    // Both this and `#place` build the run key from user and key, which is how the later order
    // finds the stop.
    if (!this.read(id, userId)) this.#stopsWithoutJob.add(getVideoRunKey(userId, key));
    return this.cancel(id, userId);
  }

  protected createRun(job: VideoGenerationJob, dependencies: JobRunDependencies<VideoProgress>): VideoJobRun {
    return new VideoJobRun(job, dependencies);
  }

  protected listPendingJobs(userId: string) {
    return this.database.listPendingVideoJobs(userId);
  }

  protected cancelInCloud(remoteJobId: string, context: ManagedRequestContext): Promise<ManagedVideoJob> {
    return this.backendClient.cancelManagedVideoJob(remoteJobId, context);
  }

  /**
   * As the live models want it. While nobody gets their list, the order is stored as the page has fitted it to the last
   * one: else nothing would be left of it.
   */
  async #fitToModels(request: VideoGenerationRequest): Promise<VideoGenerationRequest> {
    try {
      return normalizeVideoRequest(request, await this.backendClient.listManagedVideoModels());
    } catch (error) {
      // A passing obstacle lets the order through unfitted. Any other failure ends it here, before
      // a job is stored.
      if (isPassing(findObstacle(error))) return request;
      throw error;
    }
  }

  /** The job that this order has already made. Fails when the key stands for something else. */
  #findStoredJob(jobId: string, userId: string, request: VideoGenerationRequest): VideoGenerationJob | undefined {
    const stored = this.database.getJobForUser(jobId, userId);
    if (!stored) return undefined;
    if (stored.mediaType !== 'video') {
      throw new Error('同一视频任务编号已被其他任务占用；为避免重复扣费，本次操作已停止。');
    }
    // Keys are compared trimmed, so " a1 " equals "a1". The same key with different content still
    // fails, rather than returning a video that was not ordered.
    const hasSameKey = stored.request.idempotencyKey?.trim() === request.idempotencyKey?.trim();
    if (!hasSameKey || !videoRequestsMatchForIdempotency(stored.request, request)) {
      throw new Error('同一视频任务编号已用于不同请求；为避免重复扣费，本次操作已停止。');
    }
    return stored;
  }

  async #place(
    id: string,
    request: VideoGenerationRequest,
    userId: string,
    listeners: JobListeners<VideoProgress>,
  ): Promise<VideoGenerationJob> {
    const createdAt = new Date(this.clock.now()).toISOString();
    const job: VideoGenerationJob = {
      id,
      userId,
      mediaType: 'video',
      request: this.nameProduct(request, userId),
      sourceImagePath: request.sourceImagePath,
      status: 'running',
      results: [],
      errors: [],
      createdAt,
      updatedAt: createdAt,
    };
    const runKey = getVideoRunKey(userId, request.idempotencyKey ?? '');
    // The stop counts once. The job is still stored, as canceled, so a repeat with the same key
    // finds a finished job and returns it instead of ordering anew.
    if (this.#stopsWithoutJob.has(runKey)) {
      this.#stopsWithoutJob.delete(runKey);
      await this.database.upsertJob(Object.assign(job, { status: 'canceled', cancelRequestedAt: createdAt }));
      quietly(listeners.onProgress)({ jobId: id, status: 'canceled', message: '视频任务已停止。' });
      return job;
    }
    // If the job is deleted while it runs, the caller gets the object built above instead of an
    // error. Other failures go through.
    return this.place(job, listeners).catch((error: unknown) => {
      if (error instanceof DeletedJobError) return job;
      throw error;
    });
  }
}
