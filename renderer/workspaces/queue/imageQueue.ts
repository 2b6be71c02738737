/*
 * Supplies what is particular to image entries: how a snapshot is copied, what makes it complete,
 * and where its prompt and price are stored. createQueueOperations turns these into the list
 * operations that are exported under image names. Starting, attaching a job id and finishing are
 * separate functions that take a list and return a list, each with its own condition on the
 * entry's status.
 */
import {
  cloneImportedImage,
  countItems,
  hasActiveItems,
  isTerminalStatus,
  queueStatusLabel,
} from '../../works/generationQueue.ts';
import { importedImageName } from '../../works/pictureNames.ts';
import type { ImageQueueItem, ImageQueueSnapshot } from '../../works/queueRecords.ts';
import {
  changeItem,
  createQueueOperations,
  finishItem,
  hasStatus,
  type ItemOutcome,
  timestamp,
} from './createQueueOperations.ts';

export {
  countItems as countImageQueueItems,
  hasActiveItems as hasActiveImageQueueItems,
  queueStatusLabel as imageQueueStatusLabel,
};

export const imageEditingLeft = '已退出队列参数编辑；原队列快照保持不变。';

/**
 * Copies the pictures and the lists inside the request as well, so that later edits in the
 * workspace do not reach into a stored entry. The path list is added conditionally, which keeps an
 * absent one absent instead of setting it to undefined.
 */
export function cloneImageQueueSnapshot(snapshot: ImageQueueSnapshot): ImageQueueSnapshot {
  const { request, sourceImage, referenceImages } = snapshot;
  const { referenceImagePaths } = request;
  return {
    ...snapshot,
    sourceImage: sourceImage && cloneImportedImage(sourceImage),
    referenceImages: referenceImages.map(cloneImportedImage),
    request: {
      ...request,
      presetIds: [...request.presetIds],
      ...(referenceImagePaths && { referenceImagePaths: [...referenceImagePaths] }),
    },
  };
}

/** The first thing that is missing, as a sentence, or null. */
export function validateImageQueueItem({ snapshot }: ImageQueueItem): string | null {
  const { request, sourceImage } = snapshot;
  // A missing capability counts as an empty string and matches neither prefix below.
  const capability = request.generationCapability ?? '';
  // An exactly empty path means that the entry works without a source picture. A path of blanks is
  // not empty, so it still needs a source and is then refused by the trim in the next check.
  const needsSource = !capability.startsWith('text_to_image') && request.sourceImagePath !== '';
  if (needsSource && (!sourceImage || !request.sourceImagePath.trim())) {
    return '缺少商品主图，请重新载入该队列项后选择图片。';
  }
  // Both a missing list and an empty one are refused.
  if (capability.startsWith('multi_ref') && !request.referenceImagePaths?.length)
    return '参考图生图至少需要一张参考图。';
  if (request.presetIds.length === 0) return '至少需要选择一个模板。';
  if (snapshot.promptRequired && !request.productBrief?.trim()) return '提示词不能为空。';
  // Refuses 0, negative numbers, fractions such as 1.5, and NaN.
  if (!Number.isInteger(request.outputCount) || request.outputCount < 1) return '生成张数无效，请重新编辑该队列项。';
  return null;
}

export const imageQueueOperations = createQueueOperations<ImageQueueItem>({
  name: 'image',
  cloneSnapshot: cloneImageQueueSnapshot,
  validateItem: validateImageQueueItem,
  // The prompt of an image entry is kept in productBrief; the copy leaves the given snapshot
  // unchanged.
  withPrompt: (snapshot, productBrief) => ({ ...snapshot, request: { ...snapshot.request, productBrief } }),
  // Image prices are held in cents, while the video queue stores points.
  withPrice: (snapshot, estimatedCostCents) => ({ ...snapshot, estimatedCostCents }),
});

export const {
  createItemId: createImageQueueItemId,
  cloneItem: cloneImageQueueItem,
  createItem: createImageQueueItem,
  appendItems: appendImageQueueItems,
  findNextQueuedItem: findNextQueuedImageItem,
  promoteReadyDrafts: promoteReadyImageDrafts,
  updateItemPrompt: updateImageQueueItemPrompt,
  replaceItemSnapshot: replaceImageQueueItemSnapshot,
  returnItemToDraft: returnImageQueueItemToDraft,
  restoreItemStatus: restoreImageQueueItemStatus,
  retryItem: retryImageQueueItem,
  removeItem: removeImageQueueItem,
  clearFinishedItems: clearFinishedImageQueueItems,
} = imageQueueOperations;

export function startImageQueueItem(items: readonly ImageQueueItem[], id: string, now = timestamp()): ImageQueueItem[] {
  // An entry that ran before may still carry an error and an end time, which would be shown beside
  // the new run.
  const change = { status: 'running', errorMessage: undefined, completedAt: undefined };
  return changeItem(items, id, now, hasStatus('queued'), change);
}

export function attachImageQueueJobId(
  items: readonly ImageQueueItem[],
  id: string,
  jobId: string,
  now = timestamp(),
): ImageQueueItem[] {
  // The condition is a running entry, so a job id that arrives after the entry has ended is not
  // meant to land on it.
  return changeItem(items, id, now, hasStatus('running'), { jobId });
}

/** The first end counts: an entry that the user has cancelled stays so when its call returns as failed. */
export function finishImageQueueItem(
  items: readonly ImageQueueItem[],
  id: string,
  outcome: ItemOutcome,
): ImageQueueItem[] {
  // An ended entry still accepts an outcome with its own status: a cancelled one takes a further
  // cancelled outcome but not a failed one.
  return finishItem(items, id, outcome, ({ status }) => !isTerminalStatus(status) || status === outcome.status);
}

export function imageQueueItemName({ snapshot }: ImageQueueItem): string {
  return snapshot.sourceImage ? importedImageName(snapshot.sourceImage, '商品图') : '文生图任务';
}

export function imageQueueItemKindLabel({ snapshot }: ImageQueueItem): string {
  const capability = snapshot.request.generationCapability ?? '';
  // The text prefix wins even when a picture is stored, and an entry without a picture gets the
  // text label whatever its capability says.
  if (capability.startsWith('text_to_image') || !snapshot.sourceImage) return '文生图';
  return capability.startsWith('multi_ref') ? '参考图生图' : '商品图生图';
}
