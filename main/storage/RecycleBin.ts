import { readFile } from 'node:fs/promises';
import { detectImageMimeType } from '../../shared/imageFileValidation.ts';
import type {
  CloudResultReference,
  GenerationJob,
  HistoryResultRequest,
  ImageGenerationResult,
  JobResultDeletion,
  PermanentResultDeletion,
  TrashedGenerationJob,
  TrashedJobResult,
  TrashedResultChange,
  TrashedResultRequest,
} from '../../shared/records/generation.ts';
import type { CloudSyncEntity } from '../../shared/records/library.ts';
import { isLocalOnlyPath } from '../../shared/localOnlyPaths.ts';
import { withTimeLimit } from '../../shared/withTimeLimit.ts';
import { getErrorMessage } from '../../shared/node/getErrorMessage.ts';
import { isCanvasPicture } from '../files/canvasAssetNames.ts';
import type { CanvasAssetService } from '../canvas/assets/CanvasAssetService.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';
import type { CloudResultAssetReference } from '../cloud/cloudLibraryRecords.ts';
import type { CloudLibrarySyncService } from '../sync/CloudLibrarySyncService.ts';
import { collectJobResultFiles } from '../library/collectJobResultFiles.ts';
import { removeManagedResultFile } from '../library/removeManagedResultFile.ts';
import { isOwnFile } from '../files/ownFiles.ts';

/** So long a cloud that does not answer may keep a result from leaving the screen, in milliseconds. */
const trashLimit = 5000;

type CloudLibrary = Pick<
  BackendClient,
  | 'trashCloudLibraryResultAsset'
  | 'restoreCloudLibraryResultAsset'
  | 'purgeCloudLibraryResultAsset'
  | 'purgeCloudLibraryItem'
>;

type CloudFiles = Pick<
  CloudLibrarySyncService,
  'findFile' | 'findWork' | 'hasFile' | 'findDigest' | 'ensureCachedAsset'
> &
  Partial<Pick<CloudLibrarySyncService, 'whileAtRest'>>;

/**
 * What a user throws away, here and in the cloud. What returns or disappears for good does so in the cloud first, so
 * that a failure always leaves the entry in the bin for another try.
 */
export class RecycleBin {
  readonly #userDataPath: string;
  readonly #database: AppDatabase;
  readonly #cloudLibrary: CloudLibrary;
  readonly #cloudFiles: CloudFiles;
  readonly #canvasAssets: Pick<CanvasAssetService, 'saveManagedBytes'>;

  constructor(
    userDataPath: string,
    database: AppDatabase,
    cloudLibrary: CloudLibrary,
    cloudFiles: CloudFiles,
    canvasAssets: Pick<CanvasAssetService, 'saveManagedBytes'>,
  ) {
    this.#userDataPath = userDataPath;
    this.#database = database;
    this.#cloudLibrary = cloudLibrary;
    this.#cloudFiles = cloudFiles;
    this.#canvasAssets = canvasAssets;
  }

