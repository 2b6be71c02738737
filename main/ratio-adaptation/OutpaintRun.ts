/*
 * Carries one task through the cloud: it reads the known job or orders a new one, follows it to
 * its end, then downloads, checks and stores the first artifact. The task object is shared with
 * the service and changed in place; each lasting step goes through the save it was given. The
 * order of writes matters: the open order is marked on disk before it is sent, and the job id is
 * saved before the job is followed, so a later run can pick up from either. A stop takes its own
 * request but ends in the same storing step.
 */
import { join } from 'node:path';
import { matchesAspectRatio } from '../../shared/aspectRatio.ts';
import { assertAgreedPrice } from '../../shared/assertAgreedPrice.ts';
import { detectImageMimeType, MAX_GENERATION_IMAGE_BYTES } from '../../shared/imageFileValidation.ts';
import { findObstacle } from '../../shared/node/findObstacle.ts';
import { isPassing } from '../../shared/obstacles.ts';
import type { ImageMimeType } from '../../shared/records/images.ts';
import { encodeJpegWithin } from '../images/encodeJpegWithin.ts';
import { readValidatedImageFile } from '../images/readValidatedImageFile.ts';
import type { Clock } from '../../shared/node/systemClock.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';
import type { ManagedImageJob } from '../cloud/managedJobRecords.ts';
import { UnconfirmedCancelError } from '../cloud/managedRequestErrors.ts';
import { type ImageCodec, inspectImage } from '../images/inspectImage.ts';
import { sourceFolders } from '../images/resolveManagedSourcePath.ts';
import { storeByDigest } from '../images/storeByDigest.ts';
import { MAX_IMAGE_ARTIFACT_BYTES } from '../generation/artifactFiles.ts';
import { fetchSoundFile } from '../generation/fetchSoundFile.ts';
import { followCloudJob } from '../generation/followCloudJob.ts';
import { isCloudAtWork } from '../generation/isCloudAtWork.ts';
import { JobRequests } from '../generation/JobRequests.ts';
import type { OutpaintOffers } from './OutpaintOffers.ts';
import { endTask, isStopped, type OutpaintTask } from './OutpaintTask.ts';
import { buildJobRequest } from './outpaintRequests.ts';

export interface OutpaintRunDependencies {
  backend: BackendClient;
  userDataPath: string;
  imageCodec: ImageCodec;
  now: Clock['now'];
  delay: Clock['delay'];
  resolveSource: (path: string) => Promise<string>;
  /** What the model costs at this moment. */
  fetchPrice: OutpaintOffers['fetchPrice'];
  /** Renews the task's time, stores it and tells the page. */
  save: (task: OutpaintTask) => Promise<void>;
  /** Renews the task's time and tells the page. */
  announce: (task: OutpaintTask) => void;
}

const pollPeriod = 1000;

/** One attempt to bring a task to its end. */
export class OutpaintRun {
  /**
   * Public, so that the service can end the run. An aborted signal stays aborted: going on takes a
   * new run.
   */
  readonly controller = new AbortController();
  readonly #task: OutpaintTask;
  readonly #dependencies: OutpaintRunDependencies;
  readonly #requests: JobRequests;

  constructor(task: OutpaintTask, dependencies: OutpaintRunDependencies) {
    this.#task = task;
    this.#dependencies = dependencies;
    // The last argument hands on whether an earlier run left its order unanswered.
    this.#requests = new JobRequests(task.userId, this.controller.signal, task.isOrderOpen === true);
  }

  get userId(): string {
    return this.#task.userId;
  }

  /**
   * The service's cancel relies on false here to conclude that nothing has gone out yet.
   */
  get hasOrdered(): boolean {
    return this.#requests.hasOrdered;
  }

  async runTask(): Promise<void> {
    // Looked up on each call, because the service repeats runTask after a pause: once an order has
    // been answered, the repetition reads that job.
    const { remoteJobId } = this.#task;
    const remote = remoteJobId ? await this.#read(remoteJobId) : await this.#order();
    await this.#finishFromRemote(await this.#follow(remote));
  }

