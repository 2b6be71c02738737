/*
 * Supplies what is particular to video entries: copying, completeness, prompt and price, from
 * which createQueueOperations builds the exported list operations. A run is identified by a
 * request id that is set on starting and compared when the job id arrives. The functions take a
 * list and return a list, leaving it to the caller to store the result.
 */
import type { VideoGenerationRequest } from '../../../shared/records/generation.ts';
import { cloneImportedImage, countItems, hasActiveItems, queueStatusLabel } from '../../works/generationQueue.ts';
import { importedImageName } from '../../works/pictureNames.ts';
import type { VideoQueueItem, VideoQueueSnapshot } from '../../works/queueRecords.ts';
import {
  changeItem,
  clearedOutcome,
  createQueueOperations,
  finishItem,
  hasStatus,
  type ItemOutcome,
  timestamp,
} from './createQueueOperations.ts';

export {
  countItems as countVideoQueueItems,
  hasActiveItems as hasActiveVideoQueueItems,
  queueStatusLabel as videoQueueStatusLabel,
};

/** The key belongs to an order, never to what is ordered. */
export function cloneVideoQueueSnapshot(snapshot: VideoQueueSnapshot): VideoQueueSnapshot {
  // Taking the key out by destructuring leaves a new request object with the remaining fields. If
  // a copy kept the key, a second order could pass for a repeat of the first. The cast is needed
  // because the key belongs to the full request type.
  const { idempotencyKey: _key, ...request } = snapshot.request as VideoGenerationRequest;
  return { ...snapshot, sourceImage: snapshot.sourceImage && cloneImportedImage(snapshot.sourceImage), request };
}

/** The first thing that is missing, as a sentence, or null. */
export function validateVideoQueueItem({ snapshot }: VideoQueueItem): string | null {
  // The checks run from top to bottom and the first hit is returned, so an entry lacking both
  // frame and prompt reports the frame.
  const { request, sourceImage } = snapshot;
  // The picture and its path are stored separately, and both have to be there; a path of blanks
  // counts as missing.
  if (!sourceImage || !request.sourceImagePath.trim()) return '缺少视频首帧，请重新选择图片。';
  if (!request.prompt.trim()) return '视频提示词不能为空。';
  if (!request.providerId || !request.modelId.trim()) return '视频模型无效，请重新选择。';
  if (!request.aspectRatio.trim()) return '视频比例无效，请重新选择。';
  // Whole seconds from 1 upwards pass; 0, 2.5 and NaN do not.
  if (!Number.isInteger(request.durationSeconds) || request.durationSeconds < 1) return '视频时长无效。';
  if (!request.resolution) return '视频清晰度无效。';
  return null;
}

export const videoQueueOperations = createQueueOperations<VideoQueueItem>({
  name: 'video',
  cloneSnapshot: cloneVideoQueueSnapshot,
  validateItem: validateVideoQueueItem,
  // Video requests keep the text in prompt, where image requests use productBrief.
  withPrompt: (snapshot, prompt) => ({ ...snapshot, request: { ...snapshot.request, prompt } }),
  withPrice: (snapshot, estimatedCostPoints) => ({ ...snapshot, estimatedCostPoints }),
});

export const {
  createItemId: createVideoQueueItemId,
  cloneItem: cloneVideoQueueItem,
  createItem: createVideoQueueItem,
  appendItems: appendVideoQueueItems,
  findNextQueuedItem: findNextQueuedVideoItem,
  promoteReadyDrafts: promoteReadyVideoDrafts,
  updateItemPrompt: updateVideoQueueItemPrompt,
  replaceItemSnapshot: replaceVideoQueueItemSnapshot,
  returnItemToDraft: returnVideoQueueItemToDraft,
  restoreItemStatus: restoreVideoQueueItemStatus,
  retryItem: retryVideoQueueItem,
  removeItem: removeVideoQueueItem,
  clearFinishedItems: clearFinishedVideoQueueItems,
} = videoQueueOperations;

export function startVideoQueueItem(
  items: readonly VideoQueueItem[],
  id: string,
  requestId: string,
  now = timestamp(),
): VideoQueueItem[] {
  // The cleared outcome is spread first, so that the new status and request id win over whatever
  // it contains. The condition admits a queued entry, which keeps a second start from replacing
  // the id of a running one.
  return changeItem(items, id, now, hasStatus('queued'), { ...clearedOutcome, status: 'running', requestId });
}

export function attachVideoQueueJobId(
  items: readonly VideoQueueItem[],
  id: string,
  requestId: string,
  jobId: string,
  now = timestamp(),
): VideoQueueItem[] {
  // Status alone is not enough: an entry that was retried is running again under a new request id.
  // A late answer to the first run then fails the comparison and cannot put its old job id on the
  // second.
  const isThisRun = (item: VideoQueueItem): boolean => item.status === 'running' && item.requestId === requestId;
  return changeItem(items, id, now, isThisRun, { jobId });
}

export function finishVideoQueueItem(
  items: readonly VideoQueueItem[],
  id: string,
  outcome: ItemOutcome,
): VideoQueueItem[] {
  // No condition of its own is passed, unlike for images, so the default of finishItem decides
  // which entries accept the outcome.
  return finishItem(items, id, outcome);
}

/**
 * A draft can lack its frame, and the name then says so.
 */
export function videoQueueItemName({ snapshot }: VideoQueueItem): string {
  return snapshot.sourceImage ? importedImageName(snapshot.sourceImage, '视频首帧') : '缺少视频首帧';
}
