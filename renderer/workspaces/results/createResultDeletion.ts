/*
 * Removes works from the page, from history or for good, in two stages. The request and confirm
 * functions for the dialog only put a target into deleteTarget in the store. Once the user has
 * chosen, confirmResultDeletion reads that target back and picks a path by scope, jobId, wholeJob
 * and permanentOnly. Its paths through the bridge refresh the page's records, and a completed
 * deletion clears the target, which closes the dialog. Errors on these paths meet in one catch
 * that shows a toast and throws them on.
 */
import type {
  GenerationJob,
  ImageGenerationResult,
  TrashedJobResult,
  VideoGenerationResult,
} from '../../../shared/records/generation.ts';
import type { DeleteResultChoice, DeleteResultTarget } from '../../works/dialogRequests.ts';
import type { ToastTone } from '../../ui/StatusToast.tsx';
import { errorMessage } from '../../utils/errorMessage.ts';
import { formatLocalTime } from '../../utils/formatLocalTime.ts';
import type { PageCore } from '../../page/createPageCore.ts';
import { imageModelDisplayName, presetName, videoModelDisplayName } from '../../works/displayNames.ts';
import { isImageJob, isVideoJob } from '../../works/jobRecords.ts';
import type { ImagePreviewRecord } from '../../works/previewRecords.ts';

export type ResultDeletion = ReturnType<typeof createResultDeletion>;