  #read(id: string): Promise<ManagedImageJob> {
    return this.#requests.send((context) => this.#dependencies.backend.getManagedImageJob(id, context));
  }

  /** There is no time limit. What was made before a stop, or in spite of it, is the user's. */
  #follow(remote: ManagedImageJob): Promise<ManagedImageJob> {
    const task = this.#task;
    const { backend, announce, delay } = this.#dependencies;
    return followCloudJob(remote, {
      read: () => this.#read(remote.id),
      cancel: () => backend.cancelManagedImageJob(remote.id, this.#requests.requestContext),
      orderedCount: 1,
      isStopped: () => isStopped(task),
      report: (job) => {
        if (isStopped(task)) return; // the user knows how it ends
        task.status = nameCloudStatus(job);
        // Removes the waiting message once the cloud answers again.
        delete task.errorMessage;
        announce(task);
      },
      pace: () => pollPeriod,
      clock: { delay },
      signal: this.controller.signal,
    });
  }

  /** Always under the task's one key, so that it is made and paid once. */
  async #order(): Promise<ManagedImageJob> {
    const task = this.#task;
    task.sourceImagePath = await this.#dependencies.resolveSource(task.sourceImagePath);
    await readValidatedImageFile(task.sourceImagePath, '待扩展图片');
    const remote = await this.#requests.order(
      (context) =>
        this.#dependencies.backend.createManagedImageJob({
          ...context,
          idempotencyKey: task.idempotencyKey,
          request: buildJobRequest(task.model),
          sourceImagePath: task.sourceImagePath,
          referenceImagePaths: [],
        }),
      () => this.#assertWanted(),
    );
    // Kept even for a task canceled meanwhile: the job must be known to be stopped.
    task.remoteJobId = remote.id;
    // A cancel during the request has already set the status. Its open mark stays until endTask,
    // so an interrupted stop is taken up again.
    if (task.status !== 'canceled') {
      // An answer that has already ended has no progress to show; #finishFromRemote settles it
      // shortly.
      task.status = isCloudAtWork(remote) ? nameCloudStatus(remote) : 'creating';
      delete task.isOrderOpen;
    }
    await this.#dependencies.save(task);
    return remote;
  }

  /** Whoever retries it after a rise reads the new price first. */
  async #assertWanted(): Promise<void> {
    const task = this.#task;
    const { fetchPrice, save } = this.#dependencies;
    // Must be read before the task takes on the new price below.
    const agreedPoints = task.estimatedPoints;
    const { estimatedPoints, pricingVersion } = await fetchPrice(task.model).catch((error: unknown) => {
      // A passing obstacle goes to the service, which waits and tries again.
      if (isPassing(findObstacle(error))) throw error;
      return task; // the cloud names none: what was agreed to stands
    });
    // Assigned before the check, so that a refusal leaves the new price on the task. Agreed at 10
    // and now 12: the check compares 10 with 12, the task shows 12, and a retry starts from 12.
    Object.assign(task, { estimatedPoints, pricingVersion });
    assertAgreedPrice(agreedPoints, estimatedPoints);
    // An abort while the price was fetched leaves the order unmarked.
    this.controller.signal.throwIfAborted();
    task.isOrderOpen = true;
    await save(task); // Also a stop after a crash must find the order.
    // A cancel may come during the write; it drops the run, and this line keeps the order from
    // being sent.
    this.controller.signal.throwIfAborted();
  }

  /** One attempt. Fails as long as the cloud has not confirmed it. */
  async stop(remoteJobId: string): Promise<void> {
    // Sent without the run's signal, so aborting the controller does not cut the request off.
    const remote = await this.#dependencies.backend.cancelManagedImageJob(remoteJobId, { expectedUserId: this.userId });
    this.#task.chargedPoints = remote.chargedPoints ?? 0;
    // Artifacts count as confirmation even while the job is at work: they are stored at once, and
    // the task then ends as 'completed' in spite of the cancel.
    const isConfirmed = !isCloudAtWork(remote) || remote.artifacts?.length;
    if (!isConfirmed) throw new UnconfirmedCancelError();
    await this.#finishFromRemote(isCloudAtWork(remote) ? remote : await this.#follow(remote));
  }

  /** Stores what an ended job has made. */
  async #finishFromRemote(remote: ManagedImageJob): Promise<void> {
    const task = this.#task;
    task.chargedPoints = remote.chargedPoints ?? 0;
    const { backend, userDataPath, imageCodec, now, save } = this.#dependencies;
    const artifact = remote.artifacts?.[0];
    if (!artifact) {
      const isCanceled = remote.status === 'canceled';
      // Comes before the message, since endTask deletes it. It also makes the task unrecoverable,
      // so retry refuses it.
      endTask(task, isCanceled ? 'canceled' : 'failed');
      task.errorMessage = remote.errorMessage || (isCanceled ? undefined : '云端未返回可用的扩图结果。');
      return save(task);
    }
    // An unstated size counts as 0 and passes here; the download is given the same limit.
    if ((artifact.sizeBytes ?? 0) > MAX_IMAGE_ARTIFACT_BYTES) {
      endTask(task, 'failed');
      task.errorMessage = 'AI 扩图结果超过 50MB，无法作为比例适配图保存。';
      return save(task);
    }
    const limits = { expectedMimeType: artifact.mimeType, maximumBytes: MAX_IMAGE_ARTIFACT_BYTES };
    const { bytes, mimeType } = await fetchSoundFile(
      async () => {
        const original = await this.#requests.send((context) =>
          backend.downloadManagedArtifact(remote.id, artifact.id, { ...context, ...limits }),
        );
        const type = detectImageMimeType(original);
        // The type found in the bytes must equal the announced one.
        if (!type || type !== artifact.mimeType) throw new Error('AI 扩图结果文件类型校验失败，可重试下载。');
        return fitSource(original, type);
      },
      (pause) => this.#dependencies.delay(pause, this.controller.signal),
    );
    // Measures the bytes that will be stored, after any new encoding.
    const { dimensions, previewDataUrl } = await inspectImage(imageCodec, bytes, '无法读取 AI 扩图结果，请稍后重试。');

    const { sourceImagePath: originalPath, targetAspectRatio } = task;
    const folder = join(userDataPath, sourceFolders.outpaints);
    const origin = [originalPath, targetAspectRatio, remote.id, artifact.id];
    // Assigned only once the file is stored, so a failed write leaves no derivative that points
    // nowhere.
    task.derivative = {
      sourceImagePath: await storeByDigest(folder, origin, bytes, mimeType),
      originalPath,
      previewDataUrl,
      mimeType,
      sizeBytes: bytes.length,
      dimensions,
      derivative: {
        kind: 'ai-outpaint',
        sourceImagePath: originalPath,
        targetAspectRatio,
        createdAt: new Date(now()).toISOString(),
        billedPoints: task.chargedPoints,
      },
    };
    task.ratioMatched = matchesAspectRatio(dimensions, targetAspectRatio);
    // Also deletes an old warning, so the new one has to be set afterwards. A wrong ratio still
    // completes the task.
    endTask(task, 'completed');
    if (!task.ratioMatched) {
      task.warning = `AI 扩图已完成，但云端实际尺寸未严格匹配 ${targetAspectRatio}，请勿直接作为比例适配图使用。`;
    }
    await save(task);
  }
}

const nameCloudStatus = ({ status }: ManagedImageJob): OutpaintTask['status'] =>
  status === 'queued' ? 'queued' : 'running';

/** A paid result may be larger than what serves as a source: it keeps its pixels and gets a smaller encoding. */
async function fitSource(
  bytes: Uint8Array,
  mimeType: ImageMimeType,
): Promise<{ bytes: Uint8Array; mimeType: ImageMimeType }> {
  // A file exactly at the limit stays as it is. A larger one becomes JPEG whatever it was, so the
  // returned type may differ from the artifact's.
  if (bytes.length <= MAX_GENERATION_IMAGE_BYTES) return { bytes, mimeType };
  return { bytes: await encodeJpegWithin(MAX_GENERATION_IMAGE_BYTES, bytes), mimeType: 'image/jpeg' };
}
