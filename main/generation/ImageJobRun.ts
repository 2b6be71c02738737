/*
 * Brings one paid image job from its order, or from the remote id it already has, to downloaded
 * pictures and a status. The steps of run() share the job record, change it in place and persist
 * it in between, so that a later run can go on from there. Failures are thrown to PaidJobs, which
 * judges them and comes back through report and addError. Cloud jobs are counted and reported for
 * each preset, domestic ones as a whole under the first preset.
 */
import { getManagedDomesticImageModel } from '../../shared/domesticImageModels.ts';
import { findObstacle } from '../../shared/node/findObstacle.ts';
import type {
  GenerationProgress,
  GenerationProgressStatus,
  ImageGenerationJob,
  ProviderError,
} from '../../shared/records/generation.ts';
import type { Obstacle } from '../../shared/obstacles.ts';
import { normalizeProviderError } from './normalizeProviderError.ts';
import type { ManagedImageJob, ManagedImageJobRequest } from '../cloud/managedJobRecords.ts';
import {
  ManagedNetworkError,
  ManagedSessionPausedError,
  UnconfirmedCancelError,
} from '../cloud/managedRequestErrors.ts';
import { MAX_IMAGE_ARTIFACT_BYTES, resolveContainedJobDirectory } from './artifactFiles.ts';
import { downloadManagedResults, listMadeResults } from './downloadManagedResults.ts';
import { followCloudJob } from './followCloudJob.ts';
import { createCloudSubmission, createDomesticSubmission, type ImageSubmission } from './imageSubmissions.ts';
import { assertNotCanceled, isCancellationRequested } from './isCancellationRequested.ts';
import { isCloudAtWork } from './isCloudAtWork.ts';
import { JobEndedError } from './JobEndedError.ts';
import type { JobRunDependencies } from './JobRunDependencies.ts';
import type { JobRequests } from './JobRequests.ts';
import type { JobRun } from './PaidJobs.ts';
import { buildProductShotPromptSnapshots, resolveSeriesGenerationStrategy } from './productShotPrompts.ts';
import { countOrderedImages, isServerManagedRequest } from './productShotRequests.ts';
import { tellRemoteJobId } from './tellRemoteJobId.ts';

const jobTimeLimit = 20 * 60 * 1000;
const pollPeriod = 1000;
const stoppingPollPeriod = 500;
const deletedJob = '本地图片任务记录已删除，已停止同步显示。';
const unreadableCatalogue = '暂时无法读取云端模型目录。';

/** The remote life of one image job: created once, followed to its end, its pictures fetched. */
export class ImageJobRun implements JobRun {
  readonly texts = {
    canceled: '任务已停止。',
    stopping: '停止请求已保存，软件会继续确认云端状态。',
    resumable: '原图片任务编号已安全保留，稍后重试或重新打开软件会继续同步。',
  };
  readonly #job: ImageGenerationJob;
  readonly #dependencies: JobRunDependencies<GenerationProgress>;
  readonly #requests: JobRequests;
  /** Server-managed models and the vendor's own report and end a little differently. */
  readonly #isDomestic: boolean;
  /** When the cloud took the order, or when the job was last heard of: it may have waited for hours before. */
  #startedAt: number;
  /**
   * Prompts by preset id, handed to the download. An order to the cloud replaces them with the
   * prompts it really sends.
   */
  #promptsByPreset: Record<string, string>;

  constructor(job: ImageGenerationJob, dependencies: JobRunDependencies<GenerationProgress>) {
    this.#job = job;
    this.#dependencies = dependencies;
    this.#requests = dependencies.requests;
    this.#isDomestic = isServerManagedRequest(job.request);
    // An unreadable date parses to NaN, which falls back to the present; with NaN as the start,
    // the time limit would never be reached.
    this.#startedAt = Date.parse(job.updatedAt) || dependencies.clock.now();
    // Stored snapshots come before rebuilt ones, so a resumed job keeps the prompts it was ordered
    // with.
    this.#promptsByPreset = job.promptSnapshots ?? buildProductShotPromptSnapshots(job.request);
  }

