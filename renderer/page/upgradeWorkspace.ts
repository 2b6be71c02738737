import type { AnyQueueItem, QueueOrder } from '../works/queueRecords.ts';
import { createVideoRequestId } from '../works/workspaceValues.ts';
import { interruptedMessage } from './generationWorkspaceText.ts';
import type { GenerationWorkspaceSnapshot } from './generationWorkspaceSnapshot.ts';

type StoredItem<Item> = Item & { attempt?: number };

/** Earlier versions found the order of an entry by its name and the number of its attempts. */
function readOrder({ id, attempt, snapshot }: StoredItem<AnyQueueItem>): QueueOrder {
  const key = attempt ? `${id}:${attempt}` : id;
  return 'estimatedCostCents' in snapshot
    ? { key, price: snapshot.estimatedCostCents }
    : { key: createVideoRequestId(key), price: snapshot.estimatedCostPoints };
}

/** They told by what a draft lacked that it was open for adjusting, or had lacked credits. */
function upgradeItem<Item extends AnyQueueItem>(item: StoredItem<Item>): Item {
  const { status, order, editedFrom, attempt, errorMessage, completedAt, resultCount, jobId } = item;
  if (order || editedFrom) return item;
  if (status !== 'draft') return { ...item, order: readOrder(item) };
  if (errorMessage) {
    const isUnpaid = attempt !== undefined && !completedAt;
    return { ...item, status: 'failed', order: { ...readOrder(item), isUnpaid } };
  }
  if (completedAt) return { ...item, status: resultCount ? 'completed' : 'canceled', order: readOrder(item) };
  return jobId ? { ...item, status: 'failed', errorMessage: interruptedMessage, order: readOrder(item) } : item;
}

/** Says what earlier versions have stored in the words of this one. Nothing becomes an order by that. */
export function upgradeWorkspace({ image, video, ...rest }: GenerationWorkspaceSnapshot): GenerationWorkspaceSnapshot {
  const { activeJob, sessionFailures } = image;
  return {
    ...rest,
    image: {
      ...image,
      // It had lost the pictures that were taken off the page, which its failures still know.
      activeJob: sessionFailures.find(({ job }) => job.id === activeJob?.id)?.job ?? activeJob,
      // What was being made anew is among the works.
      sessionFailures: sessionFailures.filter((entry) => !('retryKey' in entry && entry.retryKey)),
      queue: image.queue.map(upgradeItem),
    },
    video: { ...video, queue: video.queue.map(upgradeItem) },
  };
}
