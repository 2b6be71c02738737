/*
 * Brings photos into image queue nodes, ticks and unticks them there and takes them out, while the
 * runner's queue and the undo history follow. An edit records its photo step first and changes the
 * node afterwards, so undoing leads back to the state before it. When a photo leaves a node, the
 * queue is told after the store has changed, because it goes by the ticks found there. Imported
 * and dropped photos may show in their node early, until the queue's own copies replace them.
 * Questions about photos that still need agreement go through one chain shared by these
 * operations.
 */
import { listTickedImages } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import type { CanvasPoint } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import { isUnasked } from '../../../shared/infiniteCanvas/isUnasked.ts';
import type { CanvasQueueItem, WorkflowNode } from '../../../shared/records/workflow.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import { centerNodeOnPoint } from '../arrangement/nodePlacement.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { createId } from '../../utils/createId.ts';
import { createInfiniteNode } from '../nodes/createInfiniteNode.ts';
import { getInfiniteNodeCardSize } from '../nodes/getInfiniteNodeCardSize.ts';
import { findVacantPlace } from '../stage/findVacantPlace.ts';
import type { RunnerQueue } from './createRunnerQueue.ts';
import { listOpenNodes } from './listOpenNodes.ts';
import { markStaleNodes } from './markStaleNodes.ts';
import { isRunnerSwitchedOn } from './runSelection.ts';
import type { WorkflowRun } from './createWorkflowRun.ts';
import { addImageToQueueNode, removeImageFromQueueNode } from './queueNodeImages.ts';

/** In milliseconds. */
const pauseBeforeQuestion = 1000;

