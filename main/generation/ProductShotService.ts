import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { GenerationProgress, ImageGenerationJob, ProductShotRequest } from '../../shared/records/generation.ts';
import { ObstacleError } from '../../shared/obstacles.ts';
import { systemClock } from '../../shared/node/systemClock.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';
import type { ManagedImageJob, ManagedRequestContext } from '../cloud/managedJobRecords.ts';
import { createStableId } from './createStableId.ts';
import { ImageJobRun } from './ImageJobRun.ts';
import { isCancellationRequested } from './isCancellationRequested.ts';
import { isPendingStatus } from './isPendingStatus.ts';
import { isRecoverableManagedFailure } from './isRecoverableManagedFailure.ts';
import type { JobRunDependencies } from './JobRunDependencies.ts';
import { deaf, ignore, type JobLibrary, type JobListeners, PaidJobs } from './PaidJobs.ts';
import { buildProductShotPromptSnapshots, resolveSeriesGenerationStrategy } from './productShotPrompts.ts';
import { isServerManagedRequest, normalizeRequest, requestsMatchForIdempotency } from './productShotRequests.ts';

const equalOrderOpen = '本地存在多个内容相同且未完成的图片任务；为避免重复扣费，已停止创建新任务。请先恢复原任务。';

/** Makes product shots with the cloud's models: each order once, whatever is repeated, lost or cut off. */
export class ProductShotService extends PaidJobs<ImageGenerationJob, GenerationProgress> {
  protected readonly mediaType = 'image';
  protected readonly isRecoverable = isRecoverableManagedFailure;

  constructor(userDataPath: string, database: JobLibrary, backendClient: BackendClient, clock = systemClock) {
    super(join(userDataPath, 'generated-images'), database, backendClient, clock);
  }

  /** Nothing may wait until the order is stored: the next click must find it. `assertWanted` is asked after any wait. */
  async generate(
    sentRequest: ProductShotRequest,
    onProgress: (progress: GenerationProgress) => void,
    userId: string,
    onManagedJobCreated: JobListeners<GenerationProgress>['onManagedJobCreated'] = ignore,
    assertWanted: () => void | Promise<void> = ignore,
  ): Promise<ImageGenerationJob> {
    const request = normalizeRequest(sentRequest);
    if (request.providerId !== 'tovira-cloud' && !isServerManagedRequest(request)) {
      throw new Error('当前模型暂不可用，请稍后重试或联系管理员。');
    }
    const sentKey = request.idempotencyKey?.trim();
    const id = this.#createJobId(sentKey, userId);
    const key = sentKey || id;
    request.idempotencyKey = key;
    const listeners = { onProgress, onManagedJobCreated, assertWanted };
    const order = (own: ImageGenerationJob | undefined): ImageGenerationJob | Promise<ImageGenerationJob> => {
      if (!own) return this.place(this.#createJob(id, request, userId), listeners);
      return isPendingStatus(own.status) ? this.follow(own, listeners) : own;
    };
    const known = this.#findOwnJob(request, userId);
    const equal = known ? undefined : this.#findEqualJob(request, userId);
    if (!equal) return order(known);
    if (key === id) return this.follow(equal, listeners); // it wants no more than that job
    // The order of another wish: its reports are not for this one, nor is its failure.
    await this.follow(equal, deaf).catch(ignore);
    await assertWanted();
    const other = this.read(equal.id, userId) ?? equal;
    // While that one stays open, this wish gets a job at once: it must not be lost with its caller.
    return isPendingStatus(other.status) ? order(this.#findOwnJob(request, userId)) : other;
  }

  protected createRun(job: ImageGenerationJob, dependencies: JobRunDependencies<GenerationProgress>): ImageJobRun {
    return new ImageJobRun(job, dependencies);
  }

  protected listPendingJobs(userId: string) {
    return this.database.listPendingImageJobs(userId);
  }

  protected cancelInCloud(remoteJobId: string, context: ManagedRequestContext): Promise<ManagedImageJob> {
    return this.backendClient.cancelManagedImageJob(remoteJobId, context);
  }

  /**
   * Two computers that run the same workflow order the same: what the cloud makes once is one work on both. After one that
   * was deleted for good, the next gets an id of its own.
   */
  #createJobId(key: string | undefined, userId: string): string {
    const id = key && userId && createStableId(userId, key);
    return id && !this.database.isDeleted?.(userId, 'history_job', id) ? id : randomUUID();
  }

  /** The job that this order has already made. Fails when the key stands for something else. */
  #findOwnJob(request: ProductShotRequest, userId: string): ImageGenerationJob | undefined {
    const [own, ...others] = this.#listKnownJobs(request, userId).filter(
      (job) => job.request.idempotencyKey === request.idempotencyKey,
    );
    if (others.length > 0) {
      throw new Error('本地存在多个相同图片任务编号；为避免重复扣费，已停止本次操作。请保留数据目录并检查任务记录。');
    }
    if (own && !requestsMatchForIdempotency(own.request, request)) {
      throw new Error('同一图片任务编号已用于不同请求；为避免错误扣费，本次操作已停止。');
    }
    return own;
  }

  /** An unfinished job of the same content. One that is being stopped brings nothing to a new wish. */
  #findEqualJob(request: ProductShotRequest, userId: string): ImageGenerationJob | undefined {
    const [equal, ...others] = this.#listKnownJobs(request, userId).filter(
      (job) =>
        isPendingStatus(job.status) &&
        !isCancellationRequested(job) &&
        requestsMatchForIdempotency(job.request, request),
    );
    if (others.length > 0) throw new ObstacleError('cloud', equalOrderOpen);
    return equal;
  }

  /** Jobs of older versions may lack their owner or their key. */
  #listKnownJobs(request: ProductShotRequest, userId: string): ImageGenerationJob[] {
    if (!userId) return [];
    return this.database.listImageJobsForDedup(userId, request.idempotencyKey).map((job) => {
      const idempotencyKey = job.request.idempotencyKey?.trim() || job.id;
      return { ...job, userId, request: { ...job.request, idempotencyKey } };
    });
  }

  #createJob(id: string, order: ProductShotRequest, userId: string): ImageGenerationJob {
    const { sourceImagePath } = order;
    const request = this.nameProduct(order, userId);
    const createdAt = new Date(this.clock.now()).toISOString();
    const seriesGenerationStrategy = resolveSeriesGenerationStrategy(request);
    return {
      id,
      userId,
      mediaType: 'image',
      request,
      promptSnapshots: buildProductShotPromptSnapshots(request),
      ...(seriesGenerationStrategy && { seriesGenerationStrategy }),
      sourceImagePath,
      status: 'running',
      results: [],
      errors: [],
      createdAt,
      updatedAt: createdAt,
    };
  }
}
