import type { GenerationJob } from '../../shared/records/generation.ts';
import type { ImportedImage } from '../../shared/records/images.ts';
import { createId } from '../utils/createId.ts';
import { isActiveJob, jobStatusLabels } from './jobRecords.ts';
import type { GenerationQueueStatus, ImageQueueItem, VideoQueueItem } from './queueRecords.ts';

// What both queues do alike. Lists and entries are never changed in place: every operation answers a new list, and an
// entry in a status that an operation does not accept stays as it is.

type AnyItem = ImageQueueItem | VideoQueueItem;

export type QueueStatusCounts = Record<GenerationQueueStatus | 'total', number>;

export const queueStatusLabel = (status: GenerationQueueStatus): string =>
  status === 'draft' ? '待准备' : jobStatusLabels[status];

const terminalStatuses: readonly GenerationQueueStatus[] = ['completed', 'partial', 'failed', 'canceled'];
export const isTerminalStatus = (status: GenerationQueueStatus): boolean => terminalStatuses.includes(status);

/** What a new attempt starts without. */
export const clearedOutcome = {
  jobId: undefined,
  resultCount: undefined,
  errorMessage: undefined,
  completedAt: undefined,
} as const;

export const timestamp = (): string => new Date().toISOString();

export interface NewItemOptions {
  id?: string;
  now?: string;
  status?: GenerationQueueStatus;
}

export function createItem<Snapshot>(
  kind: 'image' | 'video',
  snapshot: Snapshot,
  { id = createQueueItemId(kind), now = timestamp(), status = 'draft' }: NewItemOptions,
) {
  return { id, createdAt: now, updatedAt: now, status, snapshot };
}

/** What each queue does with its own kind of entry. */
export interface QueueOperations<Item extends AnyItem> {
  createItem: (snapshot: Item['snapshot'], options: NewItemOptions) => Item;
  appendItems: (items: readonly Item[], added: readonly Item[]) => Item[];
  /** The first thing that an entry lacks, or null. */
  validateItem: (item: Item) => string | null;
  promoteReadyDrafts: (items: readonly Item[]) => Item[];
  replaceItemSnapshot: (
    items: readonly Item[],
    id: string,
    snapshot: Item['snapshot'],
    status: GenerationQueueStatus,
  ) => Item[];
  retryItem: (items: readonly Item[], id: string) => Item[];
  updateItemPrompt: (items: readonly Item[], id: string, prompt: string) => Item[];
}

export interface ItemOutcome {
  status: GenerationQueueStatus;
  jobId?: string;
  resultCount?: number;
  errorMessage?: string;
  now?: string;
}

/** What a job that a run has brought back means for its entry. */
export function readJobOutcome(job: GenerationJob, failure: string): ItemOutcome {
  // Only a job that is being stopped comes back unfinished.
  const status = isActiveJob(job) ? 'canceled' : job.status;
  const reasons = job.errors.map(({ message }) => message).filter(Boolean);
  return {
    status,
    jobId: job.id,
    resultCount: job.results.length,
    errorMessage: status === 'failed' ? reasons.join('；') || failure : undefined,
  };
}

/** The job of an entry whose run was cut off, by a lost line or the end of the app. It goes on without the page. */
const findLostJob = <Job extends GenerationJob>({ status, jobId }: AnyItem, jobs: readonly Job[]): Job | undefined =>
  status === 'failed' ? jobs.find(({ id }) => id === jobId) : undefined;

/** One of them that has made something after all, with its entry. */
export function findLateJob<Job extends GenerationJob>(
  items: readonly AnyItem[],
  jobs: readonly Job[],
): { itemId: string; job: Job } | undefined {
  for (const item of items) {
    const job = findLostJob(item, jobs);
    if (job && !isActiveJob(job) && job.status !== 'failed' && job.results.length > 0) return { itemId: item.id, job };
  }
  return undefined;
}

/** The cloud may still make what this entry has ordered, although its run is over. */
export function hasOpenOrder(item: AnyItem, jobs: readonly GenerationJob[]): boolean {
  const job = findLostJob(item, jobs);
  return job !== undefined && isActiveJob(job);
}

