/*
 * Puts the image and the video queue behind one interface, so that shared code can work on either
 * without knowing which it has. Each kind joins its list operations with a read from the page's
 * state and a write that yields a patch for it. leaveEdit shows the pattern: read the list, change
 * it through the kind, and return the patch for the caller to apply.
 */
import type { AppState } from '../../page/AppState.ts';
import { createId } from '../../utils/createId.ts';
import { isEdited } from '../../works/generationQueue.ts';
import type { AnyQueueItem, ImageQueueItem, VideoQueueItem } from '../../works/queueRecords.ts';
import { createVideoRequestId } from '../../works/workspaceValues.ts';
import type { ItemOutcome, QueueOperations } from './createQueueOperations.ts';
import { finishImageQueueItem, imageQueueOperations, startImageQueueItem } from './imageQueue.ts';
import { finishVideoQueueItem, startVideoQueueItem, videoQueueOperations } from './videoQueue.ts';

/** One of the page's two queues: what its entries can do, and where the page's state holds them. */
export interface QueueKind<Item extends AnyQueueItem> extends QueueOperations<Item> {
  /**
   * The key identifies this one start. Video entries store it as their request id, while image
   * entries do without it.
   */
  startItem: (items: readonly Item[], id: string, key: string) => Item[];
  finishItem: (items: readonly Item[], id: string, outcome: ItemOutcome) => Item[];
  createOrderKey: () => string;
  read: (state: AppState) => Item[];
  /**
   * Returns a partial state and does not touch the store itself.
   */
  write: (items: Item[]) => Partial<AppState>;
  cancelJob: 'cancelProductJob' | 'cancelVideoJob';
}

export const imageQueueKind: QueueKind<ImageQueueItem> = {
  ...imageQueueOperations,
  // The wrapper drops the key on purpose: the third parameter of startImageQueueItem is the time,
  // so passing the function directly would record the key as a timestamp.
  startItem: (items, id) => startImageQueueItem(items, id),
  finishItem: finishImageQueueItem,
  createOrderKey: createId,
  read: ({ imageQueue }) => imageQueue,
  write: (imageQueue) => ({ imageQueue }),
  cancelJob: 'cancelProductJob',
};

export const videoQueueKind: QueueKind<VideoQueueItem> = {
  ...videoQueueOperations,
  startItem: startVideoQueueItem,
  finishItem: finishVideoQueueItem,
  createOrderKey: () => createVideoRequestId(),
  read: ({ videoQueue }) => videoQueue,
  write: (videoQueue) => ({ videoQueue }),
  cancelJob: 'cancelVideoJob',
};

/** Before other parameters come into the workspace: they would be saved into the entry that is open there. */
export function leaveEdit<Item extends AnyQueueItem>(kind: QueueKind<Item>, state: AppState): Partial<AppState> {
  const items = kind.read(state);
  const edited = items.find(isEdited);
  // An empty patch changes nothing, so callers can merge the result without asking whether an edit
  // was open.
  if (!edited) return {};
  // editedFrom holds the status from before the edit. It is read here and cleared in the next
  // step, which ends the edit; the changes made in the workspace are not saved.
  const restored = kind.restoreItemStatus(items, edited.id, edited.editedFrom!);
  return kind.write(restored.map((item) => (item.id === edited.id ? { ...item, editedFrom: undefined } : item)));
}
