/*
 * Takes one video job from its order to its stored files. A run opens the remote job, either by
 * ordering it or by reading it under its stored id, follows it until it ends, stores its files
 * under the job's folder and writes the outcome into the record. The job object is shared with the
 * caller and changed in place, and a persist that answers false ends the run with DeletedJobError.
 * The steps depend on their order: the remote id is persisted before the following begins, and the
 * final status is persisted before it is reported. Failures pass out of run, and texts, report and
 * addError let the caller tell of them.
 */
import { createHash } from 'node:crypto';
import { rm, stat } from 'node:fs/promises';
import { join, normalize } from 'node:path';
import type {
  ProviderError,
  VideoGenerationJob,
  VideoGenerationRequest,
  VideoProgress,
} from '../../shared/records/generation.ts';
import { firstFrameRatio } from '../../shared/videoModelCatalogue.ts';
import type { ManagedVideoArtifact, ManagedVideoJob } from '../cloud/managedJobRecords.ts';
import { resolveContainedFile, writeArtifactAtomically } from './artifactFiles.ts';
import { classifyManagedVideoFailure } from './classifyManagedVideoFailure.ts';
import { fetchSoundFile } from './fetchSoundFile.ts';
import { followCloudJob } from './followCloudJob.ts';
import { assertNotCanceled, isCancellationRequested } from './isCancellationRequested.ts';
import { JobEndedError } from './JobEndedError.ts';
import type { JobRunDependencies } from './JobRunDependencies.ts';
import type { JobRequests } from './JobRequests.ts';
import type { JobRun } from './PaidJobs.ts';
import { tellRemoteJobId } from './tellRemoteJobId.ts';

/**
 * 536,870,912 bytes. The limit goes along with each download request; isCompleteFile does not test
 * it.
 */
export const MAX_VIDEO_ARTIFACT_BYTES = 512 * 1024 * 1024;

/** The job's record was deleted while it ran. */
export class DeletedJobError extends JobEndedError {
  constructor() {
    super('本地任务记录已删除，已停止同步显示。');
  }
}

/**
 * Milliseconds between two looks at a job that goes on normally.
 */
const pollPeriod = 1500;
/** While the backend itself waits for its connection to the provider. */
const deferredPollPeriod = 15_000;

/** The remote life of one video job: created once, followed to its end, its files fetched. */
export class VideoJobRun implements JobRun {
  /**
   * Chosen once at construction, so an order placed during this run does not change the wording.
   */
  readonly texts;
  /**
   * The caller's own object, not a copy: remote id, results, errors and status are written
   * straight into it.
   */
  readonly #job: VideoGenerationJob;
  readonly #dependencies: JobRunDependencies<VideoProgress>;
  readonly #requests: JobRequests;

  constructor(job: VideoGenerationJob, dependencies: JobRunDependencies<VideoProgress>) {
    this.#job = job;
    this.#dependencies = dependencies;
    this.#requests = dependencies.requests;
    this.texts = dependencies.requests.hasOrdered ? resumedJobTexts : newJobTexts;
  }

  async run(): Promise<void> {
    this.report('running', this.#job.remoteJobId ? this.texts.following : this.texts.ordering);
    const ended = await this.#follow(await this.#open());
    // The following may take long, and the record may be gone by then. Asking here spares the
    // download of files that no record would list.
    if (!this.#dependencies.exists()) throw new DeletedJobError();
    await this.#downloadResults(ended);
    // The status goes into the job first, is then persisted, and is reported last, so no end is
    // announced for a record that is already deleted.
    const [status, message] = this.#finishJob(ended);
    await this.#persist();
    this.report(status, message);
  }

  report(status: VideoProgress['status'], message: string): void {
    this.#dependencies.onProgress({ jobId: this.#job.id, status, message });
  }

  /**
   * Changes the list in memory alone; nothing is persisted here.
   */
  addError(error: ProviderError): void {
    this.#job.errors.push(error);
  }

  async #persist(): Promise<void> {
    if (!(await this.#dependencies.persist())) throw new DeletedJobError();
  }

  #open(): Promise<ManagedVideoJob> {
    const { remoteJobId } = this.#job;
    const { backendClient } = this.#dependencies;
    // A stored remote id means that the order has been placed, so the job is read instead of being
    // ordered a second time.
    if (!remoteJobId) return this.#createManagedJob();
    return this.#requests.send((context) => backendClient.getManagedVideoJob(remoteJobId, context));
  }

  /** The stored request is what the key stands for, so a repeated creation sends it again as it is. */
  async #createManagedJob(): Promise<ManagedVideoJob> {
    const job = this.#job;
    const { backendClient, onManagedJobCreated } = this.#dependencies;
    const { providerId, modelId, prompt, durationSeconds, resolution, aspectRatio, watermark, enableAudio } =
      job.request;
    // A request without a key of its own goes out under the job's id, so a repeated creation of
    // the same job carries the same key. An empty key is kept, as ?? replaces null and undefined
    // alone.
    const remote = await this.#requests.order(
      (context) =>
        backendClient.createManagedVideoJob({
          ...context,
          idempotencyKey: job.request.idempotencyKey ?? job.id,
          sourceImagePath: job.sourceImagePath,
          request: { providerId, modelId, prompt, durationSeconds, resolution, aspectRatio, watermark, enableAudio },
        }),
      () => assertNotCanceled(job),
    );
    // Persisted before anyone else hears of it: a later run then finds the id in #open and follows
    // the paid job. If the record is gone, #persist throws and the id is not passed on.
    job.remoteJobId = remote.id;
    await this.#persist();
    await tellRemoteJobId(onManagedJobCreated, remote.id);
    return remote;
  }

