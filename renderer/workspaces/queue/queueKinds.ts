import type { AppState } from '../../page/AppState.ts';
import type { AnyQueueItem } from '../../works/generationQueue.ts';
import type { ImageQueueItem, VideoQueueItem } from '../../works/queueRecords.ts';
import type { ItemOutcome, QueueOperations } from './createQueueOperations.ts';
import { finishImageQueueItem, imageQueueOperations, startImageQueueItem } from './imageQueue.ts';
import { finishVideoQueueItem, startVideoQueueItem, videoQueueOperations } from './videoQueue.ts';

export interface EditedQueue<Item> {
  items: Item[];
  /** The entry whose parameters are open in the workspace. */
  editedId: string | null;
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
  read: ({ imageQueue, editedImageItemId }) => ({ items: imageQueue, editedId: editedImageItemId }),
  write: ({ items, editedId }) => ({ imageQueue: items, editedImageItemId: editedId }),
  cancelJob: 'cancelProductJob',
};

export const videoQueueKind: QueueKind<VideoQueueItem> = {
  ...videoQueueOperations,
  startItem: startVideoQueueItem,
  finishItem: finishVideoQueueItem,
  read: ({ videoQueue, editedVideoItemId }) => ({ items: videoQueue, editedId: editedVideoItemId }),
  write: ({ items, editedId }) => ({ videoQueue: items, editedVideoItemId: editedId }),
  cancelJob: 'cancelVideoJob',
};
