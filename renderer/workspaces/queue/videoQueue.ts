import type { VideoGenerationRequest } from '../../../shared/records/generation.ts';
import {
  applyOutcome,
  changeItem,
  clearedOutcome,
  clearFinishedItems,
  cloneImportedImage,
  countItems,
  createItem,
  createQueueItemId,
  findNextQueuedItem,
  hasActiveItems,
  hasStatus,
  isNotRunning,
  type ItemOutcome,
  type NewItemOptions,
  promoteReadyDrafts,
  queueImageName,
  type QueueOperations,
  queueStatusLabel,
  removeItem,
  restoreItemStatus,
  returnItemToDraft,
  timestamp,
} from '../../works/generationQueue.ts';
import type { GenerationQueueStatus, VideoQueueItem, VideoQueueSnapshot } from '../../works/queueRecords.ts';

export {
  clearFinishedItems as clearFinishedVideoQueueItems,
  countItems as countVideoQueueItems,
  findNextQueuedItem as findNextQueuedVideoItem,
  hasActiveItems as hasActiveVideoQueueItems,
  queueStatusLabel as videoQueueStatusLabel,
  removeItem as removeVideoQueueItem,
  restoreItemStatus as restoreVideoQueueItemStatus,
  returnItemToDraft as returnVideoQueueItemToDraft,
};

export const createVideoQueueItemId = (): string => createQueueItemId('video');

/** The key belongs to a run, never to an entry: a retried entry runs under a new one. */
export function cloneVideoQueueSnapshot(snapshot: VideoQueueSnapshot): VideoQueueSnapshot {
  const { idempotencyKey: _key, ...request } = snapshot.request as VideoGenerationRequest;
  return { ...snapshot, sourceImage: snapshot.sourceImage && cloneImportedImage(snapshot.sourceImage), request };
}

export function cloneVideoQueueItem(item: VideoQueueItem): VideoQueueItem {
  return { ...item, snapshot: cloneVideoQueueSnapshot(item.snapshot) };
}

export function createVideoQueueItem(snapshot: VideoQueueSnapshot, options: NewItemOptions = {}): VideoQueueItem {
  return createItem('video', cloneVideoQueueSnapshot(snapshot), options);
}

export function appendVideoQueueItems(
  items: readonly VideoQueueItem[],
  added: readonly VideoQueueItem[],
): VideoQueueItem[] {
  return [...items, ...added.map(cloneVideoQueueItem)];
}

/** The first thing that is missing, as a sentence, or null. */
export function validateVideoQueueItem({ snapshot }: VideoQueueItem): string | null {
  const { request, sourceImage } = snapshot;
  if (!sourceImage || !request.sourceImagePath.trim()) return '缺少视频首帧，请重新选择图片。';
  if (!request.prompt.trim()) return '视频提示词不能为空。';
  if (!request.providerId || !request.modelId.trim()) return '视频模型无效，请重新选择。';
  if (!request.aspectRatio.trim()) return '视频比例无效，请重新选择。';
  if (!Number.isInteger(request.durationSeconds) || request.durationSeconds < 1) return '视频时长无效。';
  if (!request.resolution) return '视频清晰度无效。';
  return null;
}

export function promoteReadyVideoDrafts(items: readonly VideoQueueItem[], now = timestamp()): VideoQueueItem[] {
  return promoteReadyDrafts(items, validateVideoQueueItem, now);
}

export function startVideoQueueItem(
  items: readonly VideoQueueItem[],
  id: string,
  requestId: string,
  now = timestamp(),
): VideoQueueItem[] {
  return changeItem(items, id, now, hasStatus('queued'), { ...clearedOutcome, status: 'running', requestId });
}

export function attachVideoQueueJobId(
  items: readonly VideoQueueItem[],
  id: string,
  requestId: string,
  jobId: string,
  now = timestamp(),
): VideoQueueItem[] {
  const isThisRun = (item: VideoQueueItem): boolean => item.status === 'running' && item.requestId === requestId;
  return changeItem(items, id, now, isThisRun, { jobId });
}

export function finishVideoQueueItem(
  items: readonly VideoQueueItem[],
  id: string,
  outcome: ItemOutcome,
): VideoQueueItem[] {
  const { now = timestamp() } = outcome;
  const change = (item: VideoQueueItem) => ({ ...applyOutcome(item, outcome, now), requestId: undefined });
  return changeItem(items, id, now, () => true, change);
}

export function updateVideoQueueItemPrompt(
  items: readonly VideoQueueItem[],
  id: string,
  prompt: string,
  now = timestamp(),
): VideoQueueItem[] {
  return changeItem(items, id, now, hasStatus('draft', 'queued'), ({ snapshot }) => ({
    snapshot: { ...snapshot, request: { ...snapshot.request, prompt } },
  }));
}

export function replaceVideoQueueItemSnapshot(
  items: readonly VideoQueueItem[],
  id: string,
  snapshot: VideoQueueSnapshot,
  status: GenerationQueueStatus = 'draft',
  now = timestamp(),
): VideoQueueItem[] {
  const change = { ...clearedOutcome, status, requestId: undefined, snapshot: cloneVideoQueueSnapshot(snapshot) };
  return changeItem(items, id, now, isNotRunning, change);
}

export function retryVideoQueueItem(items: readonly VideoQueueItem[], id: string, now = timestamp()): VideoQueueItem[] {
  const change = { ...clearedOutcome, status: 'queued', requestId: undefined } as const;
  return changeItem(items, id, now, hasStatus('failed', 'canceled'), change);
}

export const videoQueueOperations: QueueOperations<VideoQueueItem> = {
  createItem: createVideoQueueItem,
  appendItems: appendVideoQueueItems,
  validateItem: validateVideoQueueItem,
  promoteReadyDrafts: promoteReadyVideoDrafts,
  replaceItemSnapshot: replaceVideoQueueItemSnapshot,
  retryItem: retryVideoQueueItem,
  updateItemPrompt: updateVideoQueueItemPrompt,
};

export function videoQueueItemName({ snapshot }: VideoQueueItem): string {
  return snapshot.sourceImage ? queueImageName(snapshot.sourceImage, '视频首帧') : '缺少视频首帧';
}
