/*
 * Carries one image job from its stored record to picture files on disk. `run` creates the remote
 * job, or reads it again when an id is already stored, polls it until it is no longer pending, and
 * then downloads its pictures and reports on each template. The job object is the shared state:
 * ids, prompt snapshots, results, errors and a canceled status are written into it in place, and
 * `persist` stores it at two points, after creation and before the download. Cloud and
 * server-managed ("domestic") requests share this path but differ in how input is prepared, how a
 * stop is handled and how a shortfall is reported.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, readFile } from 'node:fs/promises';
import { normalize } from 'node:path';
import { appendAspectRatioWarning } from '../../../shared/aspectRatio.ts';
import {
  type DomesticImageModelDefinition,
  getManagedDomesticImageModel,
  type ImageGenerationCapability,
  DOMESTIC_IMAGE_CAPABILITIES,
} from '../../../shared/domesticImageModels.ts';
import type {
  GenerationProgress,
  GenerationProgressStatus,
  ImageGenerationJob,
  ImageGenerationResult,
} from '../../../shared/records/generation.ts';
import { normalizeProviderError } from '../../providers/normalizeProviderError.ts';
import { readImageSize } from '../../utils/imageCodec.ts';
import type { Clock } from '../../utils/systemClock.ts';
import { parseImageDimensions } from '../../utils/parseImageDimensions.ts';
import type { BackendClient } from '../BackendClient.ts';
import { ManagedNetworkError } from '../backend/managedRequestErrors.ts';
import type { ManagedImageArtifact, ManagedImageJob, ManagedImageJobInput } from '../backend/managedJobRecords.ts';
import {
  assertArtifactSize,
  isCompleteArtifactFile,
  MAX_IMAGE_ARTIFACT_BYTES,
  nameImageArtifact,
  resolveContainedFile,
  validateImageArtifact,
  writeArtifactAtomically,
} from './artifactFiles.ts';
import {
  bindSourceAndReferenceImageRoles,
  buildPresetPrompt,
  buildProductShotPromptSnapshots,
  isPromptVerbatim,
  resolveSeriesGenerationStrategy,
} from './productShotPrompts.ts';
import {
  isSeriesRequest,
  isServerManagedRequest,
  listReferencePaths,
  MAX_SERIES_OUTPUT_COUNT,
} from './productShotRequests.ts';
import { repeatPausedStep } from './repeatPausedStep.ts';

/**
 * `onManagedJobCreated` is awaited and runs again with the same id whenever a job is resumed, so
 * an implementation has to accept a repeated id.
 */
export interface ImageJobCallbacks {
  onProgress: (progress: GenerationProgress) => void;
  /** Called once the remote id is stored. */
  onManagedJobCreated: (remoteJobId: string) => void | Promise<void>;
}

export interface ImageJobRunDependencies {
  backendClient: BackendClient;
  /** Stores the job; false when its record is gone. */
  persist: () => Promise<boolean>;
  signal: AbortSignal;
  clock: Clock;
}

/**
 * 1,200,000 ms, compared with the time since `#startedAt`. The test runs between polls, so a job
 * can overrun it by one wait and one request.
 */
const jobTimeLimit = 20 * 60 * 1000;
const pollPeriod = 1000;
/**
 * Used for cloud jobs once a stop is requested, so that the final state shows sooner.
 */
const stoppingPollPeriod = 500;
const hiddenPrompt = '提示词由Tovira云端安全处理。';

/** Cloud models and server-managed models report and end a little differently. */
const families = {
  cloud: {
    running: '云端生成中',
    expired: '云端生成超过总时限，任务已取消；已成功的结果按张结算，其余预留积分将释放。',
  },
  domestic: {
    running: '云端图片生成中',
    expired: '云端图片生成超过总时限，任务已取消；已成功结果按实际数量结算。',
  },
};

/**
 * Any status other than these two counts as final and ends the polling loop.
 */
const isPending = ({ status }: ManagedImageJob): boolean => status === 'queued' || status === 'running';

