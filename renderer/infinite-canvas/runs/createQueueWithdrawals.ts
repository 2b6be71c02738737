import { assetPathIdentity } from '../../../shared/assetPathIdentity.ts';
import { listTickedImages } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import type { CanvasQueueItem } from '../../../shared/records/workflow.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { isTerminalRunStep } from './canvasRunSteps.ts';
import { isRunnerSwitchedOn, isStartSure } from './runSelection.ts';
import { describeStart } from './tellRunnerNews.ts';

interface QueueAccess {
  findItems: (path: string) => CanvasQueueItem[];
  reload: () => Promise<void>;
}

/** Takes products out of the queue when their photos go, and brings them back when that is undone. */
export function createQueueWithdrawals(
  { store, bridge, saving, showCanvasMessage, tellFailure }: CanvasCore,
  { findItems, reload }: QueueAccess,
) {
  /** Removals and returns of the same picture may follow each other quickly. */
  let changes: Promise<void> = Promise.resolve();
  let knownSteps = 0;

  function inTurn(change: () => Promise<void>): Promise<void> {
    const turn = changes.then(change);
    changes = turn.catch(() => undefined);
    return turn;
  }

  const changeItems = (
    items: readonly CanvasQueueItem[],
    change: (item: CanvasQueueItem) => Promise<void>,
  ): Promise<void> =>
    inTurn(async () => {
      for (const item of items) await change(item);
      await reload();
    });

  /** What the user's edits have taken out of the queue or stopped, as it was before: taking them back restores it. */
  const withdrawn = new Map<string, CanvasQueueItem>();

  /** Those whose removal was taken back. */
  const returnedIds = new Set<string>();

  /** False if it has been noted since its last start. */
  function noteWithdrawal(item: CanvasQueueItem): boolean {
    if (withdrawn.get(item.id)?.attempt === item.attempt) return false;
    withdrawn.set(item.id, item);
    return true;
  }

  async function removeItem({ projectId, id, status }: CanvasQueueItem): Promise<void> {
    if (status === 'running') await bridge.cancelCanvasQueueItem(projectId, id);
    await bridge.removeCanvasQueueItem(projectId, id);
  }

  /** For an image that was taken out of its node and is ticked in no other. */
  async function dropImage(path: string): Promise<void> {
    const items = findItems(path);
    items.forEach(noteWithdrawal);
    await changeItems(items, removeItem);
  }

  /**
   * Keeps an item out of the next run. One that has been run is only stopped: its place in the queue holds its results,
   * and the steps that are paid and need not be ordered again.
   */
  async function withdrawItem(item: CanvasQueueItem): Promise<void> {
    noteWithdrawal(item);
    const { projectId, id, status, activeRunId } = item;
    if (!activeRunId) await bridge.removeCanvasQueueItem(projectId, id);
    else if (['pending', 'running', 'blocked'].includes(status)) await bridge.cancelCanvasQueueItem(projectId, id);
  }

  async function withdrawImage(path: string): Promise<void> {
    const items = findItems(path);
    items.forEach(noteWithdrawal);
    await changeItems(items, withdrawItem);
  }

  /** The photos of the queue nodes, and those of them that are to be made. */
  function listPhotos(workflowNodes = store.get().project.workflowNodes): Record<'held' | 'ticked', Set<string>> {
    const nodes = workflowNodes.filter(({ kind }) => kind === 'imageQueue');
    const identify = (paths: string[]): Set<string> => new Set(paths.map(assetPathIdentity));
    return {
      held: identify(nodes.flatMap(({ queueImagePaths = [] }) => queueImagePaths)),
      ticked: identify(nodes.flatMap(listTickedImages)),
    };
  }

  const isIn = (files: ReadonlySet<string>, { sourcePath, originalPath }: CanvasQueueItem): boolean =>
    files.has(assetPathIdentity(sourcePath)) || files.has(assetPathIdentity(originalPath));

  /** What an edit has taken away, such as an undone import or a deleted node, is not paid for either. */
  async function withdrawForgotten(before: ReadonlySet<string>): Promise<void> {
    const { ticked } = listPhotos();
    const forgotten = store
      .get()
      .queueItems.filter(
        (item) => !isTerminalRunStep({ status: item.status }) && isIn(before, item) && !isIn(ticked, item),
      )
      .filter(noteWithdrawal);
    if (forgotten.length === 0) return;
    await changeItems(forgotten, withdrawItem);
    showCanvasMessage(`已停止生成移除的 ${forgotten.length} 张图片。`);
  }

  /** A removal that is done again. */
  async function removeAgain(before: ReadonlySet<string>): Promise<void> {
    const { held } = listPhotos();
    const removed = store
      .get()
      .queueItems.filter((item) => returnedIds.has(item.id) && isIn(before, item) && !isIn(held, item));
    if (removed.length === 0) return;
    for (const item of removed) {
      noteWithdrawal(item);
      returnedIds.delete(item.id);
    }
    await changeItems(removed, removeItem);
  }

  /** What a step back or forth has brought back has its place and its results again, and is made if it was to be. */
  async function bringBack(before: Record<'held' | 'ticked', ReadonlySet<string>>): Promise<void> {
    const now = listPhotos();
    const hasReturned = (item: CanvasQueueItem): boolean =>
      (isIn(now.held, item) && !isIn(before.held, item)) || (isIn(now.ticked, item) && !isIn(before.ticked, item));
    const { id: projectId } = store.get().project;
    const returned = [...withdrawn.values()].filter((item) => item.projectId === projectId && hasReturned(item));
    if (returned.length === 0) return;
    const queuedIds = new Set(store.get().queueItems.map(({ id }) => id));
    for (const { id } of returned) {
      withdrawn.delete(id);
      if (!queuedIds.has(id)) returnedIds.add(id);
    }
    const isWanted = (item: CanvasQueueItem): boolean =>
      !isTerminalRunStep({ status: item.status }) && isIn(now.ticked, item);
    // The project is stored first: with the photos in it they go through what is behind their node, for the price that was
    // last confirmed.
    if (!(await saving.ensureCanvasSaved())) return;
    let restored: Promise<unknown>[] = [];
    await inTurn(async () => {
      restored = returned.map((item) =>
        bridge.enqueueCanvasImages({ projectId, returningItemId: item.id, isWanted: isWanted(item) }),
      );
      await reload();
    });
    if (isStartSure(store.get())) showCanvasMessage(describeStart(returned.filter(isWanted).length));
    // Those that have just been stopped go on once the cloud has heard of it.
    await Promise.all(restored).finally(reload);
  }

  function start(): () => void {
    let knownNodes = store.get().project.workflowNodes;
    return store.watch(
      ({ project }) => [project.workflowNodes],
      () => {
        const { project, undoStack, redoStack, historySteps } = store.get();
        const nodesBefore = knownNodes;
        knownNodes = project.workflowNodes;
        // What the user has changed can be taken back. All else comes from runs, or from another computer.
        const isEdit = [undoStack, redoStack].some((stack) => stack.at(-1)?.workflowNodes === nodesBefore);
        if (!isEdit) return;
        const before = listPhotos(nodesBefore);
        const isStep = historySteps !== knownSteps;
        knownSteps = historySteps;
        queueMicrotask(() => {
          if (isStep) {
            tellFailure(removeAgain(before.held));
            tellFailure(bringBack(before));
          }
          if (isRunnerSwitchedOn(store.get())) tellFailure(withdrawForgotten(before.ticked));
        });
      },
    );
  }

  return { start, noteWithdrawal, dropImage, withdrawItem, withdrawImage };
}