  /** There is no time limit: a video may take long, and it has been paid. */
  #follow(remote: ManagedVideoJob): Promise<ManagedVideoJob> {
    const { backendClient, signal, clock } = this.#dependencies;
    return followCloudJob(remote, {
      read: () => this.#requests.send((context) => backendClient.getManagedVideoJob(remote.id, context)),
      // Goes past requests.send. followCloudJob swallows a failed cancel and sends it again at the
      // next look, until one is answered.
      cancel: () => backendClient.cancelManagedVideoJob(remote.id, this.#requests.requestContext),
      orderedCount: 1,
      // Asked anew at each look, so a stop made during a wait takes effect after that wait, which
      // can last 15 seconds while the job is deferred.
      isStopped: () => isCancellationRequested(this.#job),
      report: (job) => this.report('running', isDeferred(job) ? deferredMessage : getPendingMessage(job)),
      pace: (job) => (isDeferred(job) ? deferredPollPeriod : pollPeriod),
      clock,
      signal,
    });
  }

  /** Fetches what is not there yet; each file is listed once. */
  async #downloadResults(remote: ManagedVideoJob): Promise<void> {
    const { request, results } = this.#job;
    // A job without artifacts adds nothing, and #finishJob then decides by what the record already
    // lists. A file that fails ends the loop, but those listed before it stay in the job.
    for (const artifact of remote.artifacts ?? []) {
      const videoPath = await this.#store(artifact);
      // The path follows from the artifact's id, so a repeated run arrives at the same path and
      // does not list the video twice.
      if (results.some((result) => normalize(result.videoPath) === normalize(videoPath))) continue;
      // The || passes over zero as well as missing values: an actual duration of 0, a remote one
      // of 5 and an ordered one of 8 give 5.
      results.push({
        providerId: request.providerId,
        modelId: request.modelId,
        videoPath,
        promptUsed: request.prompt,
        aspectRatio: request.aspectRatio,
        durationSeconds: remote.actualDurationSeconds || remote.durationSeconds || request.durationSeconds,
        resolution: remote.resolution || request.resolution,
        warnings: getManagedVideoWarnings(request, remote),
        createdAt: new Date(this.#dependencies.clock.now()).toISOString(),
      });
    }
  }

  async #store(artifact: ManagedVideoArtifact): Promise<string> {
    const { backendClient, generatedDir, clock, signal } = this.#dependencies;
    const { id, mimeType, sizeBytes = 0 } = artifact;
    // The name depends on the artifact's id and its type, never on time or chance, which lets a
    // later run recognise what it has already stored.
    const token = createHash('sha256').update(id).digest('hex').slice(0, 16);
    const folder = resolveContainedFile(generatedDir, this.#job.id);
    const path = join(folder, `video-${token}.${extensionForMime(mimeType)}`);
    // Without a declared size, taken as 0, a stored file that isn't empty counts as whole.
    if (await isCompleteFile(path, sizeBytes)) return path;
    const limits = { expectedMimeType: mimeType, expectedSize: sizeBytes, maximumBytes: MAX_VIDEO_ARTIFACT_BYTES };
    // Writing belongs to the attempt, so content that breaks off on its way to the disk can be
    // fetched anew. fetchSoundFile makes up to three attempts, with pauses of one and two seconds.
    const fetchFile = () =>
      this.#requests.send(async (context) => {
        const request = { ...context, ...limits, inPieces: true } as const;
        await writeArtifactAtomically(path, await backendClient.downloadManagedVideoArtifact(artifact, request));
      });
    await fetchSoundFile(fetchFile, (pause) => clock.delay(pause, signal));
    // Checks what really lies on the disk. A file that is empty or of the wrong size is removed
    // before the run fails; force keeps a missing file from raising an error of its own.
    if (!(await isCompleteFile(path, sizeBytes))) {
      await rm(path, { force: true });
      throw new Error('下载的视频文件大小与云端产物不一致，请稍后重试。');
    }
    return path;
  }

  /**
   * Sets the job's status and returns what to report. The two can differ: a job recorded as
   * partial is reported as completed, with a text that mentions warnings.
   */
  #finishJob(remote: ManagedVideoJob): [VideoProgress['status'], string] {
    const job = this.#job;
    const message = remote.errorMessage ?? '';
    // Comes first, so a canceled job stays canceled even if some of its videos were fetched; these
    // remain in its results.
    if (remote.status === 'canceled') {
      job.status = 'canceled';
      return ['canceled', '视频任务已取消。'];
    }
    // Counts videos from earlier runs too, so a job fails here when it has none at all.
    if (job.results.length === 0) {
      const reason = message || '云端模型未返回可下载的视频，本次不会扣除生成积分。';
      job.errors.push(toProviderError(job.request, reason));
      job.status = 'failed';
      return ['failed', reason];
    }
    // A message alone is enough for partial: a remote status of completed with an error message
    // and one video gives a partial record with one more error.
    if (message) job.errors.push(toProviderError(job.request, message));
    const isPartial = remote.status === 'partial' || message !== '';
    job.status = isPartial ? 'partial' : 'completed';
    return ['completed', isPartial ? '视频已生成，但云端任务包含部分警告。' : '云端视频生成完成。'];
  }
}

