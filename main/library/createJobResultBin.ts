import type {
  CloudResultReference,
  GenerationJob,
  HistoryResultRequest,
  ImageGenerationJob,
  JobResultDeletion,
  TrashedJobResult,
  TrashedResultChange,
  TrashedResultRequest,
  VideoGenerationJob,
} from '../../shared/records/generation.ts';
import { addTrashMark, deleteJob, findJob, removeTrashMark, updateJob } from './jobRows.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { activeIndexForRestore, resultOriginalIndexForTrash } from './resultPositions.ts';

/**
 * The recycle bin for single image results, inside their job. A job that loses its last result goes into the bin for
 * whole jobs; both changes reach the file in one write.
 */
export function createJobResultBin(store: LibraryStore) {
  function findTrashed(userId: string, { jobId, resultId }: TrashedResultRequest) {
    const job = findJob(store, jobId, userId);
    if (job?.mediaType !== 'image') return {};
    return { job, entry: job.trashedResults?.find((entry) => entry.resultId === resultId) };
  }

  /** Also gives a job its owner that was claimed without one. */
  function save<Job extends GenerationJob>(job: Job, userId: string, updatedAt = new Date().toISOString()): Job {
    const updatedJob = { ...job, userId, updatedAt };
    updateJob(store, updatedJob);
    return updatedJob;
  }

  async function deleteImageResult(
    userId: string,
    job: ImageGenerationJob,
    { resultId, resultPath }: HistoryResultRequest,
    cloudReference: Partial<CloudResultReference> | undefined,
  ): Promise<JobResultDeletion> {
    const isMeant = (result: { resultId: string; imagePath: string }): boolean =>
      resultId ? result.resultId === resultId : result.imagePath === resultPath;
    const { results, trashedResults = [] } = job;
    const index = results.findIndex(isMeant);
    const result = results[index];
    if (!result) {
      const trashedResult = trashedResults.find((entry) => isMeant(entry.result));
      return { removed: false, movedToTrash: results.length === 0, job, ...(trashedResult && { trashedResult }) };
    }
    const isLast = results.length === 1;
    const deletedAt = new Date().toISOString();
    const trashedResult: TrashedJobResult = {
      resultId: result.resultId,
      result,
      originalIndex: resultOriginalIndexForTrash(index, trashedResults),
      deletedAt,
      ...(isLast && { autoTrashedJob: true }),
      ...cloudReference,
    };
    const remaining = {
      ...job,
      results: results.toSpliced(index, 1),
      trashedResults: [...trashedResults, trashedResult],
    };
    const updatedJob = save(remaining, userId, deletedAt);
    if (isLast) addTrashMark(store, job.id, userId);
    await store.persist();
    return { removed: true, movedToTrash: isLast, job: updatedJob, trashedResult };
  }

  async function deleteVideoResult(
    userId: string,
    job: VideoGenerationJob,
    resultPath: string,
  ): Promise<JobResultDeletion> {
    const results = job.results.filter((result) => result.videoPath !== resultPath);
    if (results.length === job.results.length) return { removed: false, movedToTrash: false, job };
    const updatedJob = save({ ...job, results }, userId);
    const isEmpty = results.length === 0;
    if (isEmpty) addTrashMark(store, job.id, userId);
    await store.persist();
    return { removed: true, movedToTrash: isEmpty, job: updatedJob };
  }

  return {
    async deleteJobResult(
      userId: string,
      request: HistoryResultRequest,
      cloudReference?: Partial<CloudResultReference>,
    ): Promise<JobResultDeletion> {
      const job = findJob(store, request.jobId, userId);
      if (!job) return { removed: false, movedToTrash: false };
      const resultPath = request.resultPath.trim();
      if (!resultPath) throw new Error('结果路径不能为空。');
      // A job from before there were videos says that it is of images.
      const isVideo = job.mediaType === 'video' || request.mediaType === 'video';
      if (isVideo) return deleteVideoResult(userId, job as VideoGenerationJob, resultPath);
      return deleteImageResult(userId, job, { ...request, resultPath }, cloudReference);
    },

    getTrashedJobResult: (userId: string, request: TrashedResultRequest): TrashedJobResult | null =>
      findTrashed(userId, request).entry ?? null,

    async updateTrashedJobResultCloudState(
      userId: string,
      request: TrashedResultRequest,
      patch: Partial<CloudResultReference>,
    ): Promise<TrashedJobResult | null> {
      const { job, entry } = findTrashed(userId, request);
      if (!entry) return null;
      const updatedEntry = { ...entry, ...patch };
      const trashedResults = job.trashedResults?.map((other) => (other === entry ? updatedEntry : other));
      save({ ...job, trashedResults }, userId);
      await store.persist();
      return updatedEntry;
    },

    /**
     * Back to its former place, with the path where its picture lies now, if that is another one. A job that went into the
     * bin with its last result comes out again.
     */
    async restoreJobResult(
      userId: string,
      request: TrashedResultRequest,
      imagePath?: string,
    ): Promise<TrashedResultChange> {
      const { job, entry } = findTrashed(userId, request);
      if (!entry) return { changed: false, ...(job && { job }) };
      const { trashedResults = [] } = job;
      // The result that took the job along may have been deleted for good.
      const comesOut = job.results.length === 0 || trashedResults.some(({ autoTrashedJob }) => autoTrashedJob);
      // Without the marks, a job that the user bins later by hand stays there.
      const remaining = trashedResults
        .filter((other) => other !== entry)
        .map((other) => (comesOut ? { ...other, autoTrashedJob: undefined } : other));
      const index = activeIndexForRestore(entry.originalIndex, remaining, job.results.length);
      const results = job.results.toSpliced(index, 0, { ...entry.result, ...(imagePath && { imagePath }) });
      const updatedJob = save(withTrashedResults({ ...job, results }, remaining), userId);
      if (comesOut) removeTrashMark(store, job.id, userId);
      await store.persist();
      return { changed: true, job: updatedJob, trashedResult: entry };
    },

    /** Takes the record away; the files are the caller's. The job goes with its last result. */
    async deleteJobResultForever(userId: string, request: TrashedResultRequest): Promise<TrashedResultChange> {
      const { job, entry } = findTrashed(userId, request);
      if (!entry) return { changed: false, ...(job && { job }) };
      const remaining = (job.trashedResults ?? []).filter((other) => other !== entry);
      if (job.results.length === 0 && remaining.length === 0) {
        deleteJob(store, job.id, userId);
        await store.persist();
        return { changed: true, trashedResult: entry };
      }
      // The places behind it move up, or the others would come back one too far.
      const moved = remaining.map((other) =>
        other.originalIndex > entry.originalIndex ? { ...other, originalIndex: other.originalIndex - 1 } : other,
      );
      const updatedJob = save(withTrashedResults(job, moved), userId);
      await store.persist();
      return { changed: true, job: updatedJob, trashedResult: entry };
    },
  };
}

/** An empty list is left out. */
function withTrashedResults(job: ImageGenerationJob, entries: TrashedJobResult[]): ImageGenerationJob {
  const { trashedResults: _, ...activeJob } = job;
  return entries.length > 0 ? { ...activeJob, trashedResults: entries } : activeJob;
}
