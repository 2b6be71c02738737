import type { AppState } from '../../page/AppState.ts';
import type { AnyQueueItem } from '../../works/generationQueue.ts';
import type { EditedItem, ImageQueueItem, VideoQueueItem } from '../../works/queueRecords.ts';
import type { ItemOutcome, QueueOperations } from './createQueueOperations.ts';
import { finishImageQueueItem, imageQueueOperations, startImageQueueItem } from './imageQueue.ts';
import { finishVideoQueueItem, startVideoQueueItem, videoQueueOperations } from './videoQueue.ts';

export interface EditedQueue<Item> {
  items: Item[];
  edited: EditedItem | null;
}

/** One of the page's two queues: what its entries can do, and where the page's state holds them. */
export interface QueueKind<Item extends AnyQueueItem> extends QueueOperations<Item> {
  startItem: (items: readonly Item[], id: string, key: string) => Item[];
  finishItem: (items: readonly Item[], id: string, outcome: ItemOutcome) => Item[];
  read: (state: AppState) => EditedQueue<Item>;
  write: (queue: EditedQueue<Item>) => Partial<AppState>;
  cancelJob: 'cancelProductJob' | 'cancelVideoJob';
}

export const imageQueueKind: QueueKind<ImageQueueItem> = {
  ...imageQueueOperations,
  startItem: (items, id) => startImageQueueItem(items, id),
  finishItem: finishImageQueueItem,
  read: ({ imageQueue, editedImageItem }) => ({ items: imageQueue, edited: editedImageItem }),
  write: ({ items, edited }) => ({ imageQueue: items, editedImageItem: edited }),
  cancelJob: 'cancelProductJob',
};

export const videoQueueKind: QueueKind<VideoQueueItem> = {
  ...videoQueueOperations,
  startItem: startVideoQueueItem,
  finishItem: finishVideoQueueItem,
  read: ({ videoQueue, editedVideoItem }) => ({ items: videoQueue, edited: editedVideoItem }),
  write: ({ items, edited }) => ({ videoQueue: items, editedVideoItem: edited }),
  cancelJob: 'cancelVideoJob',
};

/** Before other parameters come into the workspace: they would be saved into the entry that is open there. */
export function leaveEdit<Item extends AnyQueueItem>(kind: QueueKind<Item>, state: AppState): Partial<AppState> {
  const { items, edited } = kind.read(state);
  if (!edited) return {};
  return kind.write({ items: kind.restoreItemStatus(items, edited.id, edited.formerStatus), edited: null });
}