const newJobTexts = {
  ordering: '正在上传首帧并创建云端视频任务…',
  following: '正在恢复并同步云端视频任务…',
  canceled: '视频任务已停止。',
  stopping: '停止请求已保存，软件会继续确认云端状态。',
  resumable: '云端任务可通过原任务编号安全重试，重新打开软件后会继续同步。',
};
const resumedJobTexts = {
  ...newJobTexts,
  ordering: '正在使用原任务编号恢复云端视频任务…',
  stopping: '停止请求已保存，稍后会继续确认云端状态。',
  resumable: '原任务编号仍已保留，稍后可再次恢复。',
};
const deferredMessage = '云端连接暂时中断，任务编号已保留，系统正在延迟恢复…';
/**
 * The waiting state is known by the wording of the message alone. With other words the job falls
 * back to the normal pace and text.
 */
const isDeferred = ({ errorMessage }: ManagedVideoJob): boolean => /任务编号已保留|继续恢复/.test(errorMessage ?? '');
const getPendingMessage = ({ status }: ManagedVideoJob): string =>
  status === 'queued' ? '云端任务排队中…' : '云端视频生成中…';

/**
 * Types that are not listed, mp4 among them, get the mp4 extension.
 */
function extensionForMime(mimeType: string): string {
  const extensions: Record<string, string> = { 'video/webm': 'webm', 'video/quicktime': 'mov' };
  return extensions[mimeType] ?? 'mp4';
}

/**
 * A path that can't be examined, for example because nothing is there, counts as not complete
 * instead of failing.
 */
async function isCompleteFile(path: string, declaredSize: number): Promise<boolean> {
  const file = await stat(path).catch(() => null);
  if (!file?.isFile() || file.size === 0) return false;
  return declaredSize > 0 ? file.size === declaredSize : true;
}

/**
 * Code and retryable come from the first pattern that fits the message: 网络超时 counts as a network
 * failure, not as a timeout, because that pattern stands earlier.
 */
export function toProviderError({ providerId }: VideoGenerationRequest, message: string): ProviderError {
  return { providerId, message, ...classifyManagedVideoFailure(message) };
}

export function getManagedVideoWarnings(
  { aspectRatio, enableAudio }: VideoGenerationRequest,
  { completionTokens }: ManagedVideoJob,
): string[] {
  const warnings: string[] = [];
  if (aspectRatio === firstFrameRatio) warnings.push('视频画幅跟随首帧图片。');
  if (enableAudio) warnings.push('音频由所选模型生成，最终效果以云端结果为准。');
  // Tests the type and not the truth of the value, so a usage of 0 is shown as well.
  if (typeof completionTokens === 'number')
    warnings.push(`本次按实际用量结算：${completionTokens} completion tokens。`);
  return warnings;
}
