import { assetPathIdentity, sameAssetPath } from '../../../shared/assetPathIdentity.ts';
import { listTickedImages } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import { resolveImportedQueueImagePaths } from '../../../shared/infiniteCanvas/resolveImportedQueueImagePaths.ts';
import { mapWithLimit } from '../../../shared/mapWithLimit.ts';
import type { ImportedImage } from '../../../shared/records/images.ts';
import type { CanvasQueueItem } from '../../../shared/records/workflow.ts';
import { uniqueValues } from '../../../shared/uniqueValues.ts';
import { fileNameFromPath } from '../../works/fileNames.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { isTerminalRunStep } from './canvasRunSteps.ts';
import { removeImageFromQueueNode } from './queueNodeImages.ts';
import { createRunSaving } from './createRunSaving.ts';
import { isRunnerSwitchedOn } from './runSelection.ts';
import { describeStart } from './tellRunnerNews.ts';

/** Each import decodes a photo. */
const importsAtOnce = 4;

export type RunnerQueue = ReturnType<typeof createRunnerQueue>;

/** The product images that wait in the main process to be taken through the workflow, each once. */
export function createRunnerQueue(core: CanvasCore) {
  const { store, bridge, runner, saving, editing, showCanvasMessage, tellFailure } = core;
  const saveForRun = createRunSaving(core);

  /** Removals and returns of the same picture may follow each other quickly. */
  let changes: Promise<void> = Promise.resolve();
  let knownSteps = 0;

  function inTurn(change: () => Promise<void>): Promise<void> {
    const turn = changes.then(change);
    changes = turn.catch(() => undefined);
    return turn;
  }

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

  const findItems = (path: string): CanvasQueueItem[] =>
    store
      .get()
      .queueItems.filter(
        ({ sourcePath, originalPath }) => sameAssetPath(sourcePath, path) || sameAssetPath(originalPath, path),
      );

  function showQueue(queueItems: CanvasQueueItem[]): void {
    store.set(({ selectedQueueItemId }) => ({
      queueItems,
      selectedQueueItemId: selectedQueueItemId ?? queueItems[0]?.id ?? null,
    }));
  }

  /**
   * Answers the whole queue, or nothing when the project could not be saved or another one has been opened meanwhile.
   * `prepare` is called before: a running workflow takes up a queued image at once.
   */
  async function enqueueRunnerImages(
    filePaths: string[],
    prepare?: (filePaths: string[]) => void,
  ): Promise<CanvasQueueItem[]> {
    if (isRunnerSwitchedOn(store.get())) prepare?.(filePaths);
    const project = await saveForRun();
    if (!project) return [];
    showCanvasMessage(`正在加入 ${filePaths.length} 张商品图…`);
    const queueItems = await bridge.enqueueCanvasImages({ projectId: project.id, filePaths });
    if (store.get().project.id !== project.id) return [];
    showQueue(queueItems);
    showCanvasMessage(`队列中共有 ${queueItems.length} 张商品图。`);
    return queueItems;
  }

  /** What is queued while the workflow runs is ordered at once, and would fail while the node leads nowhere. */
  const mustWait = (nodeId?: string): boolean =>
    isRunnerSwitchedOn(store.get()) &&
    !store.get().project.workflowEdges.some(({ fromNodeId }) => fromNodeId === nodeId);

  /**
   * The copies of images that a node may hold, made if need be; never the user's own files. They are queued as well,
   * unless they must wait in the node until a run takes them in. Files that can't be read are named.
   */
  async function stageImagesForQueue(
    paths: string[],
    nodeId?: string,
    prepare?: (filePaths: string[]) => void,
  ): Promise<{ staged: string[]; unreadable: string[] }> {
    const unknown = paths.filter((path) => findItems(path).length === 0);
    const imports = await mapWithLimit(unknown, importsAtOnce, (path) => bridge.importImage(path));
    const images = imports.flatMap((outcome) => (outcome.status === 'fulfilled' ? [outcome.value] : []));
    const known = paths.flatMap((path) => findItems(path)[0]?.sourcePath ?? []);
    const staged = uniqueValues([...known, ...(await queueImports(images, nodeId, prepare))]);
    const failure = imports.find((outcome) => outcome.status === 'rejected');
    if (staged.length === 0 && failure) throw failure.reason;
    const unreadable = unknown.filter((_path, index) => imports[index]!.status === 'rejected');
    return { staged, unreadable: unreadable.map((path) => fileNameFromPath(path, '图片')) };
  }

  /** Answers what the node is to hold of them. */
  async function queueImports(
    images: ImportedImage[],
    nodeId?: string,
    prepare?: (filePaths: string[]) => void,
  ): Promise<string[]> {
    const paths = images.map(({ sourceImagePath }) => sourceImagePath);
    if (mustWait(nodeId)) {
      const { queueItems } = store.get();
      return images.map((image, index) => resolveImportedQueueImagePaths([image], queueItems)[0] ?? paths[index]!);
    }
    return paths.length > 0 ? resolveImportedQueueImagePaths(images, await enqueueRunnerImages(paths, prepare)) : [];
  }

  /** What the user should know after adding these images. */
  function describeStartOf(paths: readonly string[]): string {
    const isTakenUp = (path: string): boolean => findItems(path).some(({ status }) => !isTerminalRunStep({ status }));
    return describeStart(isRunnerSwitchedOn(store.get()) ? paths.filter(isTakenUp).length : 0);
  }

  const reload = (): Promise<void> => runner.reloadCanvasQueue(store.get().project.id);

  async function cancelRunnerQueueItem({ projectId, id }: CanvasQueueItem): Promise<void> {
    await bridge.cancelCanvasQueueItem(projectId, id);
    await reload();
  }

  /** Also takes the image out of the nodes that list it. */
  async function removeRunnerQueueItem(item: CanvasQueueItem): Promise<void> {
    const { projectId, id, sourcePath } = item;
    noteWithdrawal(item);
    await bridge.removeCanvasQueueItem(projectId, id);
    editing.pushUndoSnapshot();
    const { workflowNodes } = store.get().project;
    editing.changeProject({
      workflowNodes: workflowNodes.map((node) =>
        node.kind === 'imageQueue' ? removeImageFromQueueNode(node, sourcePath) : node,
      ),
    });
    await saving.saveInfiniteCanvas({ silent: true });
    await reload();
  }

  const isTickedElsewhere = (path: string, nodeId: string): boolean =>
    store
      .get()
      .project.workflowNodes.some(
        (node) =>
          node.kind === 'imageQueue' &&
          node.id !== nodeId &&
          listTickedImages(node).some((ticked) => sameAssetPath(ticked, path)),
      );

  async function removeItem({ projectId, id, status }: CanvasQueueItem): Promise<void> {
    if (status === 'running') await bridge.cancelCanvasQueueItem(projectId, id);
    await bridge.removeCanvasQueueItem(projectId, id);
  }

  /** For an image that was taken out of its node and is ticked in no other. */
  async function dropImage(path: string): Promise<void> {
    const items = findItems(path);
    items.forEach(noteWithdrawal);
    await inTurn(async () => {
      for (const item of items) await removeItem(item);
      await reload();
    });
  }

  /**
   * Keeps an item out of the next run. One that has been run is only stopped: its place in the queue holds its results,
   * and the steps that are paid and need not be ordered again.
   */
  async function withdrawItem({ projectId, id, status, activeRunId }: CanvasQueueItem): Promise<void> {
    if (!activeRunId) await bridge.removeCanvasQueueItem(projectId, id);
    else if (['pending', 'running', 'blocked'].includes(status)) await bridge.cancelCanvasQueueItem(projectId, id);
  }

  async function withdrawImage(path: string): Promise<void> {
    const items = findItems(path);
    items.forEach(noteWithdrawal);
    await inTurn(async () => {
      for (const item of items) await withdrawItem(item);
      await reload();
    });
  }

  /** The photos of the queue nodes, and those of them that are to be made. */
  function listPhotos(): Record<'held' | 'ticked', Set<string>> {
    const nodes = store.get().project.workflowNodes.filter(({ kind }) => kind === 'imageQueue');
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
    await inTurn(async () => {
      for (const item of forgotten) await withdrawItem(item);
      await reload();
    });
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
    await inTurn(async () => {
      for (const item of removed) await removeItem(item);
      await reload();
    });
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
    // The project is stored first: with the photos in it they go through what is behind their node.
    if (!(await saveForRun())) return;
    let restored: Promise<void>[] = [];
    await inTurn(async () => {
      restored = returned.map((item) => bridge.restoreCanvasQueueItem(item.projectId, item.id, isWanted(item)));
      await reload();
    });
    if (isRunnerSwitchedOn(store.get())) showCanvasMessage(describeStart(returned.filter(isWanted).length));
    // Those that have just been stopped go on once the cloud has heard of it.
    await Promise.all(restored).finally(reload);
  }

  const start = (): (() => void) =>
    store.watch(
      // Every edit begins with an undo entry, while the nodes are still as they were.
      ({ redoStack }) => [redoStack],
      () => {
        const before = listPhotos();
        const { historySteps } = store.get();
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

  return {
    start,
    saveForRun,
    findItems,
    describeStartOf,
    showQueue,
    mustWait,
    enqueueRunnerImages,
    queueImports,
    stageImagesForQueue,
    cancelRunnerQueueItem,
    removeRunnerQueueItem,
    isTickedElsewhere,
    dropImage,
    withdrawItem,
    withdrawImage,
  };
}