  /** With the pictures that are here of results that were thrown away on another computer. */
  listTrash(userId: string): Promise<TrashedGenerationJob[]> {
    const locate = async (job: TrashedGenerationJob): Promise<TrashedGenerationJob> => {
      if (job.mediaType !== 'image' || !job.trashedResults) return job;
      return { ...job, trashedResults: await Promise.all(job.trashedResults.map((entry) => this.#locate(entry))) };
    };
    return Promise.all(this.#database.listTrashedJobs(userId).map(locate));
  }

  async trashResult(userId: string, request: HistoryResultRequest): Promise<JobResultDeletion> {
    const found = this.#findActiveResult(userId, request);
    const reference = found && (await this.trashCloudResult(userId, found.job, found.result));
    return this.#database.deleteJobResult(userId, request, reference);
  }

  async restoreResult(userId: string, request: TrashedResultRequest): Promise<TrashedResultChange> {
    const entry = this.#database.getTrashedJobResult(userId, request);
    if (!entry) return { changed: false };
    const { cloudItemId, cloudAssetId: assetId, sha256 } = entry;
    if (cloudItemId && (assetId || sha256)) {
      try {
        const file = { assetId, sha256 };
        const receipt = await this.#cloudLibrary.restoreCloudLibraryResultAsset(cloudItemId, entry.resultId, file);
        await this.recordCloudItemRevision(userId, request.jobId, receipt.itemRevision);
      } catch (error) {
        return this.#keepCloudFailure(userId, request, error);
      }
    }
    return this.#database.restoreJobResult(userId, request, await this.#fetchPicture(userId, entry));
  }

  /** A result that is not in the bin yet goes there first, and stays there when this fails. */
  deleteResultForever(userId: string, request: TrashedResultRequest): Promise<PermanentResultDeletion> {
    return this.#whileAtRest(request.jobId, () => this.#purgeResult(userId, request));
  }

  /** As `deleteResultForever` for a whole job. */
  deleteJobForever(userId: string, jobId: string): Promise<void> {
    return this.#whileAtRest(jobId, () => this.#purgeJob(userId, jobId));
  }

  #whileAtRest<Result>(jobId: string, change: () => Promise<Result>): Promise<Result> {
    return this.#cloudFiles.whileAtRest?.(jobId, change) ?? change();
  }

  async #purgeResult(userId: string, request: TrashedResultRequest): Promise<PermanentResultDeletion> {
    const active = this.#findActiveResult(userId, { ...request, resultPath: '' });
    if (active) await this.trashResult(userId, { ...request, resultPath: active.result.imagePath });
    const entry = this.#database.getTrashedJobResult(userId, request);
    if (!entry) return { changed: false };
    const job = this.#database.getJobForUser(request.jobId, userId);
    const isLastOfJob = job?.mediaType === 'image' && job.results.length === 0 && job.trashedResults?.length === 1;
    const cloudItemId = entry.cloudItemId ?? this.#getCloudEntity(userId, request.jobId)?.cloudItemId;
    const { cloudAssetId: assetId, result } = entry;
    const sha256 = entry.sha256 ?? (await this.#cloudFiles.findDigest(result.imagePath));

    if (cloudItemId) {
      // What was thrown away before its job was synchronised has never been in the cloud.
      const isKnown = Boolean(assetId ?? sha256);
      if (!isKnown && entry.cloudState !== 'not-synced') {
        throw new Error('缺少云端文件校验信息，已保留回收站记录，请稍后重试。');
      }
      try {
        if (isKnown) await this.#purgeCloudResult(userId, request, cloudItemId, { assetId, sha256 });
        if (isLastOfJob) await this.#cloudLibrary.purgeCloudLibraryItem(cloudItemId);
      } catch (error) {
        return this.#keepCloudFailure(userId, request, error);
      }
    }

    const localFileDeleted = await this.#deleteFile(userId, request.jobId, this.#findOwnFile(userId, entry));
    // A sync may have brought it back meanwhile.
    await this.#database.deleteJobResult(userId, { ...request, resultPath: result.imagePath });
    const change = await this.#database.deleteJobResultForever(userId, request);
    if (!change.job) await this.#database.deleteCloudSyncEntity(userId, 'history_job', request.jobId);
    return { ...change, cloudDeleted: true, localFileDeleted };
  }

  async #purgeJob(userId: string, jobId: string): Promise<void> {
    await this.#database.trashJob(jobId, userId);
    const job = this.#database.getJobForUser(jobId, userId);
    const cloudItemId = this.#getCloudEntity(userId, jobId)?.cloudItemId ?? job?.remoteJobId;
    if (cloudItemId) await this.#cloudLibrary.purgeCloudLibraryItem(cloudItemId);
    for (const { filePath } of job ? collectJobResultFiles(job) : []) await this.#deleteFile(userId, jobId, filePath);
    await this.#database.deleteJobForever(jobId, userId);
    await this.#database.deleteCloudSyncEntity(userId, 'history_job', jobId);
  }

  /** Moves the cloud's copy into the cloud's bin. Never fails: the outcome is kept with the result. */
  async trashCloudResult(
    userId: string,
    job: GenerationJob,
    result: ImageGenerationResult,
  ): Promise<CloudResultReference> {
    const entity = this.#getCloudEntity(userId, job.id);
    const cloudItemId = entity?.cloudItemId ?? job.remoteJobId;
    if (!cloudItemId) return { cloudState: 'not-synced' };
    const sha256 = await this.#cloudFiles.findDigest(result.imagePath);
    if (!sha256) {
      const cloudError = '无法读取本地图片校验值，云端文件尚未移入回收站。';
      return { cloudItemId, cloudState: 'failed', cloudError };
    }
    const assetId = entity?.assetRefs.find((asset) => asset.sha256 === sha256)?.id;
    try {
      const file = { assetId, sha256 };
      const receipt = await withTimeLimit(trashLimit, new Error('请求超时，请稍后重试。'), () =>
        this.#cloudLibrary.trashCloudLibraryResultAsset(cloudItemId, result.resultId, file),
      );
      await this.recordCloudItemRevision(userId, job.id, receipt.itemRevision);
      const cloudState = receipt.status === 'missing' ? 'not-synced' : 'trashed';
      return { cloudItemId, cloudAssetId: receipt.assetId ?? assetId, sha256, cloudState };
    } catch (error) {
      return { cloudItemId, cloudAssetId: assetId, sha256, cloudState: 'failed', cloudError: getErrorMessage(error) };
    }
  }

  /** Keeps the next synchronisation from taking our own change for somebody else's. */
  async recordCloudItemRevision(userId: string, jobId: string, revision: number): Promise<void> {
    const entity = this.#getCloudEntity(userId, jobId);
    if (!entity || !Number.isInteger(revision) || revision < 1) return;
    await this.#database.upsertCloudSyncEntity({ ...entity, revision, error: undefined });
  }

  #getCloudEntity(userId: string, jobId: string): CloudSyncEntity | null {
    return this.#database.getCloudSyncEntity(userId, 'history_job', jobId);
  }

  #findActiveResult(userId: string, { jobId, resultId, resultPath, mediaType }: HistoryResultRequest) {
    const job = this.#database.getJobForUser(jobId, userId);
    if (job?.mediaType !== 'image' || mediaType === 'video') return undefined;
    const result = job.results.find((candidate) =>
      resultId ? candidate.resultId === resultId : candidate.imagePath === resultPath,
    );
    return result && { job, result };
  }

