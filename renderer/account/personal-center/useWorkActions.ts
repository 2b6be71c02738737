/*
 * Builds the callbacks for one work from what usePage provides, which makes it a hook, bound to
 * React's rules for calling hooks. Where the work has an image, most callbacks act on that image,
 * otherwise on its job.
 */
import { usePage } from '../../app-shell/usePage.ts';
import { toExportImageEntry } from '../../workspaces/fileNames.ts';
import { isImageJob } from '../../workspaces/jobRecords.ts';
import { hasResult, type PersonalWork } from './personalWorks.ts';

const recordNames: Record<string, string> = { failed: '删除失败记录', canceled: '删除已取消记录' };

/** What can be done with one work, in its row and in its detail. */
export function useWorkActions(work: PersonalWork) {
  const { history, gallery, exports, imageInputs, deletion } = usePage();
  const { job, image } = work;
  const recordName = recordNames[job.status];
  // Stays undefined for a work without an image that has a result, or whose status is neither
  // failed nor canceled.
  let trash: { label: string; run: () => void } | undefined;
  if (image) {
    trash = { label: '移入回收站', run: () => deletion.requestImageDeletion(image, job.id, true) };
  } else if (!hasResult(work) && recordName) {
    trash = { label: recordName, run: () => deletion.confirmHistoryJobTrash(job.id) };
  }
  // Return values are discarded with void, so callers have nothing to wait for.
  return {
    stop: () => void history.stopHistoryJob(job),
    addToGallery: () =>
      void (image ? gallery.addImageResultToGallery(image, job.id) : gallery.addJobResultsToGallery(job)),
    exportWork: () =>
      void (image ? exports.exportImageResults([toExportImageEntry(image, job)]) : exports.exportHistoryJob(job)),
    regenerate: isImageJob(job) ? () => void imageInputs.regenerateFromHistory(job) : undefined,
    trash,
  };
}
