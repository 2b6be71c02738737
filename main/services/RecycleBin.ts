/*
 * Moves image results into the bin, back out of it or away for good, and keeps the local library
 * and the cloud in step. The local record is looked up first, and the cloud is called when an item
 * id is known for it. A cloud file is named by its asset id, its SHA-256 or both. After a
 * successful change to a result, the item's new revision goes into the local sync record. Throwing
 * away tolerates a cloud failure; restoring and permanent deletion stop at it.
 */
import type {
  CloudResultReference,
  GenerationJob,
  HistoryResultRequest,
  ImageGenerationResult,
  JobResultDeletion,
  PermanentResultDeletion,
  TrashedResultChange,
  TrashedResultRequest,
} from '../../shared/records/generation.ts';
import type { CloudSyncEntity } from '../../shared/records/library.ts';
import { withTimeLimit } from '../../shared/withTimeLimit.ts';
import { getErrorMessage } from '../utils/getErrorMessage.ts';
import { hashFileIfPresent } from '../utils/hashFileIfPresent.ts';
import type { AppDatabase } from './AppDatabase.ts';
import type { BackendClient } from './BackendClient.ts';
import { collectJobResultFiles } from './library/collectJobResultFiles.ts';
import { removeManagedResultFile } from './library/removeManagedResultFile.ts';

/** So long a cloud that does not answer may keep a result from leaving the screen, in milliseconds. */
const trashLimit = 5000;

type CloudLibrary = Pick<
  BackendClient,
  | 'trashCloudLibraryResultAsset'
  | 'restoreCloudLibraryResultAsset'
  | 'purgeCloudLibraryResultAsset'
  | 'purgeCloudLibraryItem'
>;

/**
 * What a user throws away, here and in the cloud. What returns or disappears for good does so in the cloud first, so
 * that a failure always leaves the entry in the bin for another try.
 */
export class RecycleBin {
  readonly #userDataPath: string;
  readonly #database: AppDatabase;
  readonly #cloudLibrary: CloudLibrary;

  constructor(userDataPath: string, database: AppDatabase, cloudLibrary: CloudLibrary) {
    this.#userDataPath = userDataPath;
    this.#database = database;
    this.#cloudLibrary = cloudLibrary;
  }

  async trashResult(userId: string, request: HistoryResultRequest): Promise<JobResultDeletion> {
    const found = this.#findActiveResult(userId, request);
    // The cloud is asked first so that its outcome can be stored with the bin entry. For a video
    // or an unknown result there is no reference, and the local deletion still runs.
    const reference = found && (await this.trashCloudResult(userId, found.job, found.result));
    return this.#database.deleteJobResult(userId, request, reference);
  }

  async restoreResult(userId: string, request: TrashedResultRequest): Promise<TrashedResultChange> {
    const entry = this.#database.getTrashedJobResult(userId, request);
    if (!entry) return { changed: false };
    const { cloudItemId, cloudAssetId: assetId, sha256 } = entry;
    // With no item id, or with neither asset id nor checksum, the cloud cannot be told which file
    // is meant, so the result returns locally only.
    if (cloudItemId && (assetId || sha256)) {
      try {
        const file = { assetId, sha256 };
        const receipt = await this.#cloudLibrary.restoreCloudLibraryResultAsset(cloudItemId, entry.resultId, file);
        // Stands inside the try: if the revision cannot be saved, the entry stays in the bin as
        // well.
        await this.recordCloudItemRevision(userId, request.jobId, receipt.itemRevision);
      } catch (error) {
        // This call throws in every case, so the local restore below is not reached after a
        // failure.
        return this.#keepCloudFailure(userId, request, error);
      }
    }
    return this.#database.restoreJobResult(userId, request);
  }

  async deleteResultForever(userId: string, request: TrashedResultRequest): Promise<PermanentResultDeletion> {
    const entry = this.#database.getTrashedJobResult(userId, request);
    if (!entry) return { changed: false };
    const job = this.#database.getJobForUser(request.jobId, userId);
    // Worked out before anything is deleted, while this entry still counts among the trashed ones.
    // No active and one trashed result means it is the last; one active and one trashed means it
    // is not.
    const isLastOfJob = job?.mediaType === 'image' && job.results.length === 0 && job.trashedResults?.length === 1;
    // The sync record fills in for an entry that was stored without an item id.
    const cloudItemId = entry.cloudItemId ?? this.#getCloudEntity(userId, request.jobId)?.cloudItemId;
    const { cloudAssetId: assetId, result } = entry;
    // A missing checksum has to be computed now, because the file is gone further down.
    const sha256 = entry.sha256 ?? (await hashFileIfPresent(result.imagePath));

    if (cloudItemId) {
      // Thrown outside the try, so the entry keeps its present cloud state.
      if (!assetId && !sha256) throw new Error('缺少云端文件校验信息，已保留回收站记录，请稍后重试。');
      try {
        const file = { assetId, sha256 };
        const receipt = await this.#cloudLibrary.purgeCloudLibraryResultAsset(cloudItemId, entry.resultId, file);
        // Any other status counts as a failure: the catch below records it, and file and entry
        // stay.
        if (receipt.status !== 'purged') {
          throw new Error('云端未确认图片已永久删除，已保留回收站记录，请稍后重试。');
        }
        await this.recordCloudItemRevision(userId, request.jobId, receipt.itemRevision);
        // Once its last image is purged, the item itself is removed too. Other results would still
        // need it.
        if (isLastOfJob) await this.#cloudLibrary.purgeCloudLibraryItem(cloudItemId);
      } catch (error) {
        return this.#keepCloudFailure(userId, request, error);
      }
    }

    // A file that could not be removed does not stop the record from going; the caller learns of
    // it through localFileDeleted.
    const localFileDeleted = await this.#deleteFile(userId, result.imagePath);
    const change = await this.#database.deleteJobResultForever(userId, request);
    // No job in the answer means the job went with its last result, so its sync record has no
    // further use.
    if (!change.job) await this.#database.deleteCloudSyncEntity(userId, 'history_job', request.jobId);
    // cloudDeleted is also true when there was no cloud item to purge.
    return { ...change, cloudDeleted: true, localFileDeleted };
  }

