import type {
  CloudResultReference,
  GenerationJob,
  HistoryResultRequest,
  ImageGenerationResult,
  PermanentResultDeletion,
  TrashedResultRequest,
} from '../../shared/records/generation.ts';
import type { CloudWork } from '../CloudWork.ts';
import type { AppDatabase } from '../services/AppDatabase.ts';
import type { BackendClient } from '../services/BackendClient.ts';
import { collectJobResultFiles } from '../services/library/collectJobResultFiles.ts';
import { removeManagedResultFile } from '../services/library/removeManagedResultFile.ts';
import { getErrorMessage } from '../utils/getErrorMessage.ts';
import { hashFileIfPresent } from '../utils/hashFileIfPresent.ts';
import type { IpcHandlers } from './IpcHandlers.ts';

export interface HistoryDependencies {
  userDataPath: string;
  database: AppDatabase;
  backendClient: Pick<
    BackendClient,
    | 'trashCloudLibraryResultAsset'
    | 'restoreCloudLibraryResultAsset'
    | 'purgeCloudLibraryResultAsset'
    | 'purgeCloudLibraryItem'
  >;
  cloudWork: Pick<CloudWork, 'queueCloudLibrarySync' | 'resumePendingCloudJobs'>;
}

/**
 * The user's works and their recycle bin. What disappears for good disappears from the cloud first, so that a failure
 * always leaves the entry in the bin for another try.
 */