/** Why a failed entry must not be ordered again: it would be made and paid twice. */
export function findRetryProblem(items: readonly AnyItem[], id: string, jobs: readonly GenerationJob[]): string | null {
  const item = items.find((candidate) => candidate.id === id);
  return item && hasOpenOrder(item, jobs) ? '云端仍在处理这一项，完成后会自动加入结果区。' : null;
}

/** What the end of a run changes in its entry. */
export function applyOutcome(item: AnyItem, { status, errorMessage, jobId, resultCount }: ItemOutcome, now: string) {
  return {
    status,
    errorMessage,
    completedAt: now,
    jobId: jobId ?? item.jobId,
    resultCount: resultCount ?? item.resultCount,
  };
}

/** Queues the drafts that lack nothing. */
export function promoteReadyDrafts<Item extends AnyItem>(
  items: readonly Item[],
  findProblem: (item: Item) => string | null,
  now: string,
): Item[] {
  return items.map((item) =>
    item.status === 'draft' && !findProblem(item) ? { ...item, status: 'queued', updatedAt: now } : item,
  );
}

/** Changes the entry with this id when `accepts` agrees. */
export function changeItem<Item extends AnyItem>(
  items: readonly Item[],
  id: string,
  now: string,
  accepts: (item: Item) => boolean,
  change: Partial<Item> | ((item: Item) => Partial<Item>),
): Item[] {
  return items.map((item) =>
    item.id === id && accepts(item)
      ? { ...item, ...(typeof change === 'function' ? change(item) : change), updatedAt: now }
      : item,
  );
}

export const hasStatus =
  (...statuses: GenerationQueueStatus[]) =>
  (item: AnyItem): boolean =>
    statuses.includes(item.status);

export const isNotRunning = (item: AnyItem): boolean => item.status !== 'running';
export const failedCancelNotice = '取消请求暂未完成，任务仍会继续同步，请稍后重试。';
export const uneditableNotice = '该队列项已开始运行或已被移除，本次修改没有保存。';
export const isReplaceable = (items: readonly AnyItem[], id: string): boolean =>
  items.some((item) => item.id === id && isNotRunning(item));

export const createQueueItemId = (kind: 'image' | 'video'): string => `${kind}-queue-${createId()}`;

export function findNextQueuedItem<Item extends AnyItem>(items: readonly Item[]): Item | null {
  return items.find(hasStatus('queued')) ?? null;
}

export function returnItemToDraft<Item extends AnyItem>(items: readonly Item[], id: string, now = timestamp()): Item[] {
  return changeItem(items, id, now, isNotRunning, { status: 'draft' } as Partial<Item>);
}

export function restoreItemStatus<Item extends AnyItem>(
  items: readonly Item[],
  id: string,
  status: GenerationQueueStatus,
  now = timestamp(),
): Item[] {
  return changeItem(items, id, now, hasStatus('draft'), { status } as Partial<Item>);
}

export function removeItem<Item extends AnyItem>(items: readonly Item[], id: string): Item[] {
  return items.filter((item) => item.id !== id || item.status === 'running');
}

export function clearFinishedItems<Item extends AnyItem>(items: readonly Item[]): Item[] {
  return items.filter((item) => !isTerminalStatus(item.status));
}

export function countItems(items: readonly AnyItem[]): QueueStatusCounts {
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

export function hasActiveItems(items: readonly AnyItem[]): boolean {
  return items.some(hasStatus('queued', 'running'));
}

/** Work that a sign-out or the end of the program would cut off. */
export function hasUnfinishedItems(items: readonly AnyItem[]): boolean {
  return items.some((item) => !isTerminalStatus(item.status));
}

/** Shares the preview's text, which may hold a megabyte. */
export function cloneImportedImage(image: ImportedImage): ImportedImage {
  return {
    ...image,
    dimensions: { ...image.dimensions },
    ...(image.derivative && { derivative: { ...image.derivative } }),
  };
}

/** The file name of an entry's picture. */
export function queueImageName(image: ImportedImage & { originalName?: string }, fallback: string): string {
  const path = image.originalName || image.originalPath || image.sourceImagePath;
  return path.split(/[/\\]/).at(-1) || fallback;
}
