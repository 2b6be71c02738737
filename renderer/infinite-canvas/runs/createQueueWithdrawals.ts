import { assetPathIdentity } from '../../../shared/assetPathIdentity.ts';
import { listTickedImages } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import { isUnasked } from '../../../shared/infiniteCanvas/isUnasked.ts';
import type { CanvasQueueItem } from '../../../shared/records/workflow.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { isTerminalRunStep } from './canvasRunSteps.ts';
import { isStartSure } from './runSelection.ts';
import { describeStart } from './tellRunnerNews.ts';

interface QueueAccess {
  findItems: (path: string) => CanvasQueueItem[];
  reload: () => Promise<void>;
}

type PhotoChange = (paths: readonly string[]) => Promise<void>;

const isUnfinished = ({ status }: CanvasQueueItem): boolean => !isTerminalRunStep({ status });

/** Takes products out of the queue when their photos go, and brings them back when that is undone. */
export function createQueueWithdrawals(
  { store, bridge, editing, saving, showCanvasMessage }: CanvasCore,
  { findItems, reload }: QueueAccess,
) {
  /** Removals and returns of the same picture may follow each other quickly. */
  let changes: Promise<void> = Promise.resolve();

  function inTurn(change: () => Promise<void>): Promise<void> {
    const turn = changes.then(change);
    changes = turn.catch(() => undefined);
    return turn;
  }

  /** What was taken out of the queue or stopped, as it was before. */
  const withdrawn = new Map<string, CanvasQueueItem>();

  function noteWithdrawal(item: CanvasQueueItem): void {
    if (withdrawn.get(item.id)?.attempt !== item.attempt) withdrawn.set(item.id, item);
  }

  const changeItems = (
    items: readonly CanvasQueueItem[],
    change: (item: CanvasQueueItem) => Promise<void>,
  ): Promise<void> => {
    items.forEach(noteWithdrawal);
    return inTurn(async () => {
      // At once: the workflow takes up what is still in the queue, and may have begun with some of them.
      const { queueItems } = store.get();
      await Promise.all(items.map((item) => change(queueItems.find(({ id }) => id === item.id) ?? item)));
      await reload();
    });
  };

  /** Those of the photos that no queue node has ticked. */
  function listUnticked(paths: readonly string[]): CanvasQueueItem[] {
    const queues = store.get().project.workflowNodes.filter(({ kind }) => kind === 'imageQueue');
    const ticked = new Set(queues.flatMap(listTickedImages).map(assetPathIdentity));
    return paths.filter((path) => !ticked.has(assetPathIdentity(path))).flatMap(findItems);
  }

  async function removeItem({ projectId, id, status }: CanvasQueueItem): Promise<void> {
    if (status === 'running') await bridge.cancelCanvasQueueItem(projectId, id);
    await bridge.removeCanvasQueueItem(projectId, id);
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

  /** For photos that were taken out of their node. */
  const dropPhotos: PhotoChange = (paths) => changeItems(listUnticked(paths), removeItem);

  async function withdrawItems(items: readonly CanvasQueueItem[]): Promise<void> {
    if (items.length === 0) return;
    await changeItems(items, withdrawItem);
    showCanvasMessage(`已停止生成移除的 ${items.length} 张图片。`);
  }

  /** For photos that sit out, that went with their node, or whose import was undone: none of them is paid for either. */
  const withdrawPhotos: PhotoChange = (paths) =>
    withdrawItems(listUnticked(paths).filter((item) => isUnfinished(item) || isUnasked(item)));

  /** They have their places and their results again, and are made if they were to be. */
  const returnPhotos: PhotoChange = async (paths) => {
    const { id: projectId } = store.get().project;
    const files = new Set(paths.map(assetPathIdentity));
    const returned = [...withdrawn.values()].filter(
      (item) =>
        item.projectId === projectId &&
        [item.sourcePath, item.originalPath].some((path) => files.has(assetPathIdentity(path))),
    );
    if (returned.length === 0) return;
    for (const { id } of returned) withdrawn.delete(id);
    // The project is stored first: with the photos in it they go through what is behind their node.
    if (!(await saving.ensureCanvasSaved())) return;
    let restored: Promise<unknown>[] = [];
    await inTurn(async () => {
      restored = returned.map((item) =>
        bridge.enqueueCanvasImages({ projectId, returningItemId: item.id, isWanted: isUnfinished(item) }),
      );
      await reload();
    });
    if (isStartSure(store.get())) showCanvasMessage(describeStart(returned.filter(isUnfinished).length));
    // Those that have just been stopped go on once the cloud has heard of it.
    await Promise.all(restored).finally(reload);
  };

  /** Remembers an edit that takes photos out, or brings them in, with what it means for their products. */
  function pushPhotoStep(undo: PhotoChange, redo: PhotoChange, listPhotos: () => readonly string[]): void {
    const elsewhere = { undo: () => undo(listPhotos()), redo: () => redo(listPhotos()) };
    editing.pushUndoSnapshot({ ...editing.captureUndoSnapshot(), elsewhere });
  }

  return { dropPhotos, withdrawItem, withdrawItems, withdrawPhotos, returnPhotos, pushPhotoStep };
}
