import { isTerminalStatus, isUnpaid } from '../../works/generationQueue.ts';
import type { AnyQueueItem, GenerationQueueStatus } from '../../works/queueRecords.ts';
import { createId } from '../../utils/createId.ts';

export const timestamp = (): string => new Date().toISOString();

interface NewItemOptions {
  id?: string;
  now?: string;
  status?: GenerationQueueStatus;
}

export interface ItemOutcome {
  status: GenerationQueueStatus;
  jobId?: string;
  resultCount?: number;
  errorMessage?: string;
  now?: string;
}

/** What a new attempt starts without. */
export const clearedOutcome = {
  requestId: undefined,
  jobId: undefined,
  resultCount: undefined,
  errorMessage: undefined,
  completedAt: undefined,
} as const;

export const hasStatus =
  (...statuses: GenerationQueueStatus[]) =>
  ({ status }: AnyQueueItem): boolean =>
    statuses.includes(status);

const isNotRunning = ({ status }: AnyQueueItem): boolean => status !== 'running';

/** Changes the entry with this id when `accepts` agrees. */
export function changeItem<Item extends AnyQueueItem>(
  items: readonly Item[],
  id: string,
  now: string,
  accepts: (item: Item) => boolean,
  change: object | ((item: Item) => object),
): Item[] {
  return items.map((item) => {
    if (item.id !== id || !accepts(item)) return item;
    const changed = { ...item, ...(typeof change === 'function' ? (change(item) as object) : change), updatedAt: now };
    // The key of an order leaves the entry with it.
    if ('requestId' in changed && !changed.requestId) delete changed.requestId;
    return changed;
  });
}

export function finishItem<Item extends AnyQueueItem>(
  items: readonly Item[],
  id: string,
  { status, errorMessage, jobId, resultCount, now = timestamp() }: ItemOutcome,
  accepts: (item: Item) => boolean = () => true,
): Item[] {
  return changeItem(items, id, now, accepts, (item) => ({
    status,
    errorMessage,
    completedAt: now,
    requestId: undefined,
    jobId: jobId ?? item.jobId,
    resultCount: resultCount ?? item.resultCount,
  }));
}

/** In what the entries of one queue differ from those of the other. */
interface QueueDifferences<Item extends AnyQueueItem> {
  name: 'image' | 'video';
  cloneSnapshot: (snapshot: Item['snapshot']) => Item['snapshot'];
  /** The first thing that an entry lacks, as a sentence, or null. */
  validateItem: (item: Item) => string | null;
  withPrompt: (snapshot: Item['snapshot'], prompt: string) => Item['snapshot'];
  withPrice: (snapshot: Item['snapshot'], price: number) => Item['snapshot'];
}

export type QueueOperations<Item extends AnyQueueItem> = ReturnType<typeof createQueueOperations<Item>>;

/**
 * What both queues do alike. Lists and entries are never changed in place: every operation answers a new list, and an
 * entry in a status that an operation does not accept stays as it is.
 */
export function createQueueOperations<Item extends AnyQueueItem>(differences: QueueDifferences<Item>) {
  const { name, cloneSnapshot, validateItem, withPrompt, withPrice } = differences;
  const createItemId = (): string => `${name}-queue-${createId()}`;
  /** An entry shares no list and no record with the workspace that it was taken from. */
  const cloneItem = (item: Item): Item => ({ ...item, snapshot: cloneSnapshot(item.snapshot) });
  return {
    validateItem,
    createItemId,
    cloneItem,

    createItem: (snapshot: Item['snapshot'], options: NewItemOptions = {}): Item => {
      const { id = createItemId(), now = timestamp(), status = 'draft' } = options;
      return { id, createdAt: now, updatedAt: now, status, snapshot: cloneSnapshot(snapshot) } as Item;
    },

    appendItems: (items: readonly Item[], added: readonly Item[]): Item[] => [...items, ...added.map(cloneItem)],

    findNextQueuedItem: (items: readonly Item[]): Item | null => items.find(hasStatus('queued')) ?? null,

    /** Queues the drafts that lack nothing. */
    promoteReadyDrafts: (items: readonly Item[], now = timestamp()): Item[] =>
      items.map((item) =>
        item.status === 'draft' && !validateItem(item)
          ? { ...item, status: 'queued', errorMessage: undefined, updatedAt: now }
          : item,
      ),

    updateItemPrompt: (items: readonly Item[], id: string, prompt: string, now = timestamp()): Item[] =>
      changeItem(items, id, now, hasStatus('draft', 'queued'), ({ snapshot }) => ({
        snapshot: withPrompt(snapshot, prompt),
      })),

    setItemPrice: (items: readonly Item[], id: string, price: number, now = timestamp()): Item[] =>
      changeItem(
        items,
        id,
        now,
        () => true,
        ({ snapshot }) => ({ snapshot: withPrice(snapshot, price) }),
      ),

    replaceItemSnapshot: (
      items: readonly Item[],
      id: string,
      snapshot: Item['snapshot'],
      status: GenerationQueueStatus = 'draft',
      now = timestamp(),
    ): Item[] => {
      const change = { ...clearedOutcome, status, snapshot: cloneSnapshot(snapshot) };
      return changeItem(items, id, now, isNotRunning, change);
    },

    returnItemToDraft: (items: readonly Item[], id: string, now = timestamp()): Item[] =>
      changeItem(items, id, now, isNotRunning, { status: 'draft' }),

    restoreItemStatus: (items: readonly Item[], id: string, status: GenerationQueueStatus, now = timestamp()): Item[] =>
      changeItem(items, id, now, hasStatus('draft'), { status }),

    retryItem: (items: readonly Item[], id: string, now = timestamp()): Item[] =>
      changeItem(items, id, now, hasStatus('failed', 'canceled'), { ...clearedOutcome, status: 'queued' }),

    /** For an entry whose run was cut off: the same order waits for another one. */
    requeueItem: (items: readonly Item[], id: string, now = timestamp()): Item[] =>
      changeItem(items, id, now, hasStatus('running'), { status: 'queued', requestId: undefined }),

    removeItem: (items: readonly Item[], id: string): Item[] =>
      items.filter((item) => item.id !== id || item.status === 'running'),

    /** What lacked credits, or has a new price, still waits for the user. */
    clearFinishedItems: (items: readonly Item[]): Item[] =>
      items.filter((item) => !isTerminalStatus(item.status) || isUnpaid(item)),
  };
}