/** The remote life of one image job: created once, followed to its end, its pictures fetched. */
export class ImageJobRun {
  /**
   * The caller's own object, changed in place. A stop is noticed because its fields are read again
   * on each polling pass.
   */
  readonly #job: ImageGenerationJob;
  readonly #folder: string;
  readonly #callbacks: ImageJobCallbacks;
  readonly #dependencies: ImageJobRunDependencies;
  /**
   * Settled once from the request. It selects the preparation of input, the messages, the handling
   * of a stop and the final report.
   */
  readonly #family: keyof typeof families;
  /** A job that was only now submitted gets its full time, however long ago the user ordered it. */
  #startedAt: number;

  constructor(
    job: ImageGenerationJob,
    folder: string,
    callbacks: ImageJobCallbacks,
    dependencies: ImageJobRunDependencies,
  ) {
    this.#job = job;
    this.#folder = folder;
    this.#callbacks = callbacks;
    this.#dependencies = dependencies;
    this.#family = isServerManagedRequest(job.request) ? 'domestic' : 'cloud';
    // `Date.parse` gives NaN for an unreadable date, and the current time then takes its place. A
    // resumed job keeps this start: one created 25 minutes ago that is still pending is over its
    // limit on the first polling pass.
    this.#startedAt = Date.parse(job.createdAt) || dependencies.clock.now();
  }

  async run(): Promise<void> {
    // A stored id means that the creation was answered, so the job is only read again and no
    // second one is ordered.
    const remote = this.#job.remoteJobId ? await this.#resume(this.#job.remoteJobId) : await this.#submit();
    const ended = await this.#poll(remote);
    await this.#finish(ended);
  }