/** The nodes that hold product images and say which of them take part in the next run. */
export function createQueueNodes(core: CanvasCore, queue: RunnerQueue, { retryRunnerQueueItem }: WorkflowRun) {
  const { store, bridge, elements, editing, guards, saving, showCanvasMessage } = core;

  const findQueueNode = (nodeId: string): WorkflowNode | undefined =>
    store.get().project.workflowNodes.find(({ id, kind }) => id === nodeId && kind === 'imageQueue');

  // The photos and the stale marks go into the project in one change, so a node never shows new
  // photos with results still counted as current. An id that matches no node changes no photos and
  // raises no error.
  function changeQueueNode(nodeId: string, change: (node: WorkflowNode) => WorkflowNode): void {
    const { workflowNodes, workflowEdges } = store.get().project;
    const nodes = markStaleNodes({
      nodes: workflowNodes.map((node) => (node.id === nodeId ? change(node) : node)),
      edges: workflowEdges,
      changedNodeId: nodeId,
      scope: 'self-and-downstream',
    });
    editing.changeProject({ workflowNodes: nodes });
    store.set({ isLeftOutShown: false }); // whoever changes the photos turns to those that take part
  }

  // Each path is added to the result of the one before, and an empty list gives back the node as
  // it was. The name comes from the first queue item of the path and is undefined while the queue
  // has none.
  const addImages = (node: WorkflowNode, paths: readonly string[]): WorkflowNode =>
    paths.reduce((known, path) => addImageToQueueNode(known, path, queue.findItems(path)[0]?.displayName), node);

  /** The question would take the focus from whoever is typing, and nobody would see it below another dialog. */
  function canAsk(): boolean {
    const { runConfirmation, typedNodeId } = store.get();
    // Once the stage is gone, this part no longer holds the question back, so the wait in
    // askForWaiting can end; the stage is checked again there before anything is asked.
    return !runConfirmation && !typedNodeId && !elements.stage?.closest('[inert]');
  }

  /** Photos that a running workflow would make for more than was agreed to wait for the user's word. */
  async function askForWaiting(paths: readonly string[]): Promise<void> {
    // Read anew on each call, since photos may be agreed to or leave the queue, or the runner be
    // switched off, during the wait. An empty list ends the wait without a question.
    const listUnasked = (): CanvasQueueItem[] =>
      isRunnerSwitchedOn(store.get()) ? paths.flatMap(queue.findItems).filter(isUnasked) : [];
    // Not at once: the question would swallow the click that has ended the typing.
    let couldAsk = canAsk();
    // Both the check before the pause and the one after it must succeed. If typing ends half a
    // second into the first pause, the check at one second succeeds but the earlier one had
    // failed, so another pause follows and the question comes at about two seconds. If both
    // opening checks succeed, there is no pause.
    while (listUnasked().length > 0 && !(couldAsk && canAsk())) {
      couldAsk = canAsk();
      await new Promise((resolve) => setTimeout(resolve, pauseBeforeQuestion));
    }
    // The status is set on copies, so the items in the store keep theirs.
    const [first, ...others] = listUnasked().map((item) => ({ ...item, status: 'pending' as const }));
    // Whoever has left the canvas finds them stopped.
    if (first && elements.stage) await retryRunnerQueueItem(first, ...others);
  }

  // The tail of the chain. A failed question is swallowed for the next in line, which still gets
  // its turn, while the caller whose question failed receives the error itself.
  let questions: Promise<void> = Promise.resolve();

  /** Of imports that end together, none takes the place of another's question. */
  const askInTurn = (paths: readonly string[]): Promise<void> =>
    (questions = questions.catch(() => undefined).then(() => askForWaiting(paths)));

  /** Lists images in a node that the queue is about to take in; `deliver` puts the queue's copies in their place. */
  function openDelivery(nodeId: string) {
    const announced: string[] = [];
    // Starts as the same array as the announced paths, so later announcements show up in it. The
    // undo steps read it when they are used: after delivery, even a step pushed earlier works on
    // the queue's copies.
    let photos: readonly string[] = announced;
    const pushStep = (): void => queue.pushPhotoStep(queue.withdrawPhotos, queue.returnPhotos, () => photos);
    const announce = (paths: string[]): void => {
      // The step captures the project as it stands, so it has to come before the node changes.
      pushStep();
      announced.push(...paths);
      changeQueueNode(nodeId, (node) => addImages(node, paths));
    };
    const deliver = (staged: string[]): void => {
      photos = staged;
      // Announced photos already have their undo step, and a second one would split a single
      // import into two undos.
      if (announced.length === 0) pushStep();
      // With a and b announced and a and c staged, b is interim: the node loses b and then takes
      // in a and c.
      const interim = announced.filter((path) => !staged.includes(path));
      changeQueueNode(nodeId, (node) => addImages(interim.reduce(removeImageFromQueueNode, node), staged));
    };
    return { announce, deliver };
  }

  /** A running workflow leaves photos as they are that it has made before, whatever their nodes lead to by now. */
  async function describeMissing(paths: readonly string[]): Promise<string> {
    // Returns an empty string when there is nothing to add, so callers can append the result to
    // their message as it is.
    if (!isRunnerSwitchedOn(store.get())) return '';
    const { project, props } = store.get();
    const made = paths.flatMap(queue.findItems).filter(({ status }) => status === 'completed');
    const isMissing = (await listOpenNodes(bridge, project, made, props)).some(({ isFinished }) => !isFinished);
    return isMissing ? '其中有图片以前处理过；要补上缺少的内容，请先选择“停止全部运行”，再选择“全部运行”。' : '';
  }

  /** The button of the node's panel. */
  async function importQueueNodeImages(nodeId: string): Promise<void> {
    try {
      const images = await bridge.selectImages();
      if (images.length === 0) return showCanvasMessage('没有可导入的有效图片。');
      const { announce, deliver } = openDelivery(nodeId);
      const staged = await queue.queueImports(images, nodeId, announce);
      if (staged.length === 0) return showCanvasMessage('所选图片未能加入这个图片队列。');
      deliver(staged);
      // Asked after delivery, so that the project being examined already has the photos in this
      // node.
      const advice = await describeMissing(staged);
      const title = findQueueNode(nodeId)?.title ?? '图片队列';
      // The save isn't awaited, so the question needn't wait for it.
      void saving.saveInfiniteCanvas({
        message: `已向“${title}”加入 ${staged.length} 张有效图片。${queue.describeStartOf(staged)}${advice}`,
      });
      await askInTurn(staged);
    } catch (error) {
      showCanvasMessage(errorMessage(error, '批量导入图片失败。'));
    }
  }

  // Throws when nothing could be staged, so callers go on with at least one photo. Files that were
  // unreadable beside others that worked are named in the news instead.
  async function stageImages(
    paths: string[],
    nodeId?: string,
    announce?: (paths: string[]) => void,
  ): Promise<{ staged: string[]; news: string }> {
    const { staged, unreadable } = await queue.stageImagesForQueue(paths, nodeId, announce);
    if (staged.length === 0) throw new Error('图片未能写入当前项目队列。');
    const losses = unreadable.length > 0 ? `无法读取、未加入：${unreadable.join('、')}。` : '';
    return { staged, news: losses + queue.describeStartOf(staged) };
  }

  async function dropQueueNodeImages(nodeId: string, paths: string[]): Promise<void> {
    if (guards.refuseDuringRunTransition('添加图片')) return;
    try {
      // Counted before staging, because an announcement already lengthens the list. With three
      // photos before and three after, the drop brought nothing new and the message speaks of
      // ticking again; with four after, it speaks of adding.
      const imageCount = findQueueNode(nodeId)?.queueImagePaths?.length ?? 0;
      const { announce, deliver } = openDelivery(nodeId);
      const { staged, news } = await stageImages(paths, nodeId, announce);
      // The node may have been deleted during staging. Without this check the delivery would
      // change nothing and the title below would be read from undefined.
      if (!findQueueNode(nodeId)) throw new Error('目标图片队列已不存在。');
      deliver(staged);
      const { title, queueImagePaths = [] } = findQueueNode(nodeId)!;
      const message =
        queueImagePaths.length === imageCount
          ? `所选图片已在“${title}”中，已重新勾选。`
          : `已向“${title}”加入 ${staged.length} 张图片并默认勾选。`;
      await saving.saveInfiniteCanvas({ message: message + news + (await describeMissing(staged)) });
      await askInTurn(staged);
    } catch (error) {
      showCanvasMessage(errorMessage(error, '拖入图片队列失败。'));
    }
  }

  async function createQueueNodeFromImages(paths: string[], point: CanvasPoint): Promise<void> {
    if (guards.refuseDuringRunTransition('创建图片队列')) return;
    try {
      // Staging comes before the node is made, so a failure leaves no empty queue on the canvas.
      const { staged, news } = await stageImages(paths);
      const node = addImages(createInfiniteNode('imageQueue', [], [], [], createId(), point), staged);
      // Read after the wait for staging; an older list would drop nodes that were added meanwhile.
      const { workflowNodes } = store.get().project;
      const centred = centerNodeOnPoint(point, getInfiniteNodeCardSize(node));
      const place = findVacantPlace(store.get(), node, centred);
      queue.pushPhotoStep(queue.withdrawPhotos, queue.returnPhotos, () => staged);
      editing.changeProject({ workflowNodes: [...workflowNodes, { ...node, ...place }] });
      store.set({ selectedNodeId: node.id, selectedNodeIds: [node.id], selectedEdgeId: null });
      const message = `已从 ${staged.length} 张图片新建队列，原来源内容保持不变。`;
      await saving.saveInfiniteCanvas({ message: message + news });
    } catch (error) {
      showCanvasMessage(errorMessage(error, '新建图片队列失败。'));
    }
  }

  async function removeQueueNodeImage(nodeId: string, path: string): Promise<void> {
    const node = findQueueNode(nodeId);
    if (!node || guards.refuseDuringRunTransition('修改节点')) return;
    const { queueImagePaths, selectedQueueImagePaths } = removeImageFromQueueNode(node, path);
    // The reverse of an import: undo returns the photo to the queue and redo drops it.
    queue.pushPhotoStep(queue.returnPhotos, queue.dropPhotos, () => [path]);
    changeQueueNode(nodeId, (known) => ({ ...known, queueImagePaths, selectedQueueImagePaths }));
    // Must follow the change of the node, because dropPhotos spares photos that are ticked in some
    // queue node. A photo ticked elsewhere therefore keeps its queue items.
    if (!store.get().project.draft) await queue.dropPhotos([path]);
    showCanvasMessage(`已从“${node.title}”移除图片，其他图片队列不受影响。`);
  }

  /** The tick of an image. */
  async function toggleQueueNodeImage(nodeId: string, path: string): Promise<void> {
    const node = findQueueNode(nodeId);
    if (!node) return;
    const ticked = listTickedImages(node);
    const isNowTicked = !ticked.includes(path);
    // A photo ticked again goes to the end: from a, b, unticking a leaves b, and ticking it again
    // gives b, a.
    const selectedQueueImagePaths = isNowTicked ? [...ticked, path] : ticked.filter((known) => known !== path);
    const steps = [queue.withdrawPhotos, queue.returnPhotos] as const;
    // Undoing a tick withdraws the photo and redoing it returns it; for an untick the pair is
    // swapped.
    const [undo, redo] = isNowTicked ? steps : steps.toReversed();
    queue.pushPhotoStep(undo, redo, () => [path]);
    changeQueueNode(nodeId, (known) => ({ ...known, selectedQueueImagePaths }));
    // If the save fails, the queue isn't touched, though the tick stays changed in the store.
    if (!(await saving.saveInfiniteCanvas({ silent: true }))) return;
    if (isNowTicked) {
      // A photo that already has an item isn't enqueued a second time, and a node that must wait
      // gets none yet.
      if (queue.findItems(path).length === 0 && !queue.mustWait(nodeId)) await queue.enqueueRunnerImages([path]);
      showCanvasMessage(queue.describeStartOf([path]) || '已选中，这张图片会参与下次运行。');
      return askInTurn([path]);
    }
    if (queue.isTickedElsewhere(path, nodeId)) {
      return showCanvasMessage('已取消当前队列的选择；该图片仍被另一个图片队列使用。');
    }
    await queue.withdrawPhotos([path]);
    showCanvasMessage('已取消选择，这张图片不会参与下次运行。');
  }

  // The operations that bring photos in hand their whole promise to noteArrival; for imports and
  // drops it lasts until their question is settled.
  return {
    importQueueNodeImages: (nodeId: string) => queue.noteArrival(importQueueNodeImages(nodeId)),
    dropQueueNodeImages: (nodeId: string, paths: string[]) => queue.noteArrival(dropQueueNodeImages(nodeId, paths)),
    createQueueNodeFromImages: (paths: string[], point: CanvasPoint) =>
      queue.noteArrival(createQueueNodeFromImages(paths, point)),
    removeQueueNodeImage,
    toggleQueueNodeImage,
  };
}