/** Takes works off the page, into the recycle bin, or away for good; the dialog asks how far to go. */
export function createResultDeletion({ store, bridge, notices: { showToast }, status: { refreshQuietly } }: PageCore) {
  const openDialog = (deleteTarget: DeleteResultTarget): void => store.set({ deleteTarget });

  function requestImageDeletion(
    result: ImageGenerationResult,
    jobId: string | undefined,
    historyOnly = false,
    closePreviewOnDelete = false,
  ): void {
    openDialog({
      mediaType: 'image',
      resultPath: result.imagePath,
      resultId: result.resultId,
      jobId,
      title: presetName(result.presetId),
      detail: historyOnly ? '' : '你可以只从本次结果移除，或将这张图片移入历史作品回收站。',
      historyOnly,
      closePreviewOnDelete,
    });
  }

  function requestVideoDeletion(result: VideoGenerationResult, jobId: string | undefined): void {
    openDialog({
      mediaType: 'video',
      resultPath: result.videoPath,
      jobId,
      title: videoModelDisplayName(result.providerId, result.modelId),
      detail: '删除后不会删除本地视频文件。你可以选择只从当前生成结果移除，或同时从历史作品中移除这条作品。',
    });
  }

  function requestHistoryImageDeletion({ jobId, resultId, filePath }: ImagePreviewRecord): void {
    // A preview holds ids and a path, so the full result is looked up first. The active job is
    // searched too, after the history, so a history entry with the same id wins. The path is
    // compared only when the preview has no resultId.
    const { historyJobs, activeImageJob } = store.get();
    const jobs = activeImageJob ? [...historyJobs, activeImageJob] : historyJobs;
    const job = jobs.filter(isImageJob).find(({ id }) => id === jobId);
    const result = job?.results.find((candidate) =>
      resultId ? candidate.resultId === resultId : candidate.imagePath === filePath,
    );
    // The two flags are historyOnly and closePreviewOnDelete; the second makes finishDeletion
    // clear the open preview.
    if (job && result) requestImageDeletion(result, job.id, true, true);
    else showToast('未找到该图片对应的历史记录，无法删除。', 'error');
  }

  // The id comes from the recycle bin's record. With permanentOnly but without wholeJob, the
  // confirmation ends in deleteForever, which throws when that id is missing.
  function requestPermanentImageDeletion(job: GenerationJob, { result, resultId }: TrashedJobResult): void {
    openDialog({
      mediaType: 'image',
      resultPath: result.imagePath,
      resultId,
      jobId: job.id,
      title: presetName(result.presetId),
      detail: '将清除云端文件、个人图库与画布引用，以及电脑中的受控生成文件。此操作无法恢复。',
      historyOnly: true,
      permanentOnly: true,
    });
  }

  // The fields that both whole-job dialogs share. No single result is meant here, so
  // deleteWholeJob sets resultPath itself for each result.
  function describeJob(job: GenerationJob): Pick<DeleteResultTarget, 'mediaType' | 'resultPath' | 'jobId' | 'title'> {
    const { providerId, modelId } = job.request;
    const model = (isVideoJob(job) ? videoModelDisplayName : imageModelDisplayName)(providerId, modelId);
    const time = formatLocalTime(job.createdAt);
    return {
      mediaType: isVideoJob(job) ? 'video' : 'image',
      resultPath: '',
      jobId: job.id,
      title: `${time} · ${model}`,
    };
  }

  function confirmHistoryJobTrash(jobId: string): void {
    const job = store.get().historyJobs.find(({ id }) => id === jobId);
    if (!job) {
      showToast('未找到该历史任务，无法删除。', 'warn');
      return;
    }
    const detail = '该任务会进入回收站，可在永久删除前恢复。';
    openDialog({ ...describeJob(job), detail, historyOnly: true, wholeJob: true });
  }

  function confirmHistoryJobPurge(job: GenerationJob): void {
    const detail = `该任务包含 ${job.results.length} 个结果，相关受控文件和引用也会被清理。此操作无法恢复。`;
    openDialog({ ...describeJob(job), detail, historyOnly: true, wholeJob: true, permanentOnly: true });
  }

  /** Only what the page shows changes, not what a job has made. */
  function removeFromSessionResults({ mediaType, resultPath }: DeleteResultTarget): void {
    // mediaType decides which list is filtered and which path is compared; the other list stays as
    // it is.
    store.set(({ videoResults, imageResults }) =>
      mediaType === 'video'
        ? { videoResults: videoResults.filter(({ videoPath }) => videoPath !== resultPath) }
        : { imageResults: imageResults.filter(({ imagePath }) => imagePath !== resultPath) },
    );
  }

  const closeDialog = (): void => store.set({ deleteTarget: null });
  const forgetActiveJob = (jobId: string): void =>
    store.set(({ activeImageJob, activeVideoJob }) => ({
      activeImageJob: activeImageJob?.id === jobId ? null : activeImageJob,
      activeVideoJob: activeVideoJob?.id === jobId ? null : activeVideoJob,
    }));

  /** With its files, also when a sync has just brought it back out of the recycle bin. */
  async function deleteForever(jobId: string, resultId: string | undefined): Promise<void> {
    // Throwing rather than returning keeps the caller from going on to finishDeletion, which would
    // announce a success.
    if (!resultId) throw new Error('无法确定图片记录编号。');
    const { changed } = await bridge.deleteHistoryResultForever({ jobId, resultId });
    if (!changed) throw new Error('图片回收站记录不存在。');
  }

  async function deleteWholeJob(target: DeleteResultTarget, jobId: string, isPurged: boolean): Promise<void> {
    // Read before the job is deleted, because the paths of its results are needed afterwards. If
    // neither list has the job, the deletion still runs and no page results are removed.
    const { historyJobs, trashedJobs } = store.get();
    const job = [...historyJobs, ...trashedJobs].find(({ id }) => id === jobId);
    // A job with permanentOnly skips this step. One that is purged straight from history takes
    // both, and a failure here keeps the permanent deletion from starting.
    if (!target.permanentOnly) await bridge.trashHistoryJob(jobId);
    if (target.permanentOnly || isPurged) {
      await bridge.deleteHistoryJobForever(jobId);
      // Their files are gone: left on the page, they would make every export of it fail.
      for (const result of job?.results ?? []) {
        removeFromSessionResults({
          ...target,
          resultPath: 'videoPath' in result ? result.videoPath : result.imagePath,
        });
      }
    }
    forgetActiveJob(jobId);
    await refreshQuietly();
    closeDialog();
    if (target.permanentOnly) showToast('历史任务已永久删除。', 'success');
    else showToast(isPurged ? '历史任务已永久删除，并已清理回收站记录。' : '历史任务已移入回收站。', 'success');
  }

  async function deleteSingleResult(target: DeleteResultTarget, jobId: string, isPurged: boolean): Promise<void> {
    const { mediaType, resultPath, resultId } = target;
    const deletion = await bridge.deleteHistoryResult({ jobId, mediaType, resultPath, resultId });
    const { removed, movedToTrash, trashedResult } = deletion;
    // When nothing was removed, a purge can still go on if the bridge returns a trashedResult,
    // since its id is enough for deleteForever. Otherwise this ends with a warning and without an
    // error, and deleteTarget stays set.
    if (!removed && !(isPurged && trashedResult)) {
      await refreshQuietly();
      showToast('历史作品中未找到对应图片，未执行删除。', 'warn');
      return;
    }
    if (isPurged) {
      // The recycle bin's id goes first, as the target may have none: requestVideoDeletion sets no
      // resultId.
      await deleteForever(jobId, trashedResult?.resultId ?? resultId);
      await finishDeletion(target, '图片已永久删除，并已清理回收站记录。');
      return;
    }
    const emptied = '已从当前结果移除，并将空历史任务移入回收站。';
    // movedToTrash changes the wording for videos only; an image gets the same sentence either
    // way.
    const videoNotice = movedToTrash ? emptied : '已从当前结果和历史作品中移除。';
    await finishDeletion(target, mediaType === 'image' ? '图片已移入回收站。' : videoNotice);
  }

  async function finishDeletion(target: DeleteResultTarget, notice: string, tone?: ToastTone): Promise<void> {
    removeFromSessionResults(target);
    await refreshQuietly();
    if (target.closePreviewOnDelete) store.set({ imagePreview: null });
    closeDialog();
    showToast(notice, tone);
  }

  /** What the dialog decides. A failure goes back to it, so that it stays open for another try. */
  async function confirmResultDeletion({ scope, purgeFromRecycleBin }: DeleteResultChoice): Promise<void> {
    const target = store.get().deleteTarget;
    if (!target) return;
    const { jobId } = target;
    // Without a job there is no record to delete, so even the scope 'history' only clears the
    // page, and the toast says so. The bridge is not called on this path.
    if (scope === 'current' || !jobId) {
      removeFromSessionResults(target);
      closeDialog();
      showToast(scope === 'history' ? '已从当前结果移除；未找到可同步的历史任务。' : '已从当前生成结果移除。');
      return;
    }
    try {
      // Must be asked before permanentOnly: confirmHistoryJobPurge sets both flags, and its target
      // has no resultId, so the other branch would throw.
      if (target.wholeJob) {
        await deleteWholeJob(target, jobId, purgeFromRecycleBin);
      } else if (target.permanentOnly) {
        await deleteForever(jobId, target.resultId);
        forgetActiveJob(jobId);
        await finishDeletion(target, '图片已从回收站永久删除。', 'success');
      } else {
        await deleteSingleResult(target, jobId, purgeFromRecycleBin);
      }
    } catch (error) {
      // A deletion of several steps may have stopped halfway, for example after the move to the
      // recycle bin, so the records are read again before the failure is shown.
      await refreshQuietly();
      const message = errorMessage(error, '');
      showToast(message ? `删除未完成：${message}` : '删除未完成，请稍后重试。', 'error');
      throw error;
    }
  }

  return {
    requestImageDeletion,
    requestVideoDeletion,
    requestHistoryImageDeletion,
    requestPermanentImageDeletion,
    confirmHistoryJobTrash,
    confirmHistoryJobPurge,
    removeFromSessionResults,
    deleteForever,
    confirmResultDeletion,
    cancelDeletion: closeDialog,
  };
}
