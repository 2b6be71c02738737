/*
 * Carries one stored edit task from the ownership check through the image job to a picture saved
 * among the project's assets, then records the outcome. The steps share one mutable task record,
 * and the service that starts the run may set cancelRequested on it while the run is waiting.
 * Failures end in one place, which chooses between canceled and failed and decides whether a later
 * resumption may try again. Steps that know a retry is pointless clear recoverable before they
 * throw.
 */
import { readFile, stat } from 'node:fs/promises';
import { assertAgreedPrice } from '../../../shared/assertAgreedPrice.ts';
import { isWaiting } from '../../../shared/judgeFailure.ts';
import { detectImageMimeType } from '../../../shared/imageFileValidation.ts';
import type { CanvasAiEditResult } from '../../../shared/records/canvas.ts';
import type {
  GenerationProgress,
  ImageGenerationJob,
  ImageGenerationResult,
} from '../../../shared/records/generation.ts';
import type { ImageDimensions } from '../../../shared/records/images.ts';
import { readImageSize } from '../../../shared/node/imageCodec.ts';
import { ManagedNetworkError } from '../../cloud/managedRequestErrors.ts';
import type { BackendClient } from '../../cloud/BackendClient.ts';
import type { CanvasAssetService } from '../assets/CanvasAssetService.ts';
import { MAX_IMAGE_ARTIFACT_BYTES } from '../../generation/artifactFiles.ts';
import { awaitOwnJob } from '../../generation/awaitOwnJob.ts';
import { describeTaskFailure } from '../../generation/describeTaskFailure.ts';
import { isPendingStatus } from '../../generation/isPendingStatus.ts';
import type { ProductShotService } from '../../generation/ProductShotService.ts';
import { judgeOrder } from '../../generation/Setbacks.ts';
import type { CanvasAiEditTaskRecord } from './CanvasAiEditTaskRecord.ts';
import { fetchCanvasAiEditPrice } from './canvasAiEditRequests.ts';

export interface CanvasAiEditRunDependencies {
  backend: Pick<BackendClient, 'quoteManagedImageJob' | 'getManagedImageJob'>;
  productShotService: Pick<ProductShotService, 'generate'>;
  canvasAssetService: Pick<CanvasAssetService, 'saveManagedImage'>;
  assertProjectOwned: (userId: string, projectId: string) => void | Promise<void>;
  /** Stops the image job, as far as it is this task's alone. */
  cancelJob: (task: CanvasAiEditTaskRecord) => Promise<void>;
  /** Renews the task's time, stores it and tells the page. */
  save: (task: CanvasAiEditTaskRecord) => Promise<void>;
}

/**
 * The service throws the same text when an edit is cancelled while its task is still being
 * created, so both cases read alike.
 */
export const editCanceled = '画布 AI 操作已取消，未完成部分不会扣积分。';
const cutOff = '画布 AI 暂时失败，可重新登录后继续恢复。';
const ignore = (): void => undefined;

/** One attempt to bring a paid edit to its end. The image job under it is always the same one. */
export class CanvasAiEditRun {
  /**
   * The very object in the service's task map, not a copy, so cancelRequested has to be read
   * afresh after each wait.
   */
  readonly #task: CanvasAiEditTaskRecord;
  readonly #dependencies: CanvasAiEditRunDependencies;

  constructor(task: CanvasAiEditTaskRecord, dependencies: CanvasAiEditRunDependencies) {
    this.#task = task;
    this.#dependencies = dependencies;
  }

  async runTask(): Promise<CanvasAiEditResult> {
    const task = this.#task;
    const { save } = this.#dependencies;
    try {
      await this.#assertProjectOwned();
      await save(task);
      task.result = await this.#importResult(await this.#generate());
      task.status = 'completed';
      task.recoverable = false;
      task.cancelRequested = false;
      await save(task);
      return structuredClone(task.result);
    } catch (error) {
      // Once the status is completed, only the last save can have failed; settling that as a
      // failure would mark a finished picture as failed.
      if (task.status !== 'completed') await this.#settleFailure(error);
      throw error;
    }
  }

