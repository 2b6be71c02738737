import { sameAssetPath } from '../../../shared/assetPathIdentity.ts';
import { listTickedImages } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import { resolveImportedQueueImagePaths } from '../../../shared/infiniteCanvas/resolveImportedQueueImagePaths.ts';
import { mapWithLimit } from '../../../shared/mapWithLimit.ts';
import type { ImportedImage } from '../../../shared/records/images.ts';
import type { CanvasQueueItem } from '../../../shared/records/workflow.ts';
import { uniqueValues } from '../../../shared/uniqueValues.ts';
import { fileNameFromPath } from '../../../shared/fileNames.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { isTerminalRunStep } from './canvasRunSteps.ts';
import { removeImageFromQueueNode } from './queueNodeImages.ts';
import { createQueueWithdrawals } from './createQueueWithdrawals.ts';
import { createRunSaving } from './createRunSaving.ts';
import { exceedsAgreement } from './nodeCosts.ts';
import { isRunnerSwitchedOn, isStartSure } from './runSelection.ts';
import { describeStart } from './tellRunnerNews.ts';

/** Each import decodes a photo. */
const importsAtOnce = 4;

export type RunnerQueue = ReturnType<typeof createRunnerQueue>;

/** The product images that wait in the main process to be taken through the workflow, each once. */
export function createRunnerQueue(core: CanvasCore) {
  const { store, bridge, runner, saving, editing, showCanvasMessage } = core;
  const saveForRun = createRunSaving(core);

  const arrivals = new Set<Promise<void>>();

  /** Photos on their way into a queue node. */
  async function noteArrival(arrival: Promise<void>): Promise<void> {
    arrivals.add(arrival);
    await arrival.finally(() => arrivals.delete(arrival));
  }

  const findItems = (path: string): CanvasQueueItem[] =>
    store
      .get()
      .queueItems.filter(
        ({ sourcePath, originalPath }) => sameAssetPath(sourcePath, path) || sameAssetPath(originalPath, path),
      );

  function showQueue(queueItems: CanvasQueueItem[]): void {
    store.set({ queueItems });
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
    const mustAsk = isRunnerSwitchedOn(store.get()) && filePaths.some((path) => exceedsAgreement(store.get(), path));
    const request = { projectId: project.id, filePaths, ...(mustAsk && { isWanted: false }) };
    const queueItems = await bridge.enqueueCanvasImages(request);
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
    if (nodeId && !store.get().project.workflowNodes.some(({ id }) => id === nodeId)) {
      throw new Error('目标图片队列已不存在，图片没有加入。'); // another canvas may have been opened
    }
    if (mustWait(nodeId)) {
      const { queueItems } = store.get();
      return images.map((image, index) => resolveImportedQueueImagePaths([image], queueItems)[0] ?? paths[index]!);
    }
    return paths.length > 0 ? resolveImportedQueueImagePaths(images, await enqueueRunnerImages(paths, prepare)) : [];
  }

  /** What the user should know after adding these images. */
  function describeStartOf(paths: readonly string[]): string {
    const isTakenUp = (path: string): boolean => findItems(path).some(({ status }) => !isTerminalRunStep({ status }));
    return describeStart(isStartSure(store.get()) ? paths.filter(isTakenUp).length : 0);
  }

  const reload = (): Promise<void> => runner.reloadCanvasQueue(store.get().project.id);

  const withdrawals = createQueueWithdrawals(core, { findItems, reload });

  async function cancelRunnerQueueItem({ projectId, id }: CanvasQueueItem): Promise<void> {
    await bridge.cancelCanvasQueueItem(projectId, id);
    await reload();
  }

  /** Also takes the image out of the nodes that list it. */
  async function removeRunnerQueueItem(item: CanvasQueueItem): Promise<void> {
    const { sourcePath } = item;
    const { dropPhotos, returnPhotos } = withdrawals;
    withdrawals.pushPhotoStep(returnPhotos, dropPhotos, () => [sourcePath]);
    const { workflowNodes } = store.get().project;
    editing.changeProject({
      workflowNodes: workflowNodes.map((node) =>
        node.kind === 'imageQueue' ? removeImageFromQueueNode(node, sourcePath) : node,
      ),
    });
    await dropPhotos([sourcePath]);
    await saving.saveInfiniteCanvas({ silent: true });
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

  return {
    ...withdrawals,
    saveForRun,
    noteArrival,
    /** Whatever is confirmed counts them, too. */
    whenArrived: () => Promise.all(arrivals),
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
  };
}