  async run(): Promise<void> {
    // Resolved before anything is sent: if this throws, the run has ordered nothing.
    const folder = resolveContainedJobDirectory(this.#dependencies.generatedDir, this.#job.id);
    const ended = await this.#follow(await this.#open());
    this.#job.chargedPoints = ended.chargedPoints;
    // The charge is stored before the download, so it survives a download that fails. False means
    // the record is gone, and then no pictures are fetched.
    if (!(await this.#dependencies.persist())) throw new JobEndedError(deletedJob);
    await this.#download(ended, folder);
    this.#reportOutcome(ended);
    // Has to follow the report, which adds the errors and sets the "canceled" that the status is
    // judged by.
    this.#job.status = resolveJobStatus(this.#job);
    await this.#dependencies.persist();
  }

  report(status: GenerationProgressStatus, message: string): void {
    for (const presetId of this.#job.request.presetIds) this.#reportPreset(presetId, status, message);
  }

  /** A job that is taken up again may meet the same failure again. */
  addError(error: ProviderError): void {
    const { errors, request } = this.#job;
    // An error without a preset is entered once for every preset of the request; one with a preset
    // only for that.
    for (const presetId of error.presetId === undefined ? request.presetIds : [error.presetId]) {
      const isKnown = errors.some((known) => known.presetId === presetId && known.message === error.message);
      if (!isKnown) errors.push({ ...error, presetId });
    }
  }

  get #firstPresetId(): string {
    return this.#job.request.presetIds[0] ?? 'custom';
  }

  #reportPreset(presetId: string, status: GenerationProgressStatus, message: string, obstacle?: Obstacle): void {
    this.#dependencies.onProgress({ jobId: this.#job.id, presetId, status, message, ...(obstacle && { obstacle }) });
  }

  #open(): Promise<ManagedImageJob> {
    const { remoteJobId } = this.#job;
    // A known remote id always wins over ordering, since that order has already been taken.
    if (remoteJobId) return this.#resumeKnownManagedJob(remoteJobId);
    return this.#isDomestic ? this.#generateDomesticManaged() : this.#generateManaged();
  }

  async #resumeKnownManagedJob(remoteJobId: string): Promise<ManagedImageJob> {
    const { backendClient, onManagedJobCreated } = this.#dependencies;
    // Told again on every resumption: an earlier run may have been cut off after storing the id
    // and before telling it.
    await tellRemoteJobId(onManagedJobCreated, remoteJobId);
    return this.#requests.send((context) => backendClient.getManagedImageJob(remoteJobId, context));
  }

