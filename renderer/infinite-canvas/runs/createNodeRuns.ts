import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import type { GenerationJob } from '../../../shared/records/generation.ts';
import type { CanvasQueueItem, WorkflowNode } from '../../../shared/records/workflow.ts';
import { readObstacle } from '../../../shared/obstacles.ts';
import { combineStops } from '../../utils/combineStops.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import type { LocalNodeGeneration } from '../CanvasContext.ts';
import type { CanvasState } from '../CanvasState.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { createId } from '../../utils/createId.ts';
import { isInfiniteCanvasGenerationNode, isModelNodeKind } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import type { NodeCancels } from './createNodeCancels.ts';
import { createNodeRequests, type LocalNodeRun } from './createNodeRequests.ts';
import type { WorkflowRun } from './createWorkflowRun.ts';
import { deriveDisplayedNodes, findDisplayedNode } from './displayedNodes.ts';
import {
  addResultsToNode,
  applyLocalNodeRun,
  buildManualCanvasRunNotice,
  type NodeRunButtonState,
  nodeRunButtonState,
} from './localNodeRuns.ts';
import { deriveCatalogues } from './listNodeOrders.ts';
import { listWishes } from './listWishes.ts';
import { markStaleNodes, staleConfigFields, type StaleScope } from './markStaleNodes.ts';
import { deriveNodeCosts, deriveNodeOrders } from './nodeCosts.ts';
import { findOrderedProduct, isRunForPhotos, keepProductInQueues } from './productResults.ts';
import { holdShownProducts, isWorkflowRunning } from './runSelection.ts';
import { seeAsRange } from './seeAsRange.ts';
import { describeStop } from './tellRunnerNews.ts';

export type NodeRuns = ReturnType<typeof createNodeRuns>;