  /**
   * Evaluated on each use, because the stop can be written into the job while a request or a wait
   * is under way.
   */
  get #isStopRequested(): boolean {
    return this.#job.status === 'canceled' || this.#job.cancelRequestedAt !== undefined;
  }

  get #context() {
    return { expectedUserId: this.#job.userId, signal: this.#dependencies.signal };
  }

  /** Makes one call to the backend; see `repeatPausedStep`. */
  #call<Result>(step: () => Promise<Result>): Promise<Result> {
    const { signal, backendClient } = this.#dependencies;
    // Together with the patience in `repeatPausedStep` this allows one attempt and up to three
    // repeats. An aborted signal or another signed-in user ends the repeating at once.
    const isStillWanted = (): boolean => !signal.aborted && backendClient.getSession()?.userId === this.#job.userId;
    return repeatPausedStep(step, isStillWanted);
  }

  #report(presetId: string, status: GenerationProgressStatus, message: string): void {
    this.#callbacks.onProgress({ jobId: this.#job.id, presetId, status, message });
  }

  /**
   * Turns a failure of the callback into a `ManagedNetworkError`. The message of an `Error` is
   * kept; an empty message or a thrown value that is no `Error` gets the fallback text.
   */
  async #tellRemoteId(remoteJobId: string): Promise<void> {
    try {
      await this.#callbacks.onManagedJobCreated(remoteJobId);
    } catch (error) {
      const message = error instanceof Error && error.message;
      throw new ManagedNetworkError(message || '本地工作流任务状态暂时无法保存。');
    }
  }

  async #resume(remoteJobId: string): Promise<ManagedImageJob> {
    await this.#tellRemoteId(remoteJobId);
    return this.#call(() => this.#dependencies.backendClient.getManagedImageJob(remoteJobId, this.#context));
  }

  /**
   * The order matters: prepare and check the input, create the job, store its id, and only then
   * tell the caller. Invalid input throws before the backend is asked to create anything.
   */
  async #submit(): Promise<ManagedImageJob> {
    const input = this.#family === 'cloud' ? this.#prepareCloudInput() : await this.#prepareDomesticInput();
    // Set after the preparation, so that neither the time since the order nor the reading of the
    // catalogue uses up the limit.
    this.#startedAt = this.#dependencies.clock.now();
    const job = this.#job;
    // Input and idempotency key are fixed before the first attempt, so a repeat sends the same
    // order under the same key. Without a key in the request the job id serves, which also stays
    // the same in a later run.
    const remote = await this.#call(() =>
      this.#dependencies.backendClient.createManagedImageJob({
        ...input,
        expectedUserId: job.userId,
        idempotencyKey: job.request.idempotencyKey ?? job.id,
        signal: this.#dependencies.signal,
      }),
    );
    // Must be set before `persist`, which otherwise would store a record without the id, and the
    // next run would submit instead of resuming.
    job.remoteJobId = remote.id;
    job.updatedAt = new Date(this.#dependencies.clock.now()).toISOString();
    if (!(await this.#dependencies.persist())) throw new Error('本地图片任务记录已删除，已停止同步显示。');
    await this.#tellRemoteId(remote.id);
    return remote;
  }

  /**
   * Checks the order and builds the cloud input without any request of its own. It also records
   * prompts and series strategy in the job and reports each template as running.
   */
  #prepareCloudInput(): Pick<
    ManagedImageJobInput,
    'request' | 'sourceImagePath' | 'maskImagePath' | 'referenceImagePaths'
  > {
    const { request } = this.#job;
    const references = listReferencePaths(request);
    // Without an explicit capability, the presence of references decides between the two
    // single-picture modes. Text mode is therefore reached only when the request names it.
    const capability: ImageGenerationCapability =
      request.generationCapability ?? (references.length > 0 ? 'multi_ref_to_image_single' : 'image_to_image_single');
    if (!DOMESTIC_IMAGE_CAPABILITIES.includes(capability)) {
      throw new Error('当前Tovira云端模型不支持所选生成模式，请重新选择。');
    }
    const isTextMode = capability.startsWith('text_to_image');
    const isMultiReference = capability.startsWith('multi_ref_to_image');
    if (isTextMode && !request.productBrief?.trim())
      throw new Error('文生图模式需要输入提示词，请先填写图片生成要求。');
    if (!isTextMode && !request.sourceImagePath) throw new Error('当前生成模式需要一张商品主图，请先添加商品主图。');
    if (isMultiReference && references.length === 0) throw new Error('多参考图模式需要商品主图和至少一张参考图。');

    // A verbatim prompt gives exactly one entry, under the first template id or `custom`.
    // Otherwise each template gets its own built prompt.
    const written = isPromptVerbatim(request)
      ? [{ presetId: request.presetIds[0] ?? 'custom', prompt: request.productBrief ?? '' }]
      : request.presetIds.map((presetId) => ({ presetId, prompt: buildPresetPrompt(request, presetId) }));
    // The roles of source and reference are written into the prompt only when both are sent.
    // Canvas edits keep their text unchanged.
    const presetPrompts =
      isMultiReference && request.purpose !== 'canvas_ai_edit'
        ? written.map(({ presetId, prompt }) => ({ presetId, prompt: bindSourceAndReferenceImageRoles(prompt) }))
        : written;
    // Snapshots from an earlier attempt stay. `#download` later takes `promptUsed` from them.
    this.#job.promptSnapshots ??= Object.fromEntries(presetPrompts.map(({ presetId, prompt }) => [presetId, prompt]));
    this.#job.seriesGenerationStrategy = resolveSeriesGenerationStrategy(request) ?? this.#job.seriesGenerationStrategy;
    for (const { presetId } of presetPrompts) this.#report(presetId, 'running', families.cloud.running);

    // Only the first reference goes out, even if the request lists three. The mask is passed on
    // for canvas edits alone, and text mode drops the source picture.
    return {
      sourceImagePath: isTextMode ? undefined : request.sourceImagePath,
      maskImagePath: request.purpose === 'canvas_ai_edit' ? request.maskImagePath : undefined,
      referenceImagePaths: isMultiReference ? references.slice(0, 1) : [],
      request: {
        modelId: request.modelId,
        ...(request.purpose && { purpose: request.purpose }),
        capability,
        quality: request.quality ?? 'standard',
        aspectRatio: request.aspectRatio,
        exportFormat: request.exportFormat,
        ...(request.background && { background: request.background }),
        outputCount: this.#countOrdered(),
        presetPrompts,
      },
    };
  }

  /** Pictures ordered for each template; a request without a mode orders one. */
  #countOrdered(): number {
    const { request } = this.#job;
    // An ordered series of 1 becomes 2, and a number above `MAX_SERIES_OUTPUT_COUNT` is lowered to
    // it. Shortfalls are measured against this number, not against the raw request.
    return isSeriesRequest(request) ? Math.min(MAX_SERIES_OUTPUT_COUNT, Math.max(2, request.outputCount)) : 1;
  }

  /**
   * Two catalogues are consulted: the built-in one must know the model, and the one from the
   * server decides whether it is enabled and which capabilities, limits, sizes and formats apply.
   */
  async #prepareDomesticInput(): Promise<
    Pick<ManagedImageJobInput, 'request' | 'sourceImagePath' | 'referenceImagePaths'>
  > {
    const { request } = this.#job;
    const { providerId, modelId } = request;
    const shipped = getManagedDomesticImageModel(providerId, modelId);
    if (!shipped) throw new Error('未找到所选云端图片模型，请刷新模型目录后重试。');
    const catalogue = await this.#dependencies.backendClient.listDomesticImageModels();
    const model = catalogue.find((entry) => entry.provider === providerId && entry.id === modelId);
    if (!model?.enabled) {
      throw new Error(model?.disabledReason || shipped.disabledReason || '所选云端图片模型暂未开放。');
    }

    // Unlike the cloud path, the default mode comes from the server's model entry and not from the
    // presence of references.
    const capability = request.generationCapability ?? model.defaultParams?.capability;
    if (!capability) throw new Error('服务端模型目录缺少默认生成模式，当前模型暂不可用。');
    if (!model.capabilities.includes(capability)) throw new Error('所选云端图片模型不支持当前生成模式，请重新选择。');
    // Trimming serves the test for an empty prompt only; the text is sent and recorded as the user
    // wrote it.
    const prompt = request.productBrief ?? '';
    if (!prompt.trim()) throw new Error('请输入图片生成提示词。');
    const needsSource = !capability.startsWith('text_to_image');
    const references = capability.startsWith('multi_ref') ? listReferencePaths(request) : [];
    if (needsSource && !request.sourceImagePath) throw new Error('当前生成模式需要一张商品主图，请先添加商品主图。');
    if (capability.startsWith('multi_ref') && references.length === 0) {
      throw new Error('多参考图模式需要商品主图和至少一张参考图。');
    }

    // The source counts as an input too: two references make 3, and text mode makes 0.
    const inputCount = needsSource ? 1 + references.length : 0;
    const strategy = checkLimits(model, capability, inputCount, this.#countOrdered());
    // Count and size are written back into the request, so the record shows what was really
    // ordered. Limiting an already limited count changes nothing, so later calls of
    // `#countOrdered` agree with it.
    request.outputCount = this.#countOrdered();
    request.sizePresetId = chooseSizePreset(model, request.sizePresetId);
    const presetId = request.presetIds[0] ?? 'custom';
    this.#job.promptSnapshots ??= { [presetId]: prompt };
    if (isSeriesRequest(request)) this.#job.seriesGenerationStrategy = strategy;
    this.#report(presetId, 'running', families.domestic.running);

    // Any export format other than `png` asks for `jpeg`, which `chooseOutputFormat` may still
    // replace by one the model offers.
    return {
      sourceImagePath: needsSource ? request.sourceImagePath : undefined,
      referenceImagePaths: references,
      request: {
        modelId,
        capability,
        prompt,
        aspectRatio: request.aspectRatio,
        sizePresetId: request.sizePresetId,
        outputFormat: chooseOutputFormat(model, request.exportFormat === 'png' ? 'png' : 'jpeg'),
        outputCount: request.outputCount,
      },
    };
  }

  /** Follows the remote job to its end, or ends it when it has been stopped or its time is over. */
  async #poll(remote: ManagedImageJob): Promise<ManagedImageJob> {
    const { backendClient, signal, clock } = this.#dependencies;
    const isCloud = this.#family === 'cloud';
    let current = remote;
    let isCancelSent = false;
    // A failed cancellation gives `undefined` so that polling can go on. Since the catch would
    // also swallow an abort, the signal is tested right after it.
    const cancel = async (): Promise<ManagedImageJob | undefined> => {
      const answer = await backendClient.cancelManagedImageJob(remote.id, this.#context).catch(() => undefined);
      signal.throwIfAborted();
      return answer;
    };
    const read = (): Promise<ManagedImageJob> =>
      this.#call(() => backendClient.getManagedImageJob(remote.id, this.#context));

    while (isPending(current)) {
      // Read once for each pass, so that the cancellation, the time limit and the length of the
      // wait all rest on the same answer.
      const isStopping = this.#isStopRequested;
      // A cloud job is asked to cancel until one request gets an answer, and is then only polled.
      // A domestic job is asked again on every pass while it is pending.
      if (isStopping && (!isCloud || !isCancelSent)) {
        const answer = await cancel();
        isCancelSent = answer !== undefined;
        current = answer ?? current;
        // The local status changes only when the backend confirms it. A job that finished before
        // the cancellation arrived can answer with another final status, which ends the loop just
        // the same.
        if (current.status === 'canceled') this.#job.status = 'canceled';
        if (!isPending(current)) break;
      }
      // A cloud job that is being stopped is exempt from the limit and is followed until the
      // backend gives it a final status; a domestic one still expires.
      const isExpired = clock.now() - this.#startedAt > jobTimeLimit && !(isCloud && isStopping);
      // The answer to the cancellation shows which pictures exist by now. If that request failed,
      // the job is read once more instead, and `#expire` decides by its artifacts.
      if (isExpired) return this.#expire((await cancel()) ?? (await read()));
      await clock.delay(isCloud && isStopping ? stoppingPollPeriod : pollPeriod, signal);
      current = await read();
    }
    return current;
  }

  /** What was made in time has been paid and is fetched; without anything the job has failed. */
  #expire(remote: ManagedImageJob): ManagedImageJob {
    const message = families[this.#family].expired;
    if (remote.artifacts.length === 0) throw new Error(message);
    // The copy gets status `partial` and the expiry text, which `#describeShortfall` then prefers
    // to its own count. After a requested stop the remote state passes unchanged.
    return this.#isStopRequested ? remote : { ...remote, status: 'partial', errorMessage: message };
  }

  /**
   * Sets no status except `canceled`. For other endings the outcome lies in `results` and
   * `errors`, and storing these after the download is left to the caller.
   */
  async #finish(remote: ManagedImageJob): Promise<void> {
    const job = this.#job;
    // Stores the state reached so far and finds out whether the record still exists, so that no
    // pictures are fetched for a deleted job.
    if (!(await this.#dependencies.persist())) throw new Error('本地图片任务记录已删除，已停止同步显示。');
    // Runs for canceled jobs too, because pictures finished before the stop are kept and counted
    // below.
    await this.#download(remote);
    if (job.status === 'canceled' || remote.status === 'canceled') {
      job.status = 'canceled';
      for (const presetId of this.#reportedPresets) {
        // Decided for each template: with two finished pictures it is reported as completed with a
        // count of 2, while a template without any is reported as canceled.
        const count = this.#countResults(presetId);
        if (count > 0) this.#report(presetId, 'completed', `取消前已完成 ${count} 张，已按张结算。`);
        else this.#report(presetId, 'canceled', '已取消，未生成结果。');
      }
      return;
    }
    for (const presetId of this.#reportedPresets) {
      if (this.#family === 'cloud') this.#reportCloudPreset(presetId, remote);
      else this.#reportDomesticPreset(presetId, remote);
    }
  }

  /**
   * A domestic order has one prompt and therefore one entry, whatever number of template ids the
   * request holds.
   */
  get #reportedPresets(): string[] {
    const { presetIds } = this.#job.request;
    return this.#family === 'cloud' ? presetIds : [presetIds[0] ?? 'custom'];
  }

  /**
   * Counts the whole list in the job, including pictures that an earlier attempt added.
   */
  #countResults(presetId: string): number {
    return this.#job.results.filter((result) => result.presetId === presetId).length;
  }

  #describeShortfall(remote: ManagedImageJob, made: number): string {
    return remote.errorMessage || `云端模型仅返回 ${made}/${this.#countOrdered()} 张图片。`;
  }

  /**
   * The message is normalized before the comparison, because the stored errors are normalized as
   * well. A second run that ends the same way thus adds no duplicate.
   */
  #addError(presetId: string, message: string): void {
    const { errors, request } = this.#job;
    const error = normalizeProviderError({ providerId: request.providerId, presetId, error: message });
    const isKnown = errors.some((known) => known.presetId === presetId && known.message === error.message);
    if (!isKnown) errors.push(error);
  }

  #reportCloudPreset(presetId: string, remote: ManagedImageJob): void {
    const made = this.#countResults(presetId);
    // The count has to match exactly. With 3 of 4 pictures the template is reported as failed and
    // gets an error, though the 3 stay in the results.
    if (made === this.#countOrdered()) return this.#report(presetId, 'completed', '云端生成完成');
    const message = this.#describeShortfall(remote, made);
    this.#addError(presetId, message);
    this.#report(presetId, 'failed', message);
  }

  /**
   * Differs from the cloud report: 3 of 4 pictures count as completed, with an error noted beside
   * them, and only an empty result is a failure.
   */
  #reportDomesticPreset(presetId: string, remote: ManagedImageJob): void {
    const made = this.#job.results.length;
    if (made === 0) {
      const message = remote.errorMessage || '云端图片模型未返回可用图片，本次不会扣除生成积分。';
      this.#addError(presetId, message);
      return this.#report(presetId, 'failed', message);
    }
    const isComplete = made >= this.#countOrdered();
    if (!isComplete) this.#addError(presetId, this.#describeShortfall(remote, made));
    const actual = `实际生成 ${made} 张图片，已按实际结果结算。`;
    this.#report(presetId, 'completed', isComplete ? '云端图片生成完成' : actual);
  }

  /** Fetches what is not there yet. Each picture is listed once, also when an earlier attempt broke off. */
  async #download(remote: ManagedImageJob): Promise<void> {
    const { request } = this.#job;
    const isCloud = this.#family === 'cloud';
    const prompts = this.#job.promptSnapshots ?? buildProductShotPromptSnapshots(request);
    // An artifact without a template id can be assigned only if there is no choice. A cloud job
    // with several templates leaves this undefined, and such an artifact is skipped below.
    const onlyPreset = isCloud && request.presetIds.length !== 1 ? undefined : (request.presetIds[0] ?? 'custom');
    await mkdir(this.#folder, { recursive: true });
    for (const artifact of remote.artifacts) {
      const presetId = artifact.presetId ?? onlyPreset;
      if (presetId === undefined || !request.presetIds.includes(presetId)) continue;
      const imagePath = await this.#store(remote.id, artifact, presetId);
      const path = normalize(imagePath);
      // Trashed pictures count as known, otherwise a resumed job would bring back what the user
      // has thrown away.
      const known = [...this.#job.results, ...(this.#job.trashedResults ?? []).map(({ result }) => result)];
      if (known.some((result) => normalize(result.imagePath) === path)) continue;
      const { providerId, modelId, aspectRatio } = request;
      // Added one at a time, so pictures listed before a failure remain in the job. The 0 × 0 size
      // stays if the file cannot be measured.
      this.#job.results.push(
        await withDimensions(
          {
            resultId: randomUUID(),
            presetId,
            providerId,
            modelId,
            imagePath,
            promptUsed: prompts[presetId] ?? hiddenPrompt,
            dimensions: { width: 0, height: 0 },
            warnings: [],
            createdAt: new Date(this.#dependencies.clock.now()).toISOString(),
          },
          aspectRatio,
        ),
      );
    }
  }

  /**
   * Returns the path of a complete local file, downloading it only if needed. The name is built
   * from the ids, the template and the index, so a later attempt looks for the same file.
   */
  async #store(remoteJobId: string, artifact: ManagedImageArtifact, presetId: string): Promise<string> {
    const { id, mimeType, sizeBytes } = artifact;
    // The declared size is tested before anything is transferred; the received bytes are validated
    // again before they are written.
    assertArtifactSize(sizeBytes);
    // A missing, non-numeric or negative index becomes 0.
    const outputIndex = Math.max(0, Number(artifact.outputIndex) || 0);
    const name = nameImageArtifact([remoteJobId, id, presetId, outputIndex], mimeType);
    const path = resolveContainedFile(this.#folder, name);
    if (await isCompleteArtifactFile(path, sizeBytes, mimeType)) return path;
    const bytes = await this.#call(() =>
      this.#dependencies.backendClient.downloadManagedArtifact(remoteJobId, id, {
        ...this.#context,
        expectedMimeType: mimeType,
        maximumBytes: MAX_IMAGE_ARTIFACT_BYTES,
      }),
    );
    validateImageArtifact(bytes, mimeType, sizeBytes);
    await writeArtifactAtomically(path, bytes);
    return path;
  }
}