  async #generateManaged(): Promise<ManagedImageJob> {
    const job = this.#job;
    const submission = createCloudSubmission(job.request);
    const { presetPrompts } = submission.request;
    this.#promptsByPreset = Object.fromEntries(presetPrompts.map(({ presetId, prompt }) => [presetId, prompt]));
    // Snapshots that the job already holds stay as they were first stored.
    job.promptSnapshots ??= this.#promptsByPreset;
    job.seriesGenerationStrategy = resolveSeriesGenerationStrategy(job.request) ?? job.seriesGenerationStrategy;
    for (const { presetId } of presetPrompts) this.#reportPreset(presetId, 'running', '云端生成中');
    return this.#submit(submission);
  }

  async #generateDomesticManaged(): Promise<ManagedImageJob> {
    const { request } = this.#job;
    const { providerId, modelId } = request;
    // The entry known to the app itself. It stands in below when the catalogue lacks the model and
    // an order may already have gone out.
    const shipped = getManagedDomesticImageModel(providerId, modelId);
    if (!shipped) throw new Error('未找到所选云端图片模型，请刷新模型目录后重试。');
    const { backendClient } = this.#dependencies;
    const { hasOrdered } = this.#requests;
    // A lost session pauses the job. Any other failure is passed on before the first order; after
    // it, the empty list leads to the network error below.
    const catalogue = await backendClient.listDomesticImageModels().catch((error: unknown) => {
      if (findObstacle(error) === 'session') throw new ManagedSessionPausedError();
      if (!hasOrdered) throw error;
      return [];
    });
    const model = catalogue.find((entry) => entry.provider === providerId && entry.id === modelId);
    // The cloud may have taken an earlier attempt, and finds it by its key. No catalogue can say otherwise.
    if (hasOrdered && catalogue.length === 0) throw new ManagedNetworkError(unreadableCatalogue);
    // Only a first order needs the model to be listed and enabled. A repeated one goes out
    // regardless, under the same key, to find the job the cloud may already have.
    if (!hasOrdered && !model?.enabled) {
      throw new Error(model?.disabledReason || shipped.disabledReason || '所选云端图片模型暂未开放。');
    }
    const { seriesGenerationStrategy, ...submission } = createDomesticSubmission(request, model ?? shipped);
    // The count and size as sent go back into the request, because the number of ordered pictures
    // is later counted from it.
    request.outputCount = submission.request.outputCount;
    request.sizePresetId = submission.request.sizePresetId;
    this.#job.promptSnapshots ??= { [this.#firstPresetId]: submission.request.prompt };
    if (seriesGenerationStrategy) this.#job.seriesGenerationStrategy = seriesGenerationStrategy;
    this.#reportPreset(this.#firstPresetId, 'running', '云端图片生成中');
    return this.#submit(submission);
  }

  /** Always under the job's one key, so that it is made and paid once. */
  async #submit(submission: ImageSubmission<ManagedImageJobRequest>): Promise<ManagedImageJob> {
    const { backendClient, clock, assertWanted } = this.#dependencies;
    // A missing or blank key gives way to the job's id. Both are stored with the job, so an
    // attempt after a restart uses the same one.
    const idempotencyKey = this.#job.request.idempotencyKey?.trim() || this.#job.id;
    let isHeldUp = false;
    // The client calls this with an obstacle while the order is held up. The flag remembers
    // whether the page still shows one.
    const report = (obstacle?: Obstacle): void => {
      isHeldUp = obstacle !== undefined;
      this.#reportPreset(this.#firstPresetId, 'running', '云端图片生成中', obstacle);
    };
    const remote = await this.#requests.order(
      (context) => backendClient.createManagedImageJob({ ...submission, ...context, idempotencyKey }, report),
      async () => {
        // Runs until the order first goes out, and not on later attempts. A throw here leaves
        // hasOrdered false, so the order does not count as sent.
        assertNotCanceled(this.#job);
        await assertWanted?.();
      },
    );
    this.#startedAt = clock.now();
    // The order went through while the page still showed an obstacle; a report without one clears
    // it.
    if (isHeldUp) report();
    await this.#rememberRemoteJob(remote.id);
    return remote;
  }

  async #rememberRemoteJob(remoteJobId: string): Promise<void> {
    const { persist, onManagedJobCreated } = this.#dependencies;
    this.#job.remoteJobId = remoteJobId;
    // Stored before it is told, so that nobody hears of an id which a restart would lose. If the
    // record is gone, the run ends here.
    if (!(await persist())) throw new JobEndedError(deletedJob);
    await tellRemoteJobId(onManagedJobCreated, remoteJobId);
  }

  /** The vendor's models are told of a stop once, and have no time limit from then on. */
  #follow(remote: ManagedImageJob): Promise<ManagedImageJob> {
    const { backendClient, signal, clock } = this.#dependencies;
    const { request } = this.#job;
    // Read afresh at each call: PaidJobs.cancel sets the wish on this same job object while the
    // run goes on.
    const isStopped = (): boolean => isCancellationRequested(this.#job);
    // A stopped cloud job is polled every 500 ms and never expires; a stopped domestic one keeps
    // the period of 1000 ms and the limit of 20 minutes.
    const isPatient = (): boolean => isStopped() && !this.#isDomestic;
    return followCloudJob(remote, {
      read: () => this.#requests.send((context) => backendClient.getManagedImageJob(remote.id, context)),
      // Goes straight to the client, without the repeats of JobRequests.send, but for the same
      // user and under the same signal.
      cancel: () => backendClient.cancelManagedImageJob(remote.id, this.#requests.requestContext),
      orderedCount: countOrderedImages(request) * (this.#isDomestic ? 1 : request.presetIds.length),
      isStopped,
      repeatsCancel: this.#isDomestic,
      pace: () => (isPatient() ? stoppingPollPeriod : pollPeriod),
      limit: {
        isReached: () => !isPatient() && clock.now() - this.#startedAt > jobTimeLimit,
        expire: (job) => this.#expire(job),
      },
      clock,
      signal,
    });
  }

  /** What was made in time has been paid and is fetched; without anything the job has failed, or its stop goes on. */
  #expire(remote: ManagedImageJob): ManagedImageJob {
    const errorMessage = this.#isDomestic
      ? '云端图片生成超过总时限，任务已取消；已成功结果按实际数量结算。'
      : '云端生成超过总时限，任务已取消；已成功的结果按张结算，其余预留积分将释放。';
    const isStopped = isCancellationRequested(this.#job);
    // Without pictures there is nothing to fetch. A stopped job throws an error that says its stop
    // is unconfirmed, any other one ends for good.
    if (!remote.artifacts?.length) throw isStopped ? new UnconfirmedCancelError() : new JobEndedError(errorMessage);
    // Unless the user asked for the stop, a job cut off by the limit becomes "partial". Left as
    // "canceled", it would be reported as if the user had stopped it. The message then explains
    // the missing pictures.
    const isCutOff = isCloudAtWork(remote) || remote.status === 'canceled';
    return isCutOff && !isStopped ? { ...remote, status: 'partial', errorMessage } : remote;
  }

  async #download(remote: ManagedImageJob, folder: string): Promise<void> {
    const { backendClient, clock, signal } = this.#dependencies;
    const { request } = this.#job;
    // A domestic job has one prompt for all its pictures, a cloud job one for each preset.
    const prompts = this.#isDomestic
      ? { fallbackPrompt: this.#promptsByPreset[this.#firstPresetId] ?? request.productBrief ?? '' }
      : { promptsByPreset: this.#promptsByPreset };
    await downloadManagedResults(this.#job, remote, {
      ...prompts,
      folder,
      clock,
      signal,
      fallbackPresetId: this.#isDomestic || request.presetIds.length === 1 ? this.#firstPresetId : undefined,
      // Each picture is fetched through send, so an answer that got lost is asked for again before
      // the download fails.
      fetchArtifact: ({ id, mimeType }) =>
        this.#requests.send((context) =>
          backendClient.downloadManagedArtifact(remote.id, id, {
            ...context,
            expectedMimeType: mimeType,
            maximumBytes: MAX_IMAGE_ARTIFACT_BYTES,
          }),
        ),
    });
  }

  #reportOutcome(remote: ManagedImageJob): void {
    const job = this.#job;
    const presetIds = this.#isDomestic ? [this.#firstPresetId] : job.request.presetIds;
    // A cancel noted on either side counts. The status is set here because resolveJobStatus keeps
    // "canceled" even when there are pictures.
    if (job.status === 'canceled' || remote.status === 'canceled') {
      job.status = 'canceled';
      for (const presetId of presetIds) {
        const count = this.#countResults(presetId);
        // Pictures made before the stop are kept and paid, so their preset reads as completed.
        if (count > 0) this.#reportPreset(presetId, 'completed', `取消前已完成 ${count} 张，已按张结算。`);
        else this.#reportPreset(presetId, 'canceled', '已取消，未生成结果。');
      }
      // Leaves before the shortfall is counted: a canceled job gets no errors for missing
      // pictures.
      return;
    }
    for (const presetId of presetIds) {
      if (this.#isDomestic) this.#reportDomesticPreset(presetId, remote);
      else this.#reportCloudPreset(presetId, remote);
    }
  }

  #countResults(presetId: string): number {
    return listMadeResults(this.#job).filter((result) => result.presetId === presetId).length;
  }

  #describeShortfall({ errorMessage }: ManagedImageJob, made: number): string {
    // The cloud's own message comes first; otherwise the text counts, as in 1/4 when one of four
    // pictures came.
    return errorMessage || `云端模型仅返回 ${made}/${countOrderedImages(this.#job.request)} 张图片。`;
  }

  #addPresetError(presetId: string, message: string): void {
    const { providerId } = this.#job.request;
    // Goes through addError, so a resumed job that falls short in the same way doesn't list the
    // error twice.
    this.addError(normalizeProviderError({ providerId, presetId, error: message }));
  }

  #reportCloudPreset(presetId: string, remote: ManagedImageJob): void {
    const made = this.#countResults(presetId);
    const isComplete = made === countOrderedImages(this.#job.request);
    if (isComplete) return this.#reportPreset(presetId, 'completed', '云端生成完成');
    // The preset is reported as failed, but its pictures stay: with 2 of 4 made, the error and the
    // results together give the status "partial".
    const message = this.#describeShortfall(remote, made);
    this.#addPresetError(presetId, message);
    this.#reportPreset(presetId, 'failed', message);
  }

  #reportDomesticPreset(presetId: string, remote: ManagedImageJob): void {
    // Counts all pictures of the job, whatever preset they bear.
    const made = listMadeResults(this.#job).length;
    if (made === 0) {
      const message = remote.errorMessage || '云端图片模型未返回可用图片，本次不会扣除生成积分。';
      this.#addPresetError(presetId, message);
      return this.#reportPreset(presetId, 'failed', message);
    }
    const isComplete = made >= countOrderedImages(this.#job.request);
    // The preset still reads as completed below; it is this error that makes the job "partial".
    if (!isComplete) this.#addPresetError(presetId, this.#describeShortfall(remote, made));
    const actual = `实际生成 ${made} 张图片，已按实际结果结算。`;
    this.#reportPreset(presetId, 'completed', isComplete ? '云端图片生成完成' : actual);
  }
}

/**
 * Pictures decide first, then errors. With pictures, a single error makes the difference between
 * "completed" and "partial". Without any, a job of three presets has failed once it holds three
 * errors; with two it stays "running", and so remains open.
 */
export function resolveJobStatus(job: ImageGenerationJob): ImageGenerationJob['status'] {
  const { status, errors, request } = job;
  if (status === 'canceled') return 'canceled';
  if (listMadeResults(job).length > 0) return errors.length > 0 ? 'partial' : 'completed';
  return errors.length >= request.presetIds.length ? 'failed' : 'running';
}
