import type { GenerationJob } from '../../shared/records/generation.ts';
import type { ImportedImage } from '../../shared/records/images.ts';
import { isActiveJob, jobStatusLabels } from './jobRecords.ts';
import type { GenerationQueueStatus, ImageQueueItem, VideoQueueItem } from './queueRecords.ts';
import { createVideoRequestId } from './workspaceValues.ts';

// What can be said of the entries of both queues.

export type AnyQueueItem = ImageQueueItem | VideoQueueItem;

export type QueueStatusCounts = Record<GenerationQueueStatus | 'total', number>;

export const queueStatusLabel = (status: GenerationQueueStatus): string =>
  status === 'draft' ? '待准备' : jobStatusLabels[status];

const terminalStatuses: readonly GenerationQueueStatus[] = ['completed', 'partial', 'failed', 'canceled'];
export const isTerminalStatus = (status: GenerationQueueStatus): boolean => terminalStatuses.includes(status);

/**
 * The key of what an entry orders. It follows from the entry alone: whatever was lost or cut off, the same wish is sent
 * under the same key, and is made and paid once.
 */
export function queueOrderKey({ id, attempt, snapshot }: AnyQueueItem): string {
  const key = attempt ? `${id}:${attempt}` : id;
  return 'durationSeconds' in snapshot.request ? createVideoRequestId(key) : key;
}

/** The key under which a job was ordered. The first versions stored none: then the job's id stands for it. */
export const orderKeyOf = ({ id, request }: GenerationJob): string => request.idempotencyKey ?? id;

/** The job that an order under this key has made. */
export const findOrderedJob = (jobs: readonly GenerationJob[], key: string): GenerationJob | undefined =>
  jobs.find((job) => orderKeyOf(job) === key);

/** The job of an entry. Earlier versions ordered under other keys: such a job is known by its id. */
export const findItemJob = (jobs: readonly GenerationJob[], item: AnyQueueItem): GenerationJob | undefined =>
  findOrderedJob(jobs, queueOrderKey(item)) ?? jobs.find(({ id }) => id === item.jobId);

/** The cloud is making what this entry has ordered, although its run was cut off and it waits for another. */
export function hasOpenOrder(item: AnyQueueItem, jobs: readonly GenerationJob[] = []): boolean {
  const job = item.status === 'queued' ? findItemJob(jobs, item) : undefined;
  return job !== undefined && isActiveJob(job);
}

export function countItems(items: readonly AnyQueueItem[]): QueueStatusCounts {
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

/** Work that a sign-out or the end of the program would cut off. Drafts that lacked credits are kept and can wait. */
export function hasUnfinishedItems(items: readonly AnyQueueItem[]): boolean {
  const canWait = ({ status, errorMessage }: AnyQueueItem): boolean => status === 'draft' && Boolean(errorMessage);
  return items.some((item) => !isTerminalStatus(item.status) && !canWait(item));
}

/** Shares the preview's text, which may hold a megabyte. */
export function cloneImportedImage(image: ImportedImage): ImportedImage {
  return {
    ...image,
    dimensions: { ...image.dimensions },
    ...(image.derivative && { derivative: { ...image.derivative } }),
  };
}