/** Adds the size of the stored picture, and a warning when it does not have the ordered ratio. */
export async function withDimensions(
  result: ImageGenerationResult,
  aspectRatio: string,
): Promise<ImageGenerationResult> {
  // An unreadable file is no error here: the result then goes back unchanged, without size or
  // warning.
  const bytes = await readFile(result.imagePath).catch(() => undefined);
  // `readImageSize` is tried only when `parseImageDimensions` finds nothing, and its failure is
  // swallowed.
  const dimensions = bytes && (parseImageDimensions(bytes) ?? (await readImageSize(bytes).catch(() => undefined)));
  if (!dimensions) return result;
  return { ...result, dimensions, warnings: appendAspectRatioWarning(result.warnings, dimensions, aspectRatio) };
}

/** Tests what the catalogue promises against the order, and says how a series is made. */
function checkLimits(
  model: DomesticImageModelDefinition,
  capability: ImageGenerationCapability,
  inputCount: number,
  outputCount: number,
): 'native' | 'orchestrated' {
  // A missing limit becomes NaN, and a fraction such as 2.9 becomes 2. The negated tests below
  // catch NaN, which `maxInputs < 1` would let through.
  const maxInputs = Math.trunc(Number(model.limits?.maxInputImages));
  const maxOutputs = Math.trunc(Number(model.limits?.maxOutputImages));
  if (!(maxInputs >= 1)) throw new Error('服务端模型目录缺少已核实的输入图片上限，当前模型暂不可用。');
  if (inputCount > maxInputs) throw new Error(`当前模型最多接收 ${maxInputs} 张输入图，请减少参考图后重试。`);
  if (!(maxOutputs >= 1)) throw new Error('服务端模型目录缺少已核实的输出数量上限，当前模型暂不可用。');
  const isNative = model.nativeCapabilities?.includes(capability) ?? false;
  const strategy = model.seriesGenerationStrategy ?? (isNative ? 'native' : 'orchestrated');
  const total = Math.trunc(Number(model.limits.maxTotalInputAndOutput));
  // With 6 outputs, a total of 8 and 3 inputs the limit is min(6, 5) = 5: an order of 5 can be
  // native, one of 6 is orchestrated. A missing total leaves the output limit alone in force. Too
  // many outputs never throw; they only change the strategy.
  const nativeLimit = total >= 2 ? Math.min(maxOutputs, Math.max(0, total - inputCount)) : maxOutputs;
  return strategy === 'native' && isNative && outputCount <= nativeLimit ? 'native' : 'orchestrated';
}

function chooseSizePreset(model: DomesticImageModelDefinition, wanted?: string): string {
  const ids = (model.sizePresets ?? []).map(({ id }) => id);
  // The wish is trimmed and lowercased before the lookup, so " 2K " finds an id `2k`. An unknown
  // wish falls back to the model's default without a message, and an error follows only if that is
  // not listed either.
  const chosen = [wanted?.trim().toLowerCase(), model.defaultParams?.sizePresetId].find((id) => ids.includes(id ?? ''));
  if (!chosen) throw new Error('服务端模型目录缺少已核实的默认尺寸，当前模型暂不可用。');
  return chosen;
}

function chooseOutputFormat(model: DomesticImageModelDefinition, wanted: 'png' | 'jpeg'): string {
  const formats = model.generatedFormats ?? [];
  if (formats.length === 0) throw new Error('服务端模型目录缺少已核实的输出格式，当前模型暂不可用。');
  // Tries the wish, then the model's default, then the first listed format. If `jpeg` is wanted
  // but only `png` and `webp` are offered, with `webp` as default, the result is `webp`.
  return (
    [wanted, model.defaultParams?.outputFormat].find((format) => format && formats.includes(format)) ?? formats[0]!
  );
}