  async #keepCloudFailure(userId: string, request: TrashedResultRequest, error: unknown): Promise<never> {
    const cloudError = getErrorMessage(error);
    await this.#database.updateTrashedJobResultCloudState(userId, request, { cloudState: 'failed', cloudError });
    throw error;
  }

  async #locate(entry: TrashedJobResult): Promise<TrashedJobResult> {
    const { result, sha256 } = entry;
    const imagePath = sha256 && isLocalOnlyPath(result.imagePath) && (await this.#cloudFiles.findFile(sha256));
    return imagePath ? { ...entry, result: { ...result, imagePath } } : entry;
  }

  /** Other files here may hold the same picture. A workflow's input is its own, and stays. */
  #findOwnFile(userId: string, { result, sha256 }: TrashedJobResult): string {
    const work = isLocalOnlyPath(result.imagePath) && sha256 && this.#cloudFiles.findWork(userId, sha256);
    return work || result.imagePath;
  }

  /**
   * For a result that was thrown away on another computer, or whose file has vanished here. Without a file it keeps its
   * name, and the sync brings it.
   */
  async #fetchPicture(userId: string, entry: TrashedJobResult): Promise<string | undefined> {
    const { cloudItemId, cloudAssetId: id, sha256 } = entry;
    if (!cloudItemId || !id || !sha256) return undefined;
    const asset = { id, sha256, role: `content-${sha256}`, status: 'ready' } as const;
    const own = this.#findOwnFile(userId, entry);
    if (await this.#cloudFiles.hasFile(own, sha256)) return own;
    return this.#cloudFiles.ensureCachedAsset(userId, cloudItemId, asset).catch(() => undefined);
  }

  async #purgeCloudResult(
    userId: string,
    { jobId, resultId }: TrashedResultRequest,
    cloudItemId: string,
    file: CloudResultAssetReference,
  ): Promise<void> {
    const receipt = await this.#cloudLibrary.purgeCloudLibraryResultAsset(cloudItemId, resultId, file);
    if (receipt.status !== 'purged') {
      throw new Error('云端未确认图片已永久删除，已保留回收站记录，请稍后重试。');
    }
    await this.recordCloudItemRevision(userId, jobId, receipt.itemRevision);
  }

  /** Whatever shows the file lets go of it first. One that another work has too stays, with all that shows it. */
  async #deleteFile(userId: string, jobId: string, filePath: string): Promise<boolean> {
    // The name of a file on another computer can be that of any picture.
    if (isLocalOnlyPath(filePath) || isCanvasPicture(filePath)) return false;
    if (this.#database.isNamedByOtherJob(userId, jobId, filePath)) return false;
    const isOwn = await isOwnFile(this.#userDataPath, filePath);
    if (!(await this.#keepForRetouching(userId, filePath, isOwn))) return false;
    await this.#database.removeAssetReferences(userId, filePath);
    return isOwn && removeManagedResultFile(filePath, this.#userDataPath);
  }

  /**
   * A retouched picture is a work of its own: its project goes on with a copy. False when there is nothing to copy; the
   * sync may still bring it back.
   */
  async #keepForRetouching(userId: string, filePath: string, mayCopy: boolean): Promise<boolean> {
    const projectIds = this.#database.listRetouchProjectsOf(userId, filePath);
    if (projectIds.length === 0) return true;
    if (!mayCopy) return false;
    const sha256 = await this.#cloudFiles.findDigest(filePath);
    if (!sha256 || !(await this.#cloudFiles.hasFile(filePath, sha256))) return false;
    const bytes = await readFile(filePath);
    const mimeType = detectImageMimeType(bytes);
    if (!mimeType) return false;
    for (const projectId of projectIds) {
      const { imagePath } = await this.#canvasAssets.saveManagedBytes(projectId, bytes, mimeType);
      await this.#database.replaceRetouchedPicture(projectId, filePath, imagePath);
    }
    return true;
  }
}
