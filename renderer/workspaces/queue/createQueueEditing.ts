import type { PageCore } from '../../page/createPageCore.ts';
import { type AnyQueueItem, findItemJob, hasActiveItems } from '../../works/generationQueue.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { isActiveJob, isStoppingJob } from '../../works/jobRecords.ts';
import { hasStatus, isNotRunning, renewOrder } from './createQueueOperations.ts';
import { type EditedQueue, leaveEdit, type QueueKind } from './queueKinds.ts';

export const failedCancelNotice = '取消请求暂未完成，任务仍会继续同步，请稍后重试。';

/** After so many milliseconds without a key, what was typed is meant as it stands. */
const typingPause = 2000;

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
export function createQueueEditing<Item extends AnyQueueItem>(
  { store, bridge, notices: { showToast }, workspaceKeeper }: PageCore,
  kind: QueueKind<Item>,
  texts: QueueTexts,
) {
  let typing: ReturnType<typeof setTimeout> | undefined;

  const read = (): EditedQueue<Item> => kind.read(store.get());
  /** May start the next entry at once, which says so: what else is to be said comes before. */
  const change = (queue: Partial<EditedQueue<Item>>): void => store.set(kind.write({ ...read(), ...queue }));

  /** Nobody wants any more what a run that was cut off has ordered for the entry. */
  async function stopOpenOrder(item: Item | undefined): Promise<void> {
    const { edited } = read();
    const status = item?.id === edited?.id ? edited?.formerStatus : item?.status;
    if (!item || status !== 'queued') return;
    try {
      const job = findItemJob(await bridge.listHistory(), item);
      if (job && isActiveJob(job)) await bridge[kind.cancelJob](job.id);
    } catch {
      showToast(failedCancelNotice, 'warn');
    }
  }

  function addItems(snapshots: readonly Item['snapshot'][], status: 'draft' | 'queued' = 'draft'): void {
    const added = snapshots.map((snapshot) => kind.createItem(snapshot, { status }));
    change({ items: kind.appendItems(read().items, added) });
    void workspaceKeeper.saveNow(); // a click is kept, whatever comes next
  }

  /** Saving the edited entry puts it back among those that wait for their turn. */
  const isRequeuedWhenSaved = (): boolean => read().edited?.formerStatus === 'queued';

  /** Adds a new entry, or saves into the one being edited. Answers whether that was possible. */
  function enqueue(snapshot: Item['snapshot'], status: 'draft' | 'queued', isGenerating: boolean): boolean {
    const { items, edited: open } = read();
    if (!open) {
      const added = isGenerating || hasActiveItems(items) ? texts.queued : texts.starting;
      showToast(status === 'draft' ? texts.drafted : added, 'success');
      addItems([snapshot], status);
      return true;
    }
    const edited = items.find(({ id }) => id === open.id);
    if (!edited || !isNotRunning(edited)) {
      change({ edited: null });
      showToast('该队列项已开始运行或已被移除，本次修改没有保存。', 'warn');
      return false;
    }
    void stopOpenOrder(edited);
    const newStatus = isRequeuedWhenSaved() ? 'queued' : status;
    showToast(newStatus === 'queued' ? texts.requeued : texts.saved, 'success');
    const replaced = kind.replaceItemSnapshot(items, open.id, snapshot, newStatus);
    change({ items: renewOrder(replaced, open.id), edited: null });
    return true;
  }

  /** The entry being edited waits: it would run with what it was before. */
  function startDrafts(): void {
    const { items, edited } = read();
    const drafts = items.filter(({ id, status }) => status === 'draft' && id !== edited?.id);
    const problems = drafts.flatMap((item) => kind.validateItem(item) ?? []);
    const count = drafts.length - problems.length;
    if (count === 0) return showToast(problems[0] ? texts.incomplete + problems[0] : texts.noDrafts, 'warn');
    showToast(texts.started(count, problems.length), 'success');
    const promoted = kind.promoteReadyDrafts(items);
    change({ items: promoted.map((item, index) => (item.id === edited?.id ? items[index]! : item)) });
  }

  /** Takes an entry out of the line while its parameters are open in the workspace. One that runs can't be edited. */
  function beginEdit(id: string): Item | undefined {
    const item = read().items.find((candidate) => candidate.id === id);
    if (!item || item.status === 'running') return undefined;
    if (id === read().edited?.id) return item;
    store.set(leaveEdit(kind, store.get()));
    change({ items: kind.returnItemToDraft(read().items, id), edited: { id, formerStatus: item.status } });
    return item;
  }

  function cancelEdit(): void {
    if (read().edited) showToast(texts.editingLeft);
    store.set(leaveEdit(kind, store.get()));
  }

  function removeQueueItem(id: string): void {
    const { items, edited } = read();
    void stopOpenOrder(items.find((item) => item.id === id));
    change({ items: kind.removeItem(items, id), edited: edited?.id === id ? null : edited });
  }

  function retryQueueItem(id: string): void {
    const item = read().items.find((candidate) => candidate.id === id);
    if (!item || !hasStatus('failed', 'canceled')(item)) return;
    const job = findItemJob(store.get().historyJobs, item);
    // It may have been made before it could be stopped: then it is paid, and comes to this entry.
    if (job && isStoppingJob(job)) return showToast(uiTexts.canceling);
    showToast(texts.retried, 'success');
    change({ items: renewOrder(kind.retryItem(read().items, id), id) });
  }

  /** Half a sentence must not be ordered when its turn comes. */
  function changeQueueItemPrompt(id: string, prompt: string): void {
    const queue = read();
    const isWaiting = queue.items.some((item) => item.id === id && item.status === 'queued');
    clearTimeout(typing);
    if (isWaiting) typing = setTimeout(() => store.set({ typedItemId: null }), typingPause);
    // Both at once: what was typed before may start with it.
    const items = kind.updateItemPrompt(queue.items, id, prompt);
    store.set({ ...kind.write({ ...queue, items }), typedItemId: isWaiting ? id : null });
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
    changeQueueItemPrompt,
    clearFinishedItems: (): void => change({ items: kind.clearFinishedItems(read().items) }),
  };
}
