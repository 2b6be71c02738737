import { assetPathIdentity } from '../../../shared/assetPathIdentity.ts';
import { isLeftOut, lacksCard, listTickedImages } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import { isUnasked } from '../../../shared/infiniteCanvas/isUnasked.ts';
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import type { AgreedPoints, CanvasQueueItem } from '../../../shared/records/workflow.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import type { WorkflowRunConfirmation } from '../CanvasState.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { deriveWorkflow } from '../unplacedNodes.ts';
import { describeInfiniteNode } from '../nodes/describeInfiniteNode.ts';
import { runStepStatusLabel } from '../nodes/statusLabels.ts';
import { assertCanRun } from './assertCanRun.ts';
import type { RunnerQueue } from './createRunnerQueue.ts';
import { listOpenNodes, listRetriedNodes, type OpenNodes } from './listOpenNodes.ts';
import { deriveAgreedPoints, deriveNodeCosts, exceedsConfirmation } from './nodeCosts.ts';
import { isRunnerSwitchedOn } from './runSelection.ts';

export type WorkflowRun = ReturnType<typeof createWorkflowRun>;

/** Starts and stops the run of the whole workflow. Nothing starts before the user has seen what it will cost. */
export function createWorkflowRun(
  core: CanvasCore,
  { saveForRun, whenArrived, showQueue, withdrawItem, withdrawItems }: RunnerQueue,
) {
  const { store, bridge, runner, guards, showCanvasMessage } = core;

  /** Keeps edits out until the step is through. */
  async function duringTransition(step: () => Promise<void>): Promise<void> {
    if (!guards.beginRunTransition()) return;
    try {
      await step();
    } catch (error) {
      showCanvasMessage(errorMessage(error, '启动持续工作流失败。'));
    } finally {
      guards.endRunTransition();
    }
  }

  const runOrStopWorkflow = (): Promise<void> =>
    duringTransition(async () => {
      if (store.get().runnerState?.intent === 'running') {
        // At once: what is running costs credits, whether or not the last edits can be saved.
        store.set({ runnerState: await bridge.pauseCanvasRunner(store.get().project.id) });
        return showCanvasMessage('工作流已停止；当前云端生成已发送取消请求，后续队列不会继续运行。');
      }
      if (guards.hasLocalGenerations()) {
        return showCanvasMessage('仍有单节点生成任务正在处理；请等待完成或先取消，再运行整套工作流。');
      }
      await whenArrived();
      const project = await saveForRun();
      if (!project) return;
      assertCanRun(project);
      const ticked = await prepareQueue(project);
      if (ticked.length === 0) throw new Error('请先在图片队列节点中勾选至少一张图片。');
      const all = await listOpenNodes(bridge, project, ticked, store.get().props);
      // Beside others, products that are finished and would come out alike are left as they are.
      const unfinished = all.filter(({ isFinished }) => !isFinished);
      const openNodes = unfinished.length > 0 ? unfinished : all;
      const finishedCount = all.length - openNodes.length;
      store.set({ runConfirmation: { ...describeRun(project, openNodes), finishedCount } });
      showCanvasMessage('请确认本次运行图片和节点参数。');
    });

  /** What the last retry leaves out. Until the others are ordered, it holds them up. */
  let omitted: readonly CanvasQueueItem[] = [];

  async function withdrawOmitted(projectId: string): Promise<void> {
    const workflow = deriveWorkflow(store.get());
    const leftOut = omitted.filter((item) => item.projectId === projectId && isLeftOut(workflow, item));
    omitted = [];
    // What only lacks a card keeps its place on the board: one may follow.
    const cardless = leftOut.filter((item) => lacksCard(workflow, item));
    await Promise.all(cardless.map(({ id }) => bridge.cancelCanvasQueueItem(projectId, id)));
    await withdrawItems(leftOut.filter((item) => !cardless.includes(item)));
    if (cardless.length > 0) {
      const advice = '添加节点后，可在“生产看板”中重试，或先选择“停止全部运行”，再选择“全部运行”。';
      showCanvasMessage(`${cardless.length} 张图片缺少生成节点，已取消。${advice}`);
    }
  }

  /**
   * With the edits that the user has just made. What was confirmed before, and has failed, is ordered at once; for
   * anything else the user sees the price first.
   */
  async function retryRunnerQueueItem(item: CanvasQueueItem, ...others: CanvasQueueItem[]): Promise<void> {
    const project = await saveForRun();
    if (!project) return;
    assertCanRun(project);
    const { queueItems } = store.get();
    const isBlocked = item.status === 'blocked';
    // What lacks credits has stopped together, and goes on together, without what nobody has agreed to yet.
    const isStopped = (other: CanvasQueueItem): boolean =>
      other.status === 'blocked' && (isUnasked(item) || !isUnasked(other));
    const stopped = isBlocked ? queueItems.filter(isStopped) : [item, ...others];
    /** Others wait for it, and go on with it. */
    const isAwaited = isBlocked && !isUnasked(item) && isRunnerSwitchedOn(store.get());
    const all = [...stopped, ...queueItems.filter(({ status }) => isAwaited && status === 'pending')];
    const leftOut = all.filter((other) => isBlocked && isLeftOut(deriveWorkflow(store.get()), other));
    const toMake = all.filter((other) => !leftOut.includes(other));
    const allOpen = await listOpenNodes(bridge, project, toMake, store.get().props);
    const retried = allOpen.map((open) => ({ ...open, nodes: listRetriedNodes(open) }));
    if (retried.every(({ nodes }) => nodes.length === 0) && !(isAwaited && toMake.length > 0)) {
      return showCanvasMessage('没有需要重新生成的内容。');
    }
    omitted = leftOut;
    const items = stopped.filter((other) => toMake.includes(other));
    // What waits goes on as it was confirmed, unless something that it has would be made again.
    const isConcerned = ({ item: other, isRemade }: OpenNodes): boolean => items.includes(other) || isRemade;
    const mustAsk = retried.some((open) => isConcerned(open) && exceedsConfirmation(store.get(), open));
    if (!mustAsk) return orderAgain(project.id, items, {});
    // One answer holds for all of them.
    const ids = new Set(retried.flatMap(({ nodes }) => nodes.map(({ id }) => id)));
    const openNodes = allOpen.map((open) => ({ ...open, nodes: open.nodes.filter(({ id }) => ids.has(id)) }));
    const points = deriveAgreedPoints(store.get());
    const agreedPoints = Object.fromEntries([...ids].map((id) => [id, points[id]!]));
    const isRetry = item.status !== 'pending';
    store.set({ runConfirmation: { ...describeRun(project, openNodes), agreedPoints, isRetry } });
    showCanvasMessage(isRetry ? '请确认重新生成的内容和费用。' : '请确认本次运行图片和节点参数。');
  }

  /** A workflow that was stopped stays so for all other products. */
  async function orderAgain(
    projectId: string,
    items: readonly Pick<CanvasQueueItem, 'id' | 'displayName'>[],
    agreedPoints: AgreedPoints,
  ): Promise<void> {
    await withdrawOmitted(projectId);
    await bridge.retryCanvasQueueItem(
      projectId,
      items.map(({ id }) => id),
      agreedPoints,
    );
    if (!isRunnerSwitchedOn(store.get())) {
      const names = items.map(({ displayName }) => `“${displayName}”`).join('、');
      showCanvasMessage(`已重新提交${names}，其他图片保持不变。`);
    }
    await runner.reloadCanvasQueue(projectId);
  }

  /** Leaves in the queue what the queue nodes have ticked, and answers that. */
  async function prepareQueue({
    id: projectId,
    workflowNodes,
    workflowEdges,
  }: CanvasProject): Promise<CanvasQueueItem[]> {
    const allQueueNodes = workflowNodes.filter(({ kind }) => kind === 'imageQueue');
    const leading = new Set(workflowEdges.map(({ fromNodeId }) => fromNodeId));
    // Beside others, a node that leads nowhere would only add products that fail.
    const leadingNodes = allQueueNodes.filter(({ id }) => leading.has(id));
    const queueNodes = leadingNodes.length > 0 ? leadingNodes : allQueueNodes;
    const ticked = queueNodes.flatMap(listTickedImages);
    const tickedFiles = new Set(ticked.map(assetPathIdentity));
    // Without images in any node the whole queue runs; with all of them unticked, nothing does.
    const hasNoImages = queueNodes.every(({ queueImagePaths = [] }) => queueImagePaths.length === 0);
    const isTicked = ({ sourcePath, originalPath }: CanvasQueueItem): boolean =>
      hasNoImages || [sourcePath, originalPath].some((path) => tickedFiles.has(assetPathIdentity(path)));

    let queue = await bridge.listCanvasQueue(projectId);
    // An undone removal brings an image back into its node, but not into the queue.
    const queuedFiles = new Set(queue.flatMap((item) => [item.sourcePath, item.originalPath]).map(assetPathIdentity));
    const missing = ticked.filter((path) => !queuedFiles.has(assetPathIdentity(path)));
    if (missing.length > 0) queue = await bridge.enqueueCanvasImages({ projectId, filePaths: missing });
    for (const item of queue) if (!isTicked(item) && item.status !== 'running') await withdrawItem(item);
    queue = await bridge.listCanvasQueue(projectId);
    showQueue(queue);
    return queue.filter(isTicked);
  }

  function describeRun(
    { id: projectId, title, workflowNodes, workflowEdges }: CanvasProject,
    openNodes: OpenNodes[],
  ): WorkflowRunConfirmation {
    const { managedImageModels, managedVideoModels, domesticImageModels } = store.get().props;
    const costEstimates = deriveNodeCosts(store.get());
    const withTexts = new Set(
      workflowEdges.filter(({ toPort }) => toPort === 'prompt').map(({ toNodeId }) => toNodeId),
    );
    const isOpen = new Set(openNodes.flatMap(({ nodes }) => nodes.map(({ id }) => id)));
    const pointsPerImage = openNodes.map(({ nodes }) =>
      nodes.reduce((sum, { id }) => sum + (costEstimates.get(id)?.estimatedPoints ?? 0), 0),
    );
    const estimatedTotalPoints = pointsPerImage.reduce((sum, points) => sum + points, 0);
    return {
      projectId,
      projectTitle: title,
      agreedPoints: deriveAgreedPoints(store.get()),
      images: openNodes.map(({ item: { id, sourcePath, displayName, status } }, index) => ({
        queueItemId: id,
        path: sourcePath,
        name: displayName,
        status: runStepStatusLabel(status),
        estimatedPoints: pointsPerImage[index],
      })),
      nodes: workflowNodes
        .filter(({ id }) => isOpen.has(id))
        .map((node) => ({
          id: node.id,
          title: node.title,
          parameters: describeInfiniteNode(node, managedImageModels, managedVideoModels, domesticImageModels),
          prompt: withTexts.has(node.id) ? '由上游文本节点提供提示词' : node.prompt,
          estimatedPoints: costEstimates.get(node.id)?.estimatedPoints,
        })),
      remadeCount: openNodes.filter(
        ({ item, isRemade }, index) => item.status === 'completed' && isRemade && pointsPerImage[index],
      ).length,
      keptResultCount: openNodes.reduce((sum, { keptCount }) => sum + keptCount, 0),
      estimatedPointsPerImage: Math.round(estimatedTotalPoints / openNodes.length),
      estimatedTotalPoints,
    };
  }

  async function confirmWorkflowRun(): Promise<void> {
    const { runConfirmation } = store.get();
    if (!runConfirmation) return;
    await duringTransition(async () => {
      const { projectId, isRetry, agreedPoints } = runConfirmation;
      if (store.get().project.id !== projectId) {
        store.set({ runConfirmation: null });
        return showCanvasMessage('无限画布项目已经切换，请重新确认运行。');
      }
      store.set({ runConfirming: true });
      try {
        // Some may have been made while the question was open. Those that still lack something get it.
        const { project, queueItems, props } = store.get();
        const asked = runConfirmation.images.filter(({ status }) => status !== runStepStatusLabel('completed'));
        const isNews = ({ id, status }: CanvasQueueItem): boolean =>
          status === 'completed' && asked.some(({ queueItemId }) => queueItemId === id);
        const ended = await listOpenNodes(bridge, project, queueItems.filter(isNews), props);
        const made = ended.flatMap(({ item, isFinished }) => (isFinished ? item.id : []));
        const images = runConfirmation.images.filter(({ queueItemId }) => !made.includes(queueItemId));
        // A workflow that runs already goes on with all that it was to make.
        if (isRetry || isRunnerSwitchedOn(store.get())) {
          showCanvasMessage(''); // it asked for the answer
          await orderAgain(
            projectId,
            images.map(({ queueItemId, name }) => ({ id: queueItemId, displayName: name })),
            agreedPoints,
          );
          return store.set({ runConfirmation: null });
        }
        const confirmed = images.map(({ queueItemId }) => queueItemId);
        // What has begun also goes on with the workflow that was confirmed.
        const begun = (await bridge.listCanvasQueue(projectId)).filter(
          ({ id, status, activeRunId }) =>
            confirmed.includes(id) && status !== 'running' && (status !== 'pending' || activeRunId),
        );
        await Promise.all(begun.map(({ id }) => bridge.retryCanvasQueueItem(projectId, id)));
        const runnerState = await bridge.startCanvasRunner(projectId, confirmed, agreedPoints);
        store.set({ runnerState, runConfirmation: null });
        showCanvasMessage(
          runnerState.status === 'waiting'
            ? '没有待运行图片，工作流正在等待新图片。'
            : '工作流已开始，同层节点将并行执行。',
        );
      } finally {
        store.set({ runConfirming: false });
      }
    });
  }

  /** Changes nothing. */
  function cancelWorkflowRun(): void {
    if (store.get().runConfirming) return;
    store.set({ runConfirmation: null });
    showCanvasMessage(''); // it asked for the answer
  }

  return { runOrStopWorkflow, retryRunnerQueueItem, confirmWorkflowRun, cancelWorkflowRun };
}