export function createHistoryHandlers({
  userDataPath,
  database,
  backendClient,
  cloudWork,
}: HistoryDependencies): IpcHandlers<'history'> {
  const getCloudEntity = (userId: string, jobId: string) => database.getCloudSyncEntity(userId, 'history_job', jobId);

  async function recordCloudItemRevision(userId: string, jobId: string, revision: number): Promise<void> {
    const entity = getCloudEntity(userId, jobId);
    if (!entity || !Number.isInteger(revision) || revision < 1) return;
    await database.upsertCloudSyncEntity({ ...entity, revision, error: undefined });
  }

  /** Moves the cloud's copy into the cloud's bin. Never fails: the outcome is kept with the result. */
  async function trashCloudResult(
    userId: string,
    job: GenerationJob,
    result: ImageGenerationResult,
  ): Promise<CloudResultReference> {
    const entity = getCloudEntity(userId, job.id);
    const cloudItemId = entity?.cloudItemId ?? job.remoteJobId;
    if (!cloudItemId) return { cloudState: 'not-synced' };
    const sha256 = await hashFileIfPresent(result.imagePath);
    if (!sha256) {
      const cloudError = '无法读取本地图片校验值，云端文件尚未移入回收站。';
      return { cloudItemId, cloudState: 'failed', cloudError };
    }
    const assetId = entity?.assetRefs.find((asset) => asset.sha256 === sha256)?.id;
    try {
      const receipt = await backendClient.trashCloudLibraryResultAsset(cloudItemId, result.resultId, {
        assetId,
        sha256,
      });
      await recordCloudItemRevision(userId, job.id, receipt.itemRevision);
      const cloudState = receipt.status === 'missing' ? 'not-synced' : 'trashed';
      return { cloudItemId, cloudAssetId: receipt.assetId ?? assetId, sha256, cloudState };
    } catch (error) {
      return { cloudItemId, cloudAssetId: assetId, sha256, cloudState: 'failed', cloudError: getErrorMessage(error) };
    }
  }

  async function keepCloudFailure(userId: string, request: TrashedResultRequest, error: unknown): Promise<never> {
    const cloudError = getErrorMessage(error);
    await database.updateTrashedJobResultCloudState(userId, request, { cloudState: 'failed', cloudError });
    throw error;
  }

  async function deleteResultForever(userId: string, request: TrashedResultRequest): Promise<PermanentResultDeletion> {
    const entry = database.getTrashedJobResult(userId, request);
    if (!entry) return { changed: false };
    const job = database.getJobForUser(request.jobId, userId);
    const isLastOfJob = job?.mediaType === 'image' && job.results.length === 0 && job.trashedResults?.length === 1;
    const cloudItemId = entry.cloudItemId ?? getCloudEntity(userId, request.jobId)?.cloudItemId;
    const { cloudAssetId } = entry;
    const sha256 = entry.sha256 ?? (await hashFileIfPresent(entry.result.imagePath));

    if (cloudItemId) {
      if (!cloudAssetId && !sha256) throw new Error('缺少云端文件校验信息，已保留回收站记录，请稍后重试。');
      try {
        const file = { assetId: cloudAssetId, sha256 };
        const receipt = await backendClient.purgeCloudLibraryResultAsset(cloudItemId, entry.resultId, file);
        if (receipt.status !== 'purged') {
          throw new Error('云端未确认图片已永久删除，已保留回收站记录，请稍后重试。');
        }
        await recordCloudItemRevision(userId, request.jobId, receipt.itemRevision);
        if (isLastOfJob) await backendClient.purgeCloudLibraryItem(cloudItemId);
      } catch (error) {
        return keepCloudFailure(userId, request, error);
      }
    }

    await database.removeAssetReferences(userId, entry.result.imagePath);
    const localFileDeleted = await removeManagedResultFile(entry.result.imagePath, userDataPath);
    const change = await database.deleteJobResultForever(userId, request);
    if (!change.job) await database.deleteCloudSyncEntity(userId, 'history_job', request.jobId);
    return { ...change, cloudDeleted: true, localFileDeleted };
  }

  function findActiveResult(userId: string, request: HistoryResultRequest) {
    const job = database.getJobForUser(request.jobId, userId);
    if (job?.mediaType !== 'image' || request.mediaType === 'video') return undefined;
    const result = job.results.find((candidate) =>
      request.resultId ? candidate.resultId === request.resultId : candidate.imagePath === request.resultPath,
    );
    return result && { job, result };
  }

  return {
    'history:list': async ({ userId }) => {
      await database.claimUnownedJobs(userId);
      const jobs = database.listJobs(userId);
      cloudWork.resumePendingCloudJobs(userId);
      return jobs;
    },
    'history:list-trash': async ({ userId }) => {
      await database.claimUnownedJobs(userId);
      return database.listTrashedJobs(userId);
    },
    'history:trash': async ({ userId }, jobId) => {
      await database.trashJob(jobId, userId);
      cloudWork.queueCloudLibrarySync();
    },
    'history:restore': async ({ userId }, jobId) => {
      await database.restoreJob(jobId, userId);
      cloudWork.queueCloudLibrarySync();
    },
    'history:delete-forever': async ({ userId }, jobId) => {
      const job = database.getJobForUser(jobId, userId);
      const cloudItemId = getCloudEntity(userId, jobId)?.cloudItemId ?? job?.remoteJobId;
      if (cloudItemId) await backendClient.purgeCloudLibraryItem(cloudItemId);
      for (const { filePath } of job ? collectJobResultFiles(job) : []) {
        await database.removeAssetReferences(userId, filePath);
        await removeManagedResultFile(filePath, userDataPath);
      }
      await database.deleteJobForever(jobId, userId);
      await database.deleteCloudSyncEntity(userId, 'history_job', jobId);
      cloudWork.queueCloudLibrarySync();
    },
    'history:delete-result': async ({ userId }, request) => {
      const found = findActiveResult(userId, request);
      const reference = found && (await trashCloudResult(userId, found.job, found.result));
      const deletion = await database.deleteJobResult(userId, request, reference);
      cloudWork.queueCloudLibrarySync();
      return deletion;
    },
    'history:restore-result': async ({ userId }, request) => {
      const entry = database.getTrashedJobResult(userId, request);
      if (!entry) return { changed: false };
      const { cloudItemId, cloudAssetId, sha256 } = entry;
      if (cloudItemId && (cloudAssetId || sha256)) {
        try {
          const file = { assetId: cloudAssetId, sha256 };
          const receipt = await backendClient.restoreCloudLibraryResultAsset(cloudItemId, entry.resultId, file);
          await recordCloudItemRevision(userId, request.jobId, receipt.itemRevision);
        } catch (error) {
          return keepCloudFailure(userId, request, error);
        }
      }
      const change = await database.restoreJobResult(userId, request);
      cloudWork.queueCloudLibrarySync();
      return change;
    },
    'history:delete-result-forever': async ({ userId }, request) => {
      const deletion = await deleteResultForever(userId, request);
      if (deletion.changed) cloudWork.queueCloudLibrarySync();
      return deletion;
    },
  };
}