  async deleteJobForever(userId: string, jobId: string): Promise<void> {
    const job = this.#database.getJobForUser(jobId, userId);
    // The sync record's id comes first, the job's remote id second. The sync record can supply it
    // even when the job is already missing locally.
    const cloudItemId = this.#getCloudEntity(userId, jobId)?.cloudItemId ?? job?.remoteJobId;
    if (cloudItemId) await this.#cloudLibrary.purgeCloudLibraryItem(cloudItemId);
    // The paths come from the job, so the files go before its record does. If the cloud call above
    // throws, none of this runs.
    for (const { filePath } of job ? collectJobResultFiles(job) : []) await this.#deleteFile(userId, filePath);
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
    const sha256 = await hashFileIfPresent(result.imagePath);
    if (!sha256) {
      const cloudError = '无法读取本地图片校验值，云端文件尚未移入回收站。';
      return { cloudItemId, cloudState: 'failed', cloudError };
    }
    // Finds the asset by content. Without a match the id stays undefined and the checksum alone
    // names the file.
    const assetId = entity?.assetRefs.find((asset) => asset.sha256 === sha256)?.id;
    try {
      const file = { assetId, sha256 };
      // When 5000 ms pass without an answer, this rejects and the catch below turns it into a
      // failed state, so the local deletion can go ahead.
      const receipt = await withTimeLimit(trashLimit, new Error('请求超时，请稍后重试。'), () =>
        this.#cloudLibrary.trashCloudLibraryResultAsset(cloudItemId, result.resultId, file),
      );
      await this.recordCloudItemRevision(userId, job.id, receipt.itemRevision);
      // "missing" means the cloud has no such file, so there is nothing there to restore or purge
      // later.
      const cloudState = receipt.status === 'missing' ? 'not-synced' : 'trashed';
      return { cloudItemId, cloudAssetId: receipt.assetId ?? assetId, sha256, cloudState };
    } catch (error) {
      // Ids and checksum are kept despite the failure, so a later restore or purge can still name
      // the file.
      return { cloudItemId, cloudAssetId: assetId, sha256, cloudState: 'failed', cloudError: getErrorMessage(error) };
    }
  }

  /** Keeps the next synchronisation from taking our own change for somebody else's. */
  async recordCloudItemRevision(userId: string, jobId: string, revision: number): Promise<void> {
    const entity = this.#getCloudEntity(userId, jobId);
    // Revisions start at 1: 0, 1.5 and NaN are ignored, as is a job without a sync record.
    if (!entity || !Number.isInteger(revision) || revision < 1) return;
    // Also clears an earlier sync error, since the cloud has just accepted a change.
    await this.#database.upsertCloudSyncEntity({ ...entity, revision, error: undefined });
  }

  #getCloudEntity(userId: string, jobId: string): CloudSyncEntity | null {
    return this.#database.getCloudSyncEntity(userId, 'history_job', jobId);
  }

  #findActiveResult(userId: string, { jobId, resultId, resultPath, mediaType }: HistoryResultRequest) {
    const job = this.#database.getJobForUser(jobId, userId);
    if (job?.mediaType !== 'image' || mediaType === 'video') return undefined;
    // A result id decides when there is one; the path is compared only without it.
    const result = job.results.find((candidate) =>
      resultId ? candidate.resultId === resultId : candidate.imagePath === resultPath,
    );
    return result && { job, result };
  }

  /**
   * Notes the failure on the bin entry and then throws the same error again. The never type lets
   * callers return it from any result type.
   */
  async #keepCloudFailure(userId: string, request: TrashedResultRequest, error: unknown): Promise<never> {
    const cloudError = getErrorMessage(error);
    await this.#database.updateTrashedJobResultCloudState(userId, request, { cloudState: 'failed', cloudError });
    throw error;
  }

  /** Whatever shows the file lets go of it first. */
  async #deleteFile(userId: string, filePath: string): Promise<boolean> {
    // Comes first so that no reference is left pointing at a deleted file.
    await this.#database.removeAssetReferences(userId, filePath);
    return removeManagedResultFile(filePath, this.#userDataPath);
  }
}