  /** A deleted project doesn't come back. */
  async #assertProjectOwned(): Promise<void> {
    const { userId, projectId } = this.#task;
    try {
      await this.#dependencies.assertProjectOwned(userId, projectId);
    } catch (error) {
      this.#task.recoverable = false;
      throw error;
    }
  }

  async #generate(): Promise<ImageGenerationJob> {
    const task = this.#task;
    const { productShotService, cancelJob, save } = this.#dependencies;
    const { productRequest, userId } = task;
    const hearOfJob = ({ jobId }: GenerationProgress): void => {
      task.localJobId = jobId;
      // Progress can't wait for the disk, and a failed write here must not disturb the job.
      save(task).catch(ignore);
      // A stop requested before this id was known could name the job only by its idempotency key,
      // so it is sent again now that localJobId is set.
      if (task.cancelRequested) cancelJob(task).catch(ignore);
    };
    // Unlike the progress callback, this hands back the save's promise, so a failed write reaches
    // whoever called it.
    const hearOfRemoteJob = (remoteJobId: string): Promise<void> => {
      task.remoteJobId = remoteJobId;
      return save(task);
    };
    if (task.cancelRequested) await cancelJob(task); // a job that is under way already reports to others
    const job = await awaitOwnJob(productRequest.idempotencyKey, () =>
      productShotService.generate(productRequest, hearOfJob, userId, hearOfRemoteJob, () => this.#assertAgreed()),
    );
    task.localJobId = job.id;
    // A job without a remote id leaves the one stored earlier in place; the charge lookup and the
    // judgement of failures depend on it.
    if (job.remoteJobId) task.remoteJobId = job.remoteJobId;
    // A job that was stopped elsewhere counts as a cancelled edit, so the task settles as canceled
    // and isn't resumed.
    if (job.status === 'canceled') task.cancelRequested = true;
    // Holds even when the job has finished with pictures: after a cancel request nothing is
    // imported.
    if (task.cancelRequested) throw new Error(editCanceled);
    return job;
  }

  /** The edit may have waited for the line since. */
  async #assertAgreed(): Promise<void> {
    const { quote } = this.#task;
    const { estimatedPoints } = await fetchCanvasAiEditPrice(this.#dependencies.backend, quote);
    assertAgreedPrice(quote.estimatedPoints, estimatedPoints);
  }

  async #importResult(job: ImageGenerationJob): Promise<CanvasAiEditResult> {
    const { requestId, userId, projectId, operation, quote, remoteJobId } = this.#task;
    const { backend, canvasAssetService } = this.#dependencies;
    const [made] = job.results;
    if (!made) {
      // Another run of the same job was cut off; the cloud may still be at work on it.
      if (isPendingStatus(job.status)) throw new ManagedNetworkError(cutOff);
      // The return type never tells TypeScript that `made` is defined from here on.
      this.#failForGood(job.errors?.[0]?.message || '画布 AI 未返回可用图片，本次不会扣除未生成部分的积分。');
    }
    // The size is checked before reading, so an oversized file is never loaded into memory; one
    // exactly at the limit passes.
    const { size } = await stat(made.imagePath);
    if (size > MAX_IMAGE_ARTIFACT_BYTES) this.#failForGood('画布 AI 结果超过允许大小，已停止导入。');
    const bytes = await readFile(made.imagePath);
    const mimeType = detectImageMimeType(bytes);
    if (!mimeType) this.#failForGood('画布 AI 结果文件类型无效，已停止导入。');
    const { imagePath } = await canvasAssetService.saveManagedImage({ projectId, role: 'ai-result', bytes, mimeType });
    const dimensions = await readDimensions(made, bytes);
    // Asked only for the points charged. If the lookup fails, the quote's unitPoints stand in:
    // with unitPoints of 12, a failed lookup gives 12, while a reported charge of 0 stays 0.
    const remote = remoteJobId
      ? await backend.getManagedImageJob(remoteJobId, { expectedUserId: userId }).catch(ignore)
      : undefined;
    return {
      requestId,
      localJobId: job.id,
      ...(remoteJobId && { remoteJobId }),
      projectId,
      operation,
      imagePath,
      mimeType,
      dimensions,
      estimatedPoints: quote.estimatedPoints,
      chargedPoints: remote?.chargedPoints ?? quote.unitPoints,
      pricingVersion: quote.pricingVersion,
      ...(made.warnings?.length > 0 && { warning: made.warnings.join('；') }),
    };
  }

  /** No later attempt can do better. */
  #failForGood(message: string): never {
    this.#task.recoverable = false;
    throw new Error(message);
  }

  /**
   * Only ever lowers recoverable, so a failure already marked as final stays final, however the
   * error itself is judged. A cancel request outweighs the error: the status becomes canceled,
   * whatever was thrown.
   */
  async #settleFailure(failure: unknown): Promise<void> {
    const task = this.#task;
    task.status = task.cancelRequested ? 'canceled' : 'failed';
    // What was refused is ordered again only when the user confirms it again.
    if (task.cancelRequested || !isWaiting(judgeOrder(failure, task.remoteJobId !== undefined)))
      task.recoverable = false;
    task.errorMessage = describeTaskFailure(failure, cutOff);
    await this.#dependencies.save(task).catch(ignore); // The page hears of the failure itself.
  }
}

async function readDimensions({ dimensions }: ImageGenerationResult, bytes: Uint8Array): Promise<ImageDimensions> {
  const isSize = (size?: ImageDimensions): size is ImageDimensions =>
    size !== undefined && size.width > 0 && size.height > 0;
  // Dimensions given with the result spare decoding the picture. Missing, zero, negative or NaN
  // sides fall through to reading them from the bytes, and are refused if still not positive.
  if (isSize(dimensions)) return { ...dimensions };
  const size = await readImageSize(bytes).catch((cause: unknown) => {
    throw new Error('无法读取画布 AI 结果尺寸。', { cause });
  });
  if (!isSize(size)) throw new Error('画布 AI 结果尺寸无效。');
  return size;
}
