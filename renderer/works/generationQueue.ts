import { isPassing, type Obstacle } from '../../shared/obstacles.ts';
import type { GenerationJob, VideoGenerationJob } from '../../shared/records/generation.ts';
import type { ImportedImage } from '../../shared/records/images.ts';
import { isVideoJob, jobStatusLabels } from './jobRecords.ts';
import { judgeQueueItem } from './judgeQueueItem.ts';
import type { AnyQueueItem, GenerationQueueStatus, VideoQueueItem } from './queueRecords.ts';

// What can be said of the entries of both queues.

export type QueueStatusCounts = Record<GenerationQueueStatus | 'total', number>;

export const queueStatusLabel = (status: ShownStatus): string => {
  if (status === 'waiting') return '等待云端';
  return status === 'draft' ? '待准备' : jobStatusLabels[status];
};

const terminalStatuses: readonly GenerationQueueStatus[] = ['completed', 'partial', 'failed', 'canceled'];
export const isTerminalStatus = (status: GenerationQueueStatus): boolean => terminalStatuses.includes(status);

/** The key under which a job was ordered. The first versions stored none: then the job's id stands for it. */
export const orderKeyOf = ({ id, request }: GenerationJob): string => request?.idempotencyKey ?? id;

/** The job that an entry has ordered. Earlier versions ordered under other keys: such a job is known by its id. */
export const findItemJob = <Job extends GenerationJob>(
  jobs: readonly Job[],
  { order, jobId }: AnyQueueItem,
): Job | undefined =>
  (order && jobs.find((job) => orderKeyOf(job) === order.key)) ??
  (jobId ? jobs.find(({ id }) => id === jobId) : undefined);

/** "waiting": it is to be made now, but the cloud has yet to take its order. */
export type ShownStatus = GenerationQueueStatus | 'waiting';

/** The status that the user reads: also an entry whose run was cut off is being made as long as the cloud works on it. */
export function shownStatus(
  item: AnyQueueItem,
  jobs: readonly GenerationJob[] = [],
  obstacle?: Obstacle | null,
): ShownStatus {
  const job = findItemJob(jobs, item);
  if (judgeQueueItem(item, job) !== 'making') return item.status;
  const isWaiting = !job?.remoteJobId && (item.status !== 'running' || isPassing(obstacle));
  return isWaiting ? 'waiting' : 'running';
}

/** What was refused or came with errors, as long as its entry is in the queue. The newest first. */
export function listFailedVideoJobs({ activeVideoJob, videoQueue, historyJobs }: VideoWorks): VideoGenerationJob[] {
  const failed = videoQueue.filter(({ status }) => status === 'failed' || status === 'partial').toReversed();
  const jobs = [activeVideoJob, ...failed.map((item) => findItemJob(historyJobs, item))];
  const withErrors = jobs.flatMap((job) => (job && isVideoJob(job) && job.errors.length > 0 ? job : []));
  return [...new Map(withErrors.map((job) => [job.id, job])).values()];
}

interface VideoWorks {
  activeVideoJob: VideoGenerationJob | null;
  videoQueue: readonly VideoQueueItem[];
  historyJobs: readonly GenerationJob[];
}

export function countItems(items: readonly { status: GenerationQueueStatus }[]): QueueStatusCounts {
  const counts = {
    total: items.length,
    draft: 0,
    queued: 0,
    running: 0,
    completed: 0,
    partial: 0,
    failed: 0,
    canceled: 0,
  };
  for (const { status } of items) counts[status] += 1;
  return counts;
}

export function hasActiveItems(items: readonly AnyQueueItem[]): boolean {
  return items.some(({ status }) => status === 'queued' || status === 'running');
}

/** What the card of an entry names, in credits. */
export const readItemPrice = ({ snapshot }: AnyQueueItem): number =>
  'estimatedCostCents' in snapshot ? snapshot.estimatedCostCents : snapshot.estimatedCostPoints;

/** It lacked credits, or costs more by now: it is ordered again at the user's wish. */
export const isUnpaid = ({ status, order }: AnyQueueItem): boolean => status === 'failed' && order?.isUnpaid === true;

/** Also what lacked credits, or has a new price, is still to be made. */
export const countWaitingItems = (items: readonly AnyQueueItem[]): number =>
  items.filter((item) => ['draft', 'queued', 'running'].includes(item.status) || isUnpaid(item)).length;

/** Its parameters are open in the workspace: until they are saved there, nothing may change or start it. */
export const isEdited = ({ editedFrom }: AnyQueueItem): boolean => editedFrom !== undefined;

/** Whether the user has yet to say which photo an open entry gets, as after its own was taken off. */
export const lacksChosenPhoto = (
  items: readonly AnyQueueItem[],
  photos: readonly ImportedImage[],
  chosenPath: string | null,
): boolean => chosenPath === null && photos.length > 0 && items.some(isEdited);

/** Work that a sign-out or the end of the program would cut off. */
export function hasUnfinishedItems(items: readonly AnyQueueItem[], jobs: readonly GenerationJob[]): boolean {
  return items.some((item) => judgeQueueItem(item, findItemJob(jobs, item)) !== 'over');
}

/** Shares the preview's text, which may hold a megabyte. */
export function cloneImportedImage(image: ImportedImage): ImportedImage {
  return {
    ...image,
    dimensions: { ...image.dimensions },
    ...(image.derivative && { derivative: { ...image.derivative } }),
  };
}
