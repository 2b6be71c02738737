/*
 * Binds the page's callbacks to one work. A picture that exists is handled singly, through the
 * image callbacks with its result; a video, or a job that made nothing, goes through the callbacks
 * for whole jobs.
 */
import type { PersonalCenterPageProps } from './PersonalCenterPageProps.ts';
import type { PersonalWork } from './personalWorks.ts';

const toBin = '移入回收站';
const recordNames: Record<string, string> = { failed: '删除失败记录', canceled: '删除已取消记录' };

export interface WorkActions {
  stop: () => void;
  addToGallery: () => void;
  exportWork: () => void;
  /** Absent for what can't be made again. */
  regenerate: (() => void) | undefined;
  trash: { label: string; run: () => void } | undefined;
}

/** What can be done with one work, in its row and in its detail. */
export function createWorkActions(
  { job, mediaType, result }: PersonalWork,
  page: PersonalCenterPageProps,
): WorkActions {
  const stop = (): void => page.onStop(job);
  const regenerate = mediaType === 'image' ? () => page.onRegenerateImage(job) : undefined;
  if (mediaType === 'image' && result) {
    return {
      stop,
      addToGallery: () => page.onAddImageToGallery(job, result),
      exportWork: () => page.onExportImage(job, result),
      regenerate,
      trash: { label: toBin, run: () => page.onTrashImage(job, result) },
    };
  }
  // A result wins over the status, so a finished video gets the recycle bin label. Without one,
  // failed and canceled jobs have a label, and other statuses give undefined and so no trash
  // action.
  const recordName = result ? toBin : recordNames[job.status];
  return {
    stop,
    addToGallery: () => page.onAddToGallery(job),
    exportWork: () => page.onExport(job),
    regenerate,
    trash: recordName ? { label: recordName, run: () => page.onTrash(job.id) } : undefined,
  };
}