/** Runs single nodes: orders what they make and puts it into the open project. */
export function createNodeRuns(
  core: CanvasCore,
  { cancelCanvasNode }: NodeCancels,
  { retryRunnerQueueItem }: WorkflowRun,
) {
  const { store, bridge, localGenerations, showCanvasMessage, saving } = core;
  const { executeTextNode, executeGenerationNode } = createNodeRequests(core);

  const findNode = (nodeId: string): WorkflowNode | undefined =>
    store.get().project.workflowNodes.find(({ id }) => id === nodeId);

  /** False once another project was opened: nothing of the run belongs there. */
  const isCurrent = (generation: LocalNodeGeneration): boolean =>
    localGenerations.get(generation.nodeId) === generation && store.get().project.id === generation.projectId;

  /** Without an undo entry: what was paid for is not taken back. */
  function writeNode(nodeId: string, patch: Partial<WorkflowNode>, scope: StaleScope = 'none'): void {
    const project = applyLocalNodeRun(store.get().project, nodeId, patch, new Date().toISOString());
    const { workflowNodes: nodes, workflowEdges: edges } = project;
    const workflowNodes = markStaleNodes({ nodes, edges, changedNodeId: nodeId, scope });
    store.set({ project: { ...project, workflowNodes }, dirty: true });
  }

  /** What the run button of a card does now. */
  const findRunControl = (nodeId: string): NodeRunButtonState =>
    nodeRunButtonState({ id: nodeId }, localGenerations.get(nodeId), isWorkflowRunning(store.get()));

  /** The run button of a card: starts the node, or asks to cancel it. */
  async function runCanvasNode(nodeId: string, isOfRange = false): Promise<void> {
    const node = findNode(nodeId);
    if (!node || !isModelNodeKind(node.kind)) return;
    switch (findRunControl(nodeId)) {
      case 'cancel':
        return cancelCanvasNode(nodeId);
      case 'canceling':
        return showCanvasMessage('当前节点正在取消，请等待云端确认。');
      case 'running':
        return showCanvasMessage('当前节点由持续工作流运行器处理；请等待完成，或使用顶部“停止运行”终止工作流。');
      case 'run': {
        const { source, status, productId } = findDisplayedNode(see(isOfRange), nodeId) ?? {};
        if (source === 'run' && status === 'failed' && productId) return mendProduct(productId);
        const stop = describeStop(store.get());
        if (stop) return showCanvasMessage(stop);
        await track(nodeId, (generation) => startNode(generation, isOfRange));
        // Called off before it began, it may still have an earlier order on its way.
        return resumeNodes();
      }
    }
  }

  /** What has failed in a run of the workflow is made up for there, where the board tells of it, and for no other product. */
  async function mendProduct(itemId: string): Promise<void> {
    const findItem = ({ queueItems }: CanvasState): CanvasQueueItem | undefined =>
      queueItems.find(({ id }) => id === itemId);
    await retryRunnerQueueItem(findItem(store.get())!);
    // It may be stopped, or not be confirmed at all.
    await store.until((state) => {
      const { status, agreedPoints = {} } = findItem(state) ?? {};
      const isToBeMade = status === 'running' || (status === 'pending' && Object.keys(agreedPoints).length > 0);
      return !state.runConfirmation && !isToBeMade;
    });
  }

  /** As part of a range: a node that is already at work is waited for, not ordered again. */
  const runOrAwaitNode = (nodeId: string): Promise<void> =>
    localGenerations.get(nodeId)?.ending ?? runCanvasNode(nodeId, true);

  /** Keeps the node's entry in the registry while the work goes on. */
  async function track(nodeId: string, work: (generation: LocalNodeGeneration) => Promise<void>): Promise<void> {
    const generation: LocalNodeGeneration = { nodeId, projectId: store.get().project.id, cancelRequested: false };
    localGenerations.set(nodeId, generation);
    store.set(({ localRunningNodeIds }) => ({ localRunningNodeIds: [...localRunningNodeIds, nodeId] }));
    generation.ending = work(generation).finally(() => {
      if (localGenerations.get(nodeId) !== generation) return;
      localGenerations.delete(nodeId);
      store.set(({ localRunningNodeIds }) => ({
        localRunningNodeIds: localRunningNodeIds.filter((id) => id !== nodeId),
      }));
    });
    return generation.ending;
  }

  const see = (isOfRange: boolean): CanvasState => (isOfRange ? seeAsRange(store.get()) : store.get());

  async function startNode(generation: LocalNodeGeneration, isOfRange: boolean): Promise<void> {
    const { nodeId } = generation;
    const state = see(isOfRange);
    const node = findNode(nodeId)!;
    // What the user sees flows on, also where a run of the workflow has made it.
    const shownNodes = deriveDisplayedNodes(state);
    const { workflowEdges: edges } = state.project;
    const shown = shownNodes.find(({ id }) => id === nodeId)!;
    const runProduct = findOrderedProduct({ node: shown, nodes: shownNodes, edges });
    const nodes = keepProductInQueues(shownNodes, runProduct);
    const earlierJobs = runProduct === node.runProduct ? await listEarlierJobs(node) : [];
    const runId = earlierJobs.length > 0 ? node.runId : createId();
    // Whatever marks it from here on came too late for this run.
    const orderCount = deriveNodeOrders(state).get(nodeId)?.requestCount;
    const filledOrders = runId === node.runId ? node.filledOrders : undefined;
    writeNode(nodeId, {
      status: 'running',
      error: undefined,
      stale: false,
      runId,
      runProduct,
      orderCount,
      filledOrders,
    });
    store.set({ isRunPinned: false });
    if (isOfRange && isInfiniteCanvasGenerationNode(node.kind)) {
      const wishes = listWishes(shown, { nodes: shownNodes, edges, catalogues: deriveCatalogues(state) });
      store.set(({ rangeWishes }) => ({ rangeWishes: { ...rangeWishes, [nodeId]: wishes } }));
    }
    if (!isOfRange) {
      store.set(holdShownProducts(state, isRunForPhotos({ node: shown, nodes: shownNodes, edges })));
    }
    const refusal = await storeWish(generation);
    if (refusal) {
      const { status, error, stale, filledOrders: filledBefore } = node;
      writeNode(nodeId, {
        status,
        error,
        stale,
        runId: node.runId,
        runProduct: node.runProduct,
        filledOrders: filledBefore,
      });
      return showCanvasMessage(refusal);
    }
    showCanvasMessage(`正在运行：${node.title}`);
    const { stale } = shown; // a change that was put back is none, also when the run fails
    const run = { generation, node: { ...node, stale, runId, runProduct }, nodes, edges, earlierJobs, mayOrder: true };
    await executeNode({ ...run, agreedPoints: deriveNodeCosts(state).get(nodeId)?.estimatedPoints });
  }

  /** A run that was cut off or cancelled, or of which some products failed, goes on where it stopped. */
  async function listEarlierJobs({ id, runId, status }: WorkflowNode): Promise<GenerationJob[]> {
    if (!runId || status === 'done' || findDisplayedNode(store.get(), id)?.source === 'run') return [];
    const { listHistory }: Partial<LensmoraApi> = bridge;
    return listJobsOfRun((await listHistory?.('without-prompts')) ?? [], runId);
  }

  /** What is paid is stored before it is ordered: after a crash it is found again by the run's id. */
  async function storeWish(generation: LocalNodeGeneration): Promise<string | undefined> {
    const { draft } = store.get().project;
    if (draft) showCanvasMessage('首次运行前正在保存无限画布…');
    const isSaved = Boolean(await saving.saveInfiniteCanvas({ silent: !draft }));
    // The order itself is kept by the library; only a project that nobody knows can't have any.
    if (draft && !isSaved) return '无限画布保存失败，未启动生成任务。';
    if (!findNode(generation.nodeId)) return '保存后的画布中未找到当前节点，未启动生成任务。';
    return generation.cancelRequested ? '已取消，本次生成任务尚未提交。' : undefined;
  }

  /** Brings in what nodes had ordered when the app was closed. Nothing is ordered anew. */
  async function resumeNodes(): Promise<void> {
    const { project } = store.get();
    const cutOff = project.workflowNodes.filter(
      ({ id, runId, status }) => runId && status === 'running' && !localGenerations.has(id),
    );
    // Without the history they wait for the user's next click.
    const history = cutOff.length > 0 ? await bridge.listHistory('without-prompts').catch(() => []) : [];
    if (store.get().project.id !== project.id) return;
    const { workflowNodes: nodes, workflowEdges: edges } = project;
    for (const node of cutOff) {
      const earlierJobs = listJobsOfRun(history, node.runId!);
      if (earlierJobs.length === 0 || localGenerations.has(node.id)) continue;
      void track(node.id, (generation) =>
        executeNode({ generation, node, nodes, edges, earlierJobs, mayOrder: false }),
      );
    }
  }

  async function executeNode(run: Omit<LocalNodeRun, 'onResults'>): Promise<void> {
    const { generation, node } = run;
    const { id: nodeId, title } = node;
    /** Paid results reach the node at once, whatever becomes of the rest. Settings changed meanwhile stay the user's. */
    const onResults = (results: Partial<WorkflowNode>): void => {
      const current = findNode(nodeId);
      if (!current || !isCurrent(generation)) return;
      const patch = addResultsToNode(current, results, store.get().runs.length > 0);
      for (const field of staleConfigFields) if (current[field] !== node[field]) delete patch[field];
      writeNode(nodeId, patch, 'downstream');
      // The next product may take minutes.
      void saving.saveInfiniteCanvas({ silent: true });
    };

    try {
      const execute = isInfiniteCanvasGenerationNode(node.kind) ? executeGenerationNode : executeTextNode;
      await execute({ ...run, onResults });
      if (!isCurrent(generation)) return;
      if (generation.cancelRequested) throw new Error('当前节点已取消。');
    } catch (error) {
      if (isCurrent(generation)) failNode(generation, node, error);
      return;
    }
    writeNode(nodeId, { status: 'done', error: undefined });
    const { resultPath } = findNode(nodeId) ?? {};
    await saving.saveInfiniteCanvas({ message: `${title} 已运行完成。`, refreshStatus: true });
    notify(generation, node, 'completed', resultPath);
  }

  function failNode(generation: LocalNodeGeneration, node: WorkflowNode, error: unknown): void {
    const { cancelRequested } = generation;
    const reason = errorMessage(error, '节点运行失败。');
    // Whoever left before anything was ordered has only to press the button again.
    const isCalledOff = cancelRequested || readObstacle(error) === 'session';
    const stale = node.stale || findNode(node.id)?.stale;
    const outcome: Partial<WorkflowNode> = isCalledOff
      ? { status: 'ready', error: undefined }
      : { status: 'failed', error: reason };
    writeNode(node.id, { ...outcome, stale });
    void saving.saveInfiniteCanvas({ silent: true, refreshStatus: true });
    showCanvasMessage(cancelRequested ? '已取消当前节点。' : reason);
    if (!isCalledOff) notify(generation, node, 'failed');
  }

  function notify(
    { projectId }: LocalNodeGeneration,
    { kind, title: name }: WorkflowNode,
    status: 'completed' | 'failed',
    path?: string,
  ): void {
    if (!isInfiniteCanvasGenerationNode(kind)) return;
    const scope = kind === 'video' ? 'video' : 'image';
    const { category, id, title, body } = buildManualCanvasRunNotice(projectId, createId(), scope, status, name);
    store.get().props.onTaskSystemNotification(category, id, title, body, path);
  }

  const start = (): (() => void) =>
    combineStops(
      store.watch(
        ({ localRunningNodeIds }) => [localRunningNodeIds.length > 0],
        () => store.get().props.onGenerationActivityChange(store.get().localRunningNodeIds.length > 0),
      ),
      store.watch(
        ({ project }) => [project.id],
        () => void resumeNodes(),
        true,
      ),
      () => store.get().props.onGenerationActivityChange(false),
      () => localGenerations.clear(), // whatever still comes is brought in when the project is opened again
    );

  return { findRunControl, runCanvasNode, runOrAwaitNode, start };
}

/** The oldest first. */
const listJobsOfRun = (history: readonly GenerationJob[], runId: string): GenerationJob[] =>
  history.filter(({ request }) => request.idempotencyKey?.startsWith(`${runId}:`)).toReversed();
