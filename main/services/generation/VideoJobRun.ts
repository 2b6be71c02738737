/*
 * Carries one video job from its stored record to video files on disk. `run` opens the remote job,
 * polls it to a final status, downloads its files, settles the local status, stores the job and
 * reports last. The job object is changed in place along the way, and a record found missing at a
 * check raises `DeletedJobError`. Backend requests other than cancellation are repeated when the
 * session was merely paused.
 */
import { createHash } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { join, normalize } from 'node:path';
import type {
  ProviderError,
  VideoGenerationJob,
  VideoGenerationRequest,
  VideoProgress,
} from '../../../shared/records/generation.ts';
import { firstFrameRatio } from '../../../shared/videoModelCatalogue.ts';
import type { Clock } from '../../utils/systemClock.ts';
import type { BackendClient } from '../BackendClient.ts';
import type { ManagedVideoArtifact, ManagedVideoJob } from '../backend/managedJobRecords.ts';
import { resolveContainedFile, writeArtifactAtomically } from './artifactFiles.ts';
import { classifyManagedVideoFailure } from './classifyManagedVideoFailure.ts';
import { repeatPausedStep } from './repeatPausedStep.ts';

/**
 * 536,870,912 bytes, passed to the backend client as the upper bound of one download.
 */
export const MAX_VIDEO_ARTIFACT_BYTES = 512 * 1024 * 1024;

export interface VideoJobRunDependencies {
  backendClient: BackendClient;
  generatedFolder: string;
  /** Stores the job; false when its record is gone. */
  persist: () => Promise<boolean>;
  /** False when the user has deleted the job. */
  exists: () => boolean;
  onProgress: (progress: VideoProgress) => void;
  /** Called once the remote id is stored. */
  onManagedJobCreated: (remoteJobId: string) => void | Promise<void>;
  signal: AbortSignal;
  clock: Clock;
}

/** The job's record was deleted while it ran. */
export class DeletedJobError extends Error {
  constructor() {
    super('本地任务记录已删除，已停止同步显示。');
  }
}

const pollPeriod = 1500;
/** While the backend itself waits for its connection to the provider. */
const deferredPollPeriod = 15_000;

/** The remote life of one video job: created once, followed to its end, its files fetched. */
export class VideoJobRun {
  readonly #job: VideoGenerationJob;
  readonly #dependencies: VideoJobRunDependencies;

  constructor(job: VideoGenerationJob, dependencies: VideoJobRunDependencies) {
    this.#job = job;
    this.#dependencies = dependencies;
  }

  async run(): Promise<void> {
    const ended = await this.#poll(await this.#open());
    // Tested before the download, so that no large files are fetched for a job the user deleted
    // during the polling.
    if (!this.#dependencies.exists()) throw new DeletedJobError();
    await this.#downloadResults(ended);
    const [status, message] = this.#finishJob(ended);
    // Results, errors and status are stored together before the final report, so a listener that
    // reads the record finds the finished state.
    await this.#persist();
    this.#report(status, message);
  }

  get #context() {
    return { expectedUserId: this.#job.userId, signal: this.#dependencies.signal };
  }

  /** Makes one call to the backend; see `repeatPausedStep`. */
  #call<Result>(step: () => Promise<Result>): Promise<Result> {
    const { signal, backendClient } = this.#dependencies;
    // Allows up to four attempts in all, as long as the signal is not aborted and the same user is
    // signed in.
    return repeatPausedStep(step, () => !signal.aborted && backendClient.getSession()?.userId === this.#job.userId);
  }

  #report(status: VideoProgress['status'], message: string): void {
    this.#dependencies.onProgress({ jobId: this.#job.id, status, message });
  }

