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
  isTerminalStatus,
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
import type { GenerationQueueStatus, ImageQueueItem, ImageQueueSnapshot } from '../../works/queueRecords.ts';

export {
  clearFinishedItems as clearFinishedImageQueueItems,
  countItems as countImageQueueItems,
  findNextQueuedItem as findNextQueuedImageItem,
  hasActiveItems as hasActiveImageQueueItems,
  queueStatusLabel as imageQueueStatusLabel,
  removeItem as removeImageQueueItem,
  restoreItemStatus as restoreImageQueueItemStatus,
  returnItemToDraft as returnImageQueueItemToDraft,
};

export const createImageQueueItemId = (): string => createQueueItemId('image');

/** An entry shares no list and no record with the workspace that it was taken from. */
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

export function cloneImageQueueItem(item: ImageQueueItem): ImageQueueItem {
  return { ...item, snapshot: cloneImageQueueSnapshot(item.snapshot) };
}

export function createImageQueueItem(snapshot: ImageQueueSnapshot, options: NewItemOptions = {}): ImageQueueItem {
  return createItem('image', cloneImageQueueSnapshot(snapshot), options);
}

export function appendImageQueueItems(
  items: readonly ImageQueueItem[],
  added: readonly ImageQueueItem[],
): ImageQueueItem[] {
  return [...items, ...added.map(cloneImageQueueItem)];
}

/** The first thing that is missing, as a sentence, or null. */
export function validateImageQueueItem({ snapshot }: ImageQueueItem): string | null {
  const { request, sourceImage } = snapshot;
  const capability = request.generationCapability ?? '';
  const needsSource = !capability.startsWith('text_to_image') && request.sourceImagePath !== '';
  if (needsSource && (!sourceImage || !request.sourceImagePath.trim())) {
    return '缺少商品主图，请重新载入该队列项后选择图片。';
  }
  if (capability.startsWith('multi_ref') && !request.referenceImagePaths?.length)
    return '参考图生图至少需要一张参考图。';
  if (request.presetIds.length === 0) return '至少需要选择一个模板。';
  if (snapshot.promptRequired && !request.productBrief?.trim()) return '提示词不能为空。';
  if (!Number.isInteger(request.outputCount) || request.outputCount < 1) return '生成张数无效，请重新编辑该队列项。';
  return null;
}

export function promoteReadyImageDrafts(items: readonly ImageQueueItem[], now = timestamp()): ImageQueueItem[] {
  return promoteReadyDrafts(items, validateImageQueueItem, now);
}

export function startImageQueueItem(items: readonly ImageQueueItem[], id: string, now = timestamp()): ImageQueueItem[] {
  return changeItem(items, id, now, hasStatus('queued'), {
    status: 'running',
    errorMessage: undefined,
    completedAt: undefined,
  });
}

export function attachImageQueueJobId(
  items: readonly ImageQueueItem[],
  id: string,
  jobId: string,
  now = timestamp(),
): ImageQueueItem[] {
  return changeItem(items, id, now, hasStatus('running'), { jobId });
}

/** The first end counts: an entry that the user has cancelled stays so when its call returns as failed. */
export function finishImageQueueItem(
  items: readonly ImageQueueItem[],
  id: string,
  outcome: ItemOutcome,
): ImageQueueItem[] {
  const { status, now = timestamp() } = outcome;
  const isOpen = (item: ImageQueueItem): boolean => !isTerminalStatus(item.status) || item.status === status;
  return changeItem(items, id, now, isOpen, (item) => applyOutcome(item, outcome, now));
}

export function updateImageQueueItemPrompt(
  items: readonly ImageQueueItem[],
  id: string,
  productBrief: string,
  now = timestamp(),
): ImageQueueItem[] {
  return changeItem(items, id, now, hasStatus('draft', 'queued'), ({ snapshot }) => ({
    snapshot: { ...snapshot, request: { ...snapshot.request, productBrief } },
  }));
}

export function replaceImageQueueItemSnapshot(
  items: readonly ImageQueueItem[],
  id: string,
  snapshot: ImageQueueSnapshot,
  status: GenerationQueueStatus = 'draft',
  now = timestamp(),
): ImageQueueItem[] {
  const change = { ...clearedOutcome, status, snapshot: cloneImageQueueSnapshot(snapshot) };
  return changeItem(items, id, now, isNotRunning, change);
}

export function retryImageQueueItem(items: readonly ImageQueueItem[], id: string, now = timestamp()): ImageQueueItem[] {
  return changeItem(items, id, now, hasStatus('failed', 'canceled'), { ...clearedOutcome, status: 'queued' });
}

export const imageQueueOperations: QueueOperations<ImageQueueItem> = {
  createItem: createImageQueueItem,
  appendItems: appendImageQueueItems,
  validateItem: validateImageQueueItem,
  promoteReadyDrafts: promoteReadyImageDrafts,
  replaceItemSnapshot: replaceImageQueueItemSnapshot,
  retryItem: retryImageQueueItem,
  updateItemPrompt: updateImageQueueItemPrompt,
};

export function imageQueueItemName({ snapshot }: ImageQueueItem): string {
  return snapshot.sourceImage ? queueImageName(snapshot.sourceImage, '商品图') : '文生图任务';
}

export function imageQueueItemKindLabel({ snapshot }: ImageQueueItem): string {
  const capability = snapshot.request.generationCapability ?? '';
  if (capability.startsWith('text_to_image') || !snapshot.sourceImage) return '文生图';
  return capability.startsWith('multi_ref') ? '参考图生图' : '商品图生图';
}
