import type { AppState } from '../../page/AppState.ts';
import type { PageCore } from '../../page/createPageCore.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { findItemJob, hasActiveItems, isEdited, isUnpaid, readItemPrice } from '../../works/generationQueue.ts';
import { isStoppingJob } from '../../works/jobRecords.ts';
import { judgeQueueItem, type QueueItemFate } from '../../works/judgeQueueItem.ts';
import type { AnyQueueItem } from '../../works/queueRecords.ts';
import { hasStatus } from './createQueueOperations.ts';
import { leaveEdit, type QueueKind } from './queueKinds.ts';

export const failedCancelNotice = '取消请求暂未完成，任务仍会继续同步，请稍后重试。';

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

const isRetriable = hasStatus('failed', 'canceled');

/** What the user does with the entries of a queue before and after they run. Both queues work alike. */
export function createQueueEditing<Item extends AnyQueueItem>(
  { store, bridge, notices: { showToast }, workspaceKeeper }: PageCore,
  kind: QueueKind<Item>,
  texts: QueueTexts,
  /** Of an entry that begins anew. What that job lacks is ordered with the entry, not beside it. */
  forgetFailures: (jobId: string) => void = () => undefined,
) {
  const read = (): Item[] => kind.read(store.get());
  const find = (id: string): Item | undefined => read().find((item) => item.id === id);
  /** Saves each click at once. It may start an entry, whose message is the one to stay: show others before. */
  function change(state: Partial<AppState>): void {
    store.set(state);
    void workspaceKeeper.saveNow();
  }

  /** The user's click, and the only way by which anything is ordered. Each time is a wish of its own. */
  function order(items: readonly Item[], ids: readonly string[]): void {
    const orderItem = (item: Item): Item => ({
      ...item,
      order: { key: kind.createOrderKey(), price: readItemPrice(item) },
    });
    for (const { id, jobId } of read()) {
      if (jobId && items.some((item) => item.id === id && !item.jobId)) forgetFailures(jobId);
    }
    change(kind.write(items.map((item) => (ids.includes(item.id) ? orderItem(item) : item))));
  }

  const judge = (item: Item, jobs = store.get().historyJobs): QueueItemFate =>
    judgeQueueItem(item, findItemJob(jobs, item));

  const isStopping = (item: Item): boolean => {
    const job = findItemJob(store.get().historyJobs, item);
    return job !== undefined && isStoppingJob(job);
  };

  /** Nobody wants any more what the cloud is making for the entry. */
  async function stopOpenOrder(item: Item): Promise<void> {
    const asked = { ...item, status: item.editedFrom ?? item.status };
    if (judge(asked) === 'over' || judge(asked) === 'undecided') return;
    try {
      const jobs = await bridge.listHistory('without-prompts');
      if (['making', 'arrives'].includes(judge(asked, jobs))) await bridge[kind.cancelJob](findItemJob(jobs, item)!.id);
    } catch {
      showToast(failedCancelNotice, 'warn');
    }
  }

  function addItems(snapshots: readonly Item['snapshot'][], status: 'draft' | 'queued' = 'draft'): void {
    const added = snapshots.map((snapshot) => kind.createItem(snapshot, { status }));
    order(kind.appendItems(read(), added), status === 'queued' ? added.map(({ id }) => id) : []);
  }

  /** Saving the edited entry puts it back among those that wait for their turn. */
  const isRequeuedWhenSaved = (): boolean => read().some(({ editedFrom }) => editedFrom === 'queued');

  /** Adds a new entry, or saves into the one being edited. */
  function enqueue(snapshot: Item['snapshot'], status: 'draft' | 'queued', isGenerating: boolean): void {
    const items = read();
    const edited = items.find(isEdited);
    if (!edited) {
      const added = isGenerating || hasActiveItems(items) ? texts.queued : texts.starting;
      showToast(status === 'draft' ? texts.drafted : added, 'success');
      return addItems([snapshot], status);
    }
    void stopOpenOrder(edited);
    const newStatus = isRequeuedWhenSaved() ? 'queued' : status;
    showToast(newStatus === 'queued' ? texts.requeued : texts.saved, 'success');
    const saved = kind
      .replaceItemSnapshot(items, edited.id, snapshot, newStatus)
      .map((item) => (item.id === edited.id ? { ...item, editedFrom: undefined, order: undefined } : item));
    order(saved, newStatus === 'queued' ? [edited.id] : []);
  }

  /** The entry being edited waits: it would run with what it was before. */
  function startDrafts(): void {
    const items = read();
    const drafts = items.filter((item) => item.status === 'draft' && !isEdited(item));
    const ready = drafts.filter((item) => !kind.validateItem(item)).map(({ id }) => id);
    if (ready.length === 0) {
      const problem = drafts[0] && kind.validateItem(drafts[0]);
      return showToast(problem ? texts.incomplete + problem : texts.noDrafts, 'warn');
    }
    showToast(texts.started(ready.length, drafts.length - ready.length), 'success');
    order(
      items.flatMap((item) => (ready.includes(item.id) ? kind.promoteReadyDrafts([item]) : item)),
      ready,
    );
  }

  /** Takes an entry out of the line while its parameters are open in the workspace. One that runs can't be edited. */
  function beginEdit(id: string): Item | undefined {
    const item = find(id);
    if (!item || item.status === 'running') return undefined;
    if (isEdited(item)) return item;
    if (isStopping(item)) {
      showToast(uiTexts.canceling);
      return undefined;
    }
    store.set(leaveEdit(kind, store.get()));
    const drafted = kind.returnItemToDraft(read(), id);
    const opening = { editedFrom: item.status, hasOtherPhotos: undefined };
    change(kind.write(drafted.map((entry) => (entry.id === id ? { ...entry, ...opening } : entry))));
    return item;
  }

  function cancelEdit(): void {
    if (read().some(isEdited)) showToast(texts.editingLeft);
    change(leaveEdit(kind, store.get()));
  }

  function removeQueueItem(id: string): void {
    const item = find(id);
    if (item) void stopOpenOrder(item);
    change(kind.write(kind.removeItem(read(), id)));
  }

  function retryItems(items: readonly Item[]): void {
    const ended = items.filter((item) => isRetriable(item) && judge(item) === 'over');
    const ids = ended.filter((item) => !isStopping(item)).map(({ id }) => id);
    // It may have been made before it could be stopped: then it is paid, and comes to this entry.
    if (ended.length > ids.length) showToast(uiTexts.canceling);
    if (ids.length === 0) return;
    showToast(texts.retried, 'success');
    order(
      ids.reduce((list, id) => kind.retryItem(list, id), read()),
      ids,
    );
  }

  function changeQueueItemPrompt(id: string, prompt: string): void {
    const isBeingTyped = store.get().typedItemId === id;
    const items = kind.updateItemPrompt(read(), id, prompt);
    store.set(kind.write(items.map((item) => (item.id === id && isBeingTyped ? { ...item, isBeingTyped } : item))));
  }

  /** The entry in whose prompt the cursor is. What was typed before is meant as it stands, and may start now. */
  function setTypedItem(typedItemId: string | null): void {
    const items = read().map((item) => (item.isBeingTyped ? { ...item, isBeingTyped: undefined } : item));
    change({ typedItemId, ...kind.write(items) });
  }

  return {
    addItems,
    isRequeuedWhenSaved,
    enqueue,
    startDrafts,
    beginEdit,
    cancelEdit,
    removeQueueItem,
    retryQueueItem: (id: string): void => retryItems(read().filter((item) => item.id === id)),
    /** One click, once credits have been bought. */
    retryUnpaidItems: (): void => retryItems(read().filter(isUnpaid)),
    changeQueueItemPrompt,
    setTypedItem,
    clearFinishedItems: (): void => change(kind.write(kind.clearFinishedItems(read()))),
  };
}
