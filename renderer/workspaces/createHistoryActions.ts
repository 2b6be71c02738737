/*
 * Carries out what is asked of the jobs in the history. Stopping, restoring and deleting go to the
 * bridge first and await refreshQuietly before they report by toast. Pictures are deleted one at a
 * time by trashImage, while trashSelectedImages runs through the selection, counts and reports.
 * The previews only read the store and put a record there with the list to browse through.
 */
import type {
  GenerationJob,
  ImageGenerationJob,
  ImageGenerationResult,
  VideoGenerationJob,
} from '../../shared/records/generation.ts';
import { errorMessage } from '../utils/errorMessage.ts';
import type { PageCore } from '../page/createPageCore.ts';
import { uiTexts } from '../ui/uiTexts.ts';
import { listVideoPreviews, toImagePreview, toVideoPreview } from './createPreviewRecords.ts';
import type { ResultDeletion } from './results/createResultDeletion.ts';
import { listVisibleVideos } from './deriveVideoWorkspace.ts';
import { isActiveJob, isStoppingJob, isVideoJob } from '../works/jobRecords.ts';

/** A picture with the job that made it. */
export interface JobImage {
  job: ImageGenerationJob;
  result: ImageGenerationResult;
}

/** What can be done with the works of the history and with what lies in the recycle bin. */
export function createHistoryActions(
  { store, bridge, notices: { showToast }, status: { refreshQuietly } }: PageCore,
  { deleteForever, removeFromSessionResults }: ResultDeletion,
) {
  async function stopHistoryJob(job: GenerationJob): Promise<void> {
    // A job that has ended can't be stopped, and one that is stopping already is not asked twice.
    if (!isActiveJob(job) || isStoppingJob(job)) return;
    showToast('正在提交停止任务请求…');
    try {
      await (isVideoJob(job) ? bridge.cancelVideoJob(job.id) : bridge.cancelProductJob(job.id));
      await refreshQuietly();
      // Shown as a warning because only the request has gone through; the job itself may still be
      // running.
      showToast('已提交停止请求，软件会继续确认云端状态。', 'warn');
    } catch (error) {
      showToast(errorMessage(error, '停止任务暂未成功，请稍后重试。'), 'warn');
    }
  }

  function reportFailedRestore(error: unknown): void {
    // The empty fallback tells an error that has a text of its own from one without, which gets
    // the general sentence.
    const message = errorMessage(error, '');
    showToast(message ? `恢复失败：${message}` : '恢复失败，请稍后重试。', 'error');
  }

  async function restoreHistoryJobAction(jobId: string): Promise<void> {
    try {
      await bridge.restoreHistoryJob(jobId);
      await refreshQuietly();
      showToast(uiTexts.restored);
    } catch (error) {
      reportFailedRestore(error);
    }
  }

  async function restoreHistoryImage(jobId: string, resultId: string): Promise<void> {
    try {
      const { changed } = await bridge.restoreHistoryResult({ jobId, resultId });
      await refreshQuietly();
      if (changed) showToast('图片已从回收站恢复。', 'success');
      else showToast('该图片已经恢复或不存在。', 'warn');
    } catch (error) {
      // Refreshed after a failure too, so that the error is told next to the current state of the
      // recycle bin.
      await refreshQuietly();
      reportFailedRestore(error);
    }
  }

  // Even a permanent deletion goes by way of the recycle bin. If the second step fails, this
  // rejects and the picture stays in the bin, as the partial message of trashSelectedImages says.
  async function trashImage({ job, result }: JobImage, isPermanent: boolean): Promise<void> {
    const { imagePath: resultPath, resultId } = result;
    const target = { jobId: job.id, mediaType: 'image', resultPath, resultId } as const;
    const { removed, trashedResult } = await bridge.deleteHistoryResult(target);
    // A trashedResult alone is enough to go on; it is a failure only when both are missing.
    if (!removed && !trashedResult) throw new Error('历史作品中未找到对应图片。');
    // Done before the permanent step, so the picture leaves the session results even if that step
    // fails.
    removeFromSessionResults({ ...target, title: '', detail: '' });
    if (isPermanent) await deleteForever(job.id, trashedResult?.resultId ?? resultId);
  }

  /** One after the other; a failure leaves its picture where it is and the rest goes on. */
  async function trashSelectedImages(
    images: readonly JobImage[],
    isPermanent: boolean,
    isAnnounced = true,
  ): Promise<{ deleted: number; failed: number }> {
    // A picture chosen twice is deleted and counted once. The key joins the job with the result
    // id, or with the path if the id is empty: job j1 with result r1 gives "j1:r1".
    const unique = new Map(
      images.map((image) => [`${image.job.id}:${image.result.resultId || image.result.imagePath}`, image]),
    );
    let deleted = 0;
    let failed = 0;
    for (const image of unique.values()) {
      // Both outcomes are handled here, so the await doesn't throw and the loop reaches the next
      // picture.
      await trashImage(image, isPermanent).then(
        () => (deleted += 1),
        () => (failed += 1),
      );
    }
    await refreshQuietly();
    if (!isAnnounced) return { deleted, failed };
    const whole = isPermanent
      ? `已永久删除 ${deleted} 张图片，并清理本地文件及关联缓存。`
      : `已将 ${deleted} 张图片移入回收站。`;
    const part = isPermanent
      ? `已永久删除 ${deleted} 张，${failed} 张仍保留在回收站，可稍后重试。`
      : `已将 ${deleted} 张移入回收站，${failed} 张未能删除，请稍后重试。`;
    if (failed === 0) showToast(whole, 'success');
    else showToast(part, 'warn');
    return { deleted, failed };
  }

  /** Without a sequence the preview browses through the job. */
  function previewJobImages(
    job: ImageGenerationJob,
    result: ImageGenerationResult | undefined = job.results[0],
    sequence: readonly JobImage[] = [],
  ): void {
    if (!result) {
      showToast(job.errors[0]?.message ?? '该历史作品没有可预览的图片。', 'warn');
      return;
    }
    // A sequence may span several jobs, so each picture brings its own job along for its record.
    const images = sequence.length > 0 ? sequence : job.results.map((each) => ({ job, result: each }));
    const records = images.map((image) => toImagePreview(image.result, image.job));
    store.set({ imagePreview: { record: toImagePreview(result, job), records } });
  }

  // Opens the first film of the job, but browses through all visible films rather than through the
  // job.
  function previewJobVideo(job: VideoGenerationJob): void {
    const [video] = job.results;
    if (!video) {
      showToast(job.errors[0]?.message ?? '该历史作品没有可预览的视频。', 'warn');
      return;
    }
    const state = store.get();
    const records = listVideoPreviews(listVisibleVideos(state), state.historyJobs, state.galleryItems);
    store.set({ videoPreview: { record: toVideoPreview(video, job), records } });
  }

  return {
    stopHistoryJob,
    restoreHistoryJobAction,
    restoreHistoryImage,
    trashSelectedImages,
    previewJobImages,
    previewJobVideo,
  };
}
