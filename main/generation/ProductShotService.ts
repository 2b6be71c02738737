import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { GenerationProgress, ImageGenerationJob, ProductShotRequest } from '../../shared/records/generation.ts';
import { findProductPhoto } from '../../shared/productOrigins.ts';
import { findObstacle } from '../../shared/node/findObstacle.ts';
import { systemClock } from '../../shared/node/systemClock.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';
import type { ManagedImageJob, ManagedRequestContext } from '../cloud/managedJobRecords.ts';
import { ManagedNetworkError } from '../cloud/managedRequestErrors.ts';
import { ImageJobRun } from './ImageJobRun.ts';
import { isPendingStatus } from './isPendingStatus.ts';
import { isRecoverableManagedFailure } from './isRecoverableManagedFailure.ts';
import type { JobRunDependencies } from './JobRunDependencies.ts';
import { deaf, ignore, type JobListeners, PaidJobs } from './PaidJobs.ts';
import { buildProductShotPromptSnapshots, resolveSeriesGenerationStrategy } from './productShotPrompts.ts';
import { isServerManagedRequest, normalizeRequest, requestsMatchForIdempotency } from './productShotRequests.ts';

const equalOrderOpen = '本地存在多个内容相同且未完成的图片任务；为避免重复扣费，已停止创建新任务。请先恢复原任务。';
const equalOrderStopping = '内容相同的上一个任务正在停止，本项尚未提交，请稍后重试。';

/** Makes product shots with the cloud's models: each order once, whatever is repeated, lost or cut off. */
export class ProductShotService extends PaidJobs<ImageGenerationJob, GenerationProgress> {
  protected readonly mediaType = 'image';
  protected readonly isRecoverable = isRecoverableManagedFailure;

  constructor(userDataPath: string, database: AppDatabase, backendClient: BackendClient, clock = systemClock) {
    super(join(userDataPath, 'generated-images'), database, backendClient, clock);
  }

  /** Nothing may wait until the order is stored: the next click must find it. */
  async generate(
    sentRequest: ProductShotRequest,
    onProgress: (progress: GenerationProgress) => void,
    userId: string,
    onManagedJobCreated: JobListeners<GenerationProgress>['onManagedJobCreated'] = ignore,
  ): Promise<ImageGenerationJob> {
    const request = normalizeRequest(sentRequest);
    if (request.providerId !== 'tovira-cloud' && !isServerManagedRequest(request)) {
      throw new Error('当前模型暂不可用，请稍后重试或联系管理员。');
    }
    const id = randomUUID();
    const key = request.idempotencyKey?.trim() || id;
    request.idempotencyKey = key;
    const listeners = { onProgress, onManagedJobCreated };
    const known = userId ? this.#findKnownJob(request, userId) : undefined;
    if (!known) return this.place(this.#createJob(id, request, userId), listeners);
    if (!isPendingStatus(known.status)) return known;
    const isOther = ![id, known.request.idempotencyKey].includes(key);
    return isOther ? this.#awaitOther(known) : this.follow(known, listeners);
  }

  /** The order of another wish: its reports are not for this one, nor is its failure, unless it is still open. */
  async #awaitOther(other: ImageGenerationJob): Promise<ImageGenerationJob> {
    const failure: unknown = await this.follow(other, deaf).then(ignore, (error: unknown) => error);
    const job = this.read(other.id, other.userId);
    if (!job || !isPendingStatus(job.status)) return job ?? other;
    if (findObstacle(failure)) throw failure;
    throw new ManagedNetworkError(job.cancelRequestedAt ? equalOrderStopping : equalOrderOpen);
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

  /** The job that this order has already made: by its key, else an unfinished one of the same content. */
  #findKnownJob(request: ProductShotRequest, userId: string): ImageGenerationJob | undefined {
    const key = request.idempotencyKey;
    // Jobs of older versions may lack their owner or their key.
    const jobs = this.database.listImageJobsForDedup(userId, key).map((job) => {
      const idempotencyKey = job.request.idempotencyKey?.trim() || job.id;
      return { ...job, userId, request: { ...job.request, idempotencyKey } };
    });
    const [same, ...others] = jobs.filter((job) => job.request.idempotencyKey === key);
    if (others.length > 0) {
      throw new Error('本地存在多个相同图片任务编号；为避免重复扣费，已停止本次操作。请保留数据目录并检查任务记录。');
    }
    if (same && !requestsMatchForIdempotency(same.request, request)) {
      throw new Error('同一图片任务编号已用于不同请求；为避免错误扣费，本次操作已停止。');
    }
    if (same) return same;
    const open = jobs.filter((job) => isPendingStatus(job.status) && requestsMatchForIdempotency(job.request, request));
    if (open.length > 1) throw new Error(equalOrderOpen);
    return open[0];
  }

  #createJob(id: string, order: ProductShotRequest, userId: string): ImageGenerationJob {
    const { sourceImagePath } = order;
    const photo = findProductPhoto({ request: order, sourceImagePath });
    const productName = order.productName || (photo && this.database.findPictureName(userId, photo));
    const request = { ...order, ...(productName && { productName }) };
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
