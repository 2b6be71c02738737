import { isImageJob } from '../../workspaces/jobRecords.ts';
import type { PersonalCenterPageProps } from './PersonalCenterPageProps.ts';
import { hasResult, type PersonalWork } from './personalWorks.ts';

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
export function createWorkActions(work: PersonalWork, page: PersonalCenterPageProps): WorkActions {
  const { job, image } = work;
  const recordName = recordNames[job.status];
  const canDeleteRecord = !hasResult(work) && recordName !== undefined;
  const common = {
    stop: () => page.onStop(job),
    addToGallery: () => page.onAddToGallery(job),
    exportWork: () => page.onExport(job),
    regenerate: undefined,
    trash: canDeleteRecord ? { label: recordName, run: () => page.onTrash(job.id) } : undefined,
  };
  if (!isImageJob(job)) return common;
  const regenerate = (): void => page.onRegenerateImage(job);
  if (!image) return { ...common, regenerate };
  return {
    ...common,
    addToGallery: () => page.onAddImageToGallery(job, image),
    exportWork: () => page.onExportImage(job, image),
    regenerate,
    trash: { label: '移入回收站', run: () => page.onTrashImage(job, image) },
  };
}