  async #persist(): Promise<void> {
    if (!(await this.#dependencies.persist())) throw new DeletedJobError();
  }

  /** The stored request is what the key stands for, so a repeated creation sends it again as it is. */
  async #open(): Promise<ManagedVideoJob> {
    const job = this.#job;
    const { backendClient, signal, onManagedJobCreated } = this.#dependencies;
    const knownId = job.remoteJobId;
    // A known job is only read; unlike a new one it does not trigger `onManagedJobCreated` again.
    if (knownId) return this.#call(() => backendClient.getManagedVideoJob(knownId, this.#context));
    const { providerId, modelId, prompt, durationSeconds, resolution, aspectRatio, watermark, enableAudio } =
      job.request;
    // Repeats carry the same key and the same fields. The job id stands in when the request has no
    // key.
    const remote = await this.#call(() =>
      backendClient.createManagedVideoJob({
        expectedUserId: job.userId,
        idempotencyKey: job.request.idempotencyKey ?? job.id,
        sourceImagePath: job.sourceImagePath,
        request: { providerId, modelId, prompt, durationSeconds, resolution, aspectRatio, watermark, enableAudio },
        signal,
      }),
    );
    // The id has to be in the job before it is stored, and stored before the caller hears of it.
    // Otherwise a restart could find no id for a job already announced.
    job.remoteJobId = remote.id;
    await this.#persist();
    await onManagedJobCreated(remote.id);
    return remote;
  }

  /** There is no time limit: a video may take long, and it has been paid. */
  async #poll(remote: ManagedVideoJob): Promise<ManagedVideoJob> {
    const { backendClient, signal, clock } = this.#dependencies;
    // A function and not a value, because `current` is replaced in the loop. It is first called
    // after `current` has been declared.
    const isPending = (): boolean => current.status === 'queued' || current.status === 'running';
    let current = remote;
    let isCancelAnswered = false;
    while (isPending()) {
      // Sent again on each pass until one request is answered. After that the job is only polled
      // until it reaches a final status.
      if (this.#job.cancelRequestedAt && !isCancelAnswered) {
        const answer = await backendClient.cancelManagedVideoJob(remote.id, this.#context).catch(() => undefined);
        // The catch above also hides an abort, so the signal is tested here before the loop goes
        // on.
        signal.throwIfAborted();
        isCancelAnswered = answer !== undefined;
        current = answer ?? current;
        if (!isPending()) break;
      }
      // The pause is recognized only by the wording of the backend's message. If that wording
      // changes, polling falls back to the 1.5 second period.
      const isDeferred = /任务编号已保留|继续恢复/.test(current.errorMessage ?? '');
      this.#report('running', isDeferred ? deferredMessage : pendingMessages[current.status as 'queued' | 'running']);
      await clock.delay(isDeferred ? deferredPollPeriod : pollPeriod, signal);
      current = await this.#call(() => backendClient.getManagedVideoJob(remote.id, this.#context));
    }
    return current;
  }

  /** Fetches what is not there yet; each file is listed once. */
  async #downloadResults(remote: ManagedVideoJob): Promise<void> {
    const { request, results } = this.#job;
    for (const artifact of remote.artifacts) {
      const videoPath = await this.#store(artifact);
      if (results.some((result) => normalize(result.videoPath) === normalize(videoPath))) continue;
      // The duration takes the first value that is not 0 or missing: an actual duration of 0 with
      // a declared 8 gives 8, and the requested one comes last.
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
    const { backendClient, generatedFolder } = this.#dependencies;
    const { id, mimeType, sizeBytes } = artifact;
    // Hashing turns any id into 16 hexadecimal characters that fit a file name. The same artifact
    // gets the same name in a later run, which lets the check below find the finished file.
    const token = createHash('sha256').update(id).digest('hex').slice(0, 16);
    const folder = resolveContainedFile(generatedFolder, this.#job.id);
    const path = join(folder, `video-${token}.${extensionForMime(mimeType)}`);
    if (await isCompleteFile(path, sizeBytes)) return path;
    const limits = { expectedMimeType: mimeType, expectedSize: sizeBytes, maximumBytes: MAX_VIDEO_ARTIFACT_BYTES };
    const bytes = await this.#call(() =>
      backendClient.downloadManagedVideoArtifact(artifact, { ...this.#context, ...limits }),
    );
    // A declared size of 0 counts as unknown and skips the comparison. A mismatch throws before
    // anything is written.
    if (sizeBytes > 0 && bytes.length !== sizeBytes) {
      throw new Error('下载的视频文件大小与云端产物不一致，请稍后重试。');
    }
    await writeArtifactAtomically(path, bytes);
    return path;
  }

  /**
   * Sets the job's final status and returns what `run` reports. Cancellation is tested first, so
   * it wins even when files have been downloaded.
   */
  #finishJob(remote: ManagedVideoJob): [VideoProgress['status'], string] {
    const job = this.#job;
    const message = remote.errorMessage ?? '';
    if (remote.status === 'canceled') {
      job.status = 'canceled';
      return ['canceled', '视频任务已取消。'];
    }
    // Looks at the job's list and not at the remote artifacts, so files from an earlier attempt
    // count as well.
    if (job.results.length === 0) {
      const reason = message || '云端模型未返回可下载的视频，本次不会扣除生成积分。';
      job.errors.push(toProviderError(job.request, reason));
      job.status = 'failed';
      return ['failed', reason];
    }
    if (message) job.errors.push(toProviderError(job.request, message));
    // Any backend message makes the stored status `partial`, even if the remote job says it
    // completed. The progress status is `completed` in both cases, and only its text differs.
    const isPartial = remote.status === 'partial' || message !== '';
    job.status = isPartial ? 'partial' : 'completed';
    return ['completed', isPartial ? '视频已生成，但云端任务包含部分警告。' : '云端视频生成完成。'];
  }
}

const deferredMessage = '云端连接暂时中断，任务编号已保留，系统正在延迟恢复…';
const pendingMessages = { queued: '云端任务排队中…', running: '云端视频生成中…' };

/**
 * Any type other than these two is stored as `mp4`.
 */
function extensionForMime(mimeType: string): string {
  const extensions: Record<string, string> = { 'video/webm': 'webm', 'video/quicktime': 'mov' };
  return extensions[mimeType] ?? 'mp4';
}

/**
 * An empty file never counts as complete. Without a declared size any file with content does,
 * since there is nothing to compare it with.
 */
async function isCompleteFile(path: string, declaredSize: number): Promise<boolean> {
  const file = await stat(path).catch(() => null);
  if (!file?.isFile() || file.size === 0) return false;
  return declaredSize > 0 ? file.size === declaredSize : true;
}

function toProviderError({ providerId }: VideoGenerationRequest, message: string): ProviderError {
  return { providerId, message, ...classifyManagedVideoFailure(message) };
}

export function getManagedVideoWarnings(
  { aspectRatio, enableAudio }: VideoGenerationRequest,
  { completionTokens }: ManagedVideoJob,
): string[] {
  const warnings: string[] = [];
  if (aspectRatio === firstFrameRatio) warnings.push('视频画幅跟随首帧图片。');
  if (enableAudio) warnings.push('音频由所选模型生成，最终效果以云端结果为准。');
  // A count of 0 is still shown; only a missing one is left out.
  if (completionTokens !== undefined) warnings.push(`本次按实际用量结算：${completionTokens} completion tokens。`);
  return warnings;
}
