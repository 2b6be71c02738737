import type { AppState } from '../../page/AppState.ts';
import type { PageCore } from '../../page/createPageCore.ts';
import {
  clearFinishedItems,
  failedCancelNotice,
  findRetryProblem,
  hasActiveItems,
  hasOpenOrder,
  isReplaceable,
  type QueueOperations,
  removeItem,
  restoreItemStatus,
  returnItemToDraft,
  uneditableNotice,
} from '../../works/generationQueue.ts';
import type { GenerationQueueStatus, ImageQueueItem, VideoQueueItem } from '../../works/queueRecords.ts';

interface EditedQueue<Item> {
  items: Item[];
  /** The entry whose parameters are open in the workspace. */
  editedId: string | null;
}

/** Where the page's state holds the queue. */
interface QueuePlace<Item> {
  read: (state: AppState) => EditedQueue<Item>;
  write: (queue: EditedQueue<Item>) => Partial<AppState>;
}

interface QueueTexts {
  drafted: string;
  /** Added behind others, or else as the next to be made. */
  queued: string;
  starting: string;
  saved: string;
  requeued: string;
  editingLeft: string;
  retried: string;
  noDrafts: string;
  /** The first problem follows. */
  incomplete: string;
  started: (count: number, incompleteCount: number) => string;
}

/** What the user does with the entries of a queue before and after they run. Both queues work alike. */
export function createQueueEditing<Item extends ImageQueueItem | VideoQueueItem>(
  { store, notices: { showToast } }: PageCore,
  place: QueuePlace<Item>,
  operations: QueueOperations<Item>,
  texts: QueueTexts,
  stopJob: (jobId: string) => Promise<unknown>,
) {
  /** What the edited entry was before its editing began. */
  let statusBeforeEdit: GenerationQueueStatus = 'draft';

  const read = (): EditedQueue<Item> => place.read(store.get());
  /** May start the next entry at once, which says so: what else is to be said comes before. */
  const change = (queue: Partial<EditedQueue<Item>>): void => store.set(place.write({ ...read(), ...queue }));

  /** Nobody wants any more what a run that was cut off has ordered for the entry. One that has ended stays as it is. */
  function stopOpenOrder(item: Item | undefined): void {
    const status = item?.id === read().editedId ? statusBeforeEdit : item?.status;
    if (item?.jobId && status === 'failed') stopJob(item.jobId).catch(() => showToast(failedCancelNotice, 'warn'));
  }

  function addItems(snapshots: readonly Item['snapshot'][], status: 'draft' | 'queued' = 'draft'): void {
    const added = snapshots.map((snapshot) => operations.createItem(snapshot, { status }));
    change({ items: operations.appendItems(read().items, added) });
  }

  /** Saving the edited entry puts it back among those that wait for their turn. */
  const isRequeuedWhenSaved = (): boolean => read().editedId !== null && statusBeforeEdit === 'queued';

  /** Adds a new entry, or saves into the one being edited. Answers whether that was possible. */
  function enqueue(snapshot: Item['snapshot'], status: 'draft' | 'queued', isGenerating: boolean): boolean {
    const { items, editedId } = read();
    if (!editedId) {
      const added = isGenerating || hasActiveItems(items) ? texts.queued : texts.starting;
      showToast(status === 'draft' ? texts.drafted : added, 'success');
      addItems([snapshot], status);
      return true;
    }
    if (!isReplaceable(items, editedId)) {
      change({ editedId: null });
      showToast(uneditableNotice, 'warn');
      return false;
    }
    stopOpenOrder(items.find(({ id }) => id === editedId));
    const newStatus = isRequeuedWhenSaved() ? 'queued' : status;
    showToast(newStatus === 'queued' ? texts.requeued : texts.saved, 'success');
    change({ items: operations.replaceItemSnapshot(items, editedId, snapshot, newStatus), editedId: null });
    return true;
  }

  /** The entry being edited waits: it would run with what it was before. */
  function startDrafts(): void {
    const { items, editedId } = read();
    const drafts = items.filter(({ id, status }) => status === 'draft' && id !== editedId);
    const problems = drafts.flatMap((item) => operations.validateItem(item) ?? []);
    const count = drafts.length - problems.length;
    if (count === 0) return showToast(problems[0] ? texts.incomplete + problems[0] : texts.noDrafts, 'warn');
    showToast(texts.started(count, problems.length), 'success');
    const promoted = operations.promoteReadyDrafts(items);
    change({ items: promoted.map((item, index) => (item.id === editedId ? items[index]! : item)) });
  }

  /** Takes an entry out of the line while its parameters are open in the workspace. One that runs can't be edited. */
  function beginEdit(id: string): Item | undefined {
    const item = read().items.find((candidate) => candidate.id === id);
    if (!item || item.status === 'running') return undefined;
    if (id !== read().editedId) {
      leaveEdit();
      statusBeforeEdit = item.status;
    }
    change({ items: returnItemToDraft(read().items, id), editedId: id });
    return item;
  }

  /** An entry whose editing ends without saving is what it was before. */
  function leaveEdit(): void {
    const { items, editedId } = read();
    if (editedId) change({ items: restoreItemStatus(items, editedId, statusBeforeEdit), editedId: null });
  }

  function cancelEdit(): void {
    if (read().editedId) showToast(texts.editingLeft);
    leaveEdit();
  }

  function removeQueueItem(id: string): void {
    const { items, editedId } = read();
    stopOpenOrder(items.find((item) => item.id === id));
    change({ items: removeItem(items, id), editedId: editedId === id ? null : editedId });
  }

  function retryQueueItem(id: string): void {
    const { items } = read();
    const problem = findRetryProblem(items, id, store.get().historyJobs);
    if (problem) return showToast(problem, 'warn');
    showToast(texts.retried, 'success');
    change({ items: operations.retryItem(items, id) });
  }

  /** An entry whose order is open has not ended. */
  function clearItems(): void {
    const { items } = read();
    const { historyJobs } = store.get();
    const kept = new Set([...clearFinishedItems(items), ...items.filter((item) => hasOpenOrder(item, historyJobs))]);
    change({ items: items.filter((item) => kept.has(item)) });
  }

  return {
    addItems,
    isRequeuedWhenSaved,
    enqueue,
    startDrafts,
    beginEdit,
    cancelEdit,
    removeQueueItem,
    retryQueueItem,
    changeQueueItemPrompt: (id: string, prompt: string): void =>
      change({ items: operations.updateItemPrompt(read().items, id, prompt) }),
    clearFinishedItems: clearItems,
  };
}
