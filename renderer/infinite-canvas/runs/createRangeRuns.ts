/*
 * Runs a chosen part of the workflow from the page and estimates what that part would cost. A
 * range becomes a list of node ids, which is planned into waves by dependency; a wave starts once
 * the one before has settled with all its nodes done. While it runs, the range view in the store
 * decides what the nodes are seen to show, and it is ended however the run turns out. Estimate and
 * run pick their nodes through the same two functions, so the price refers to what would be run.
 */
import { isModelNodeKind } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import { listRunDependencies } from '../../../shared/infiniteCanvas/listRunDependencies.ts';
import { type CanvasRunScope, reachNodes } from '../../../shared/infiniteCanvas/reachNodes.ts';
import type { WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import type { CanvasState } from '../CanvasState.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { hasOutput, listReachableCanvasNodes, planCanvasRunBatches, runnableNodeIds } from './canvasRunOrder.ts';
import type { NodeRuns } from './createNodeRuns.ts';
import { deriveDisplayedNodes, type DisplayedCanvasNode, findDisplayedNode } from './displayedNodes.ts';
import { leaveToMending } from './leaveToMending.ts';
import { deriveNodeOrders } from './nodeCosts.ts';
import { isWorkflowRunning } from './runSelection.ts';
import { beginRange, endRange, seeAsRange } from './seeAsRange.ts';
import { describeStop } from './tellRunnerNews.ts';

/** The parts of a workflow that the page runs: behind the selected node, up to it, or whatever has no current result. */
export type RunRange = 'from' | 'to' | 'changed';

/**
 * The texts also serve as a mark: runCanvasNodeRange recognises the changed range by comparing its
 * label with this one, so the three must stay different.
 */
const labels: Record<RunRange, string> = { from: '从这里运行', to: '运行到这里', changed: '仅运行变化节点' };

/** Runs a part of the workflow in the page, wave by wave. */
export function createRangeRuns({ store, showCanvasMessage }: CanvasCore, { runOrAwaitNode }: NodeRuns) {
  async function runReachableNodes(scope: CanvasRunScope): Promise<void> {
    if (!store.get().selectedNodeId) return showCanvasMessage('请先选择一个节点。');
    await runCanvasNodeRange(listRangeNodeIds(store.get(), scope), labels[scope]);
  }

  const runChangedNodes = (): Promise<void> =>
    runCanvasNodeRange(listRangeNodeIds(store.get(), 'changed'), labels.changed);

  async function runCanvasNodeRange(nodeIds: string[], label: string): Promise<void> {
    const state = store.get();
    // Checked before beginRange, so a refused run leaves the range view of the one in progress
    // alone.
    if (state.rangeRunActive || state.runTransitionActive || isWorkflowRunning(state)) {
      return showCanvasMessage('当前已有工作流或范围任务在运行，请先完成或取消。');
    }
    const stop = describeStop(state);
    if (stop) return showCanvasMessage(stop);
    if (nodeIds.length === 0) return showCanvasMessage('当前范围没有需要运行的节点。');
    beginRange(store, nodeIds);
    // Reads the store on each call, so comparisons after a wave see its results.
    const see = (): CanvasState => seeAsRange(store.get());
    const before = deriveDisplayedNodes(see());
    const isMending = before.some(
      ({ id, source, status }) => nodeIds.includes(id) && source === 'run' && status === 'failed',
    );
    /** Whatever mends a product also brings what is missing behind. */
    const isMended = (id: string): boolean =>
      isMending &&
      describeOutputs(before.find((node) => node.id === id)) !== describeOutputs(findDisplayedNode(see(), id));
    try {
      showCanvasMessage(`${label}：共 ${nodeIds.length} 个节点。`);
      const ownIds = leaveToMending(state, nodeIds);
      const waves = planCanvasRunBatches(ownIds, listRunDependencies(ownIds, state.project.workflowEdges));
      for (const [index, planned] of waves.entries()) {
        // The changed range is listed anew for each wave, the others stay as given. If b and c are
        // planned second but b is current by then, only c runs.
        const left = label === labels.changed ? listRangeNodeIds(see(), 'changed') : nodeIds;
        const wave = planned.filter((id) => left.includes(id) && !isMended(id));
        if (wave.length === 0) continue;
        store.set({ selectedNodeId: wave[0]!, selectedNodeIds: wave, offeredNodeIds: wave });
        showCanvasMessage(`${label}：第 ${index + 1}/${waves.length} 批，并行运行 ${wave.length} 个节点。`);
        // The calls are made before the pin is released below, so the first wave still starts from
        // the pinned run; swapping the two would take that input from it.
        const runs = wave.map(runOrAwaitNode);
        // What a former run shows flows into the first ones only.
        store.set(({ rangeView }) => ({ rangeView: rangeView && { ...rangeView, isRunPinned: false } }));
        // Waits for the whole wave even if one node fails, so the range doesn't end while its
        // neighbours are still running. Afterwards the first rejection in wave order is thrown and
        // reported.
        const outcomes = await Promise.allSettled(runs);
        for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason;
        if (!wave.every(isDone)) break;
      }
      showCanvasMessage(`${label}已结束。`);
    } catch (error) {
      showCanvasMessage(errorMessage(error, `${label}运行失败。`));
    } finally {
      endRange(store);
    }
  }

  /** What comes behind a node works with its results: it isn't ordered without them. */
  const isDone = (nodeId: string): boolean =>
    [
      findDisplayedNode(seeAsRange(store.get()), nodeId),
      store.get().project.workflowNodes.find(({ id }) => id === nodeId),
    ].some((node) => node?.status === 'done');

  return { runReachableNodes, runChangedNodes, runCanvasNodeRange };
}

/**
 * A missing node and one without prompt and results both give an empty text, so they count as
 * equal. Prompt p with results a and b gives the three on separate lines.
 */
const describeOutputs = (node?: WorkflowNode): string =>
  [node?.generatedPrompt, ...(node?.resultPaths ?? [])].join('\n');

function listRangeNodeIds(state: CanvasState, range: RunRange): string[] {
  const nodes = deriveDisplayedNodes(state);
  const { project, selectedNodeId: startNodeId } = state;
  const edges = project.workflowEdges;
  // Decided before the start node is looked at, since this range needs no selection.
  if (range === 'changed') return listChangedNodeIds(nodes, edges);
  if (!startNodeId) return [];
  return listReachableCanvasNodes({ nodes, edges, startNodeId, scope: range, executable: isModelNodeKind });
}

/** Also what is up to date so far, but lies behind others that are made anew. */
function listChangedNodeIds(nodes: readonly DisplayedCanvasNode[], edges: readonly WorkflowEdge[]): string[] {
  // Starts from model nodes that are stale or have no output; what they lead to is added next.
  const changing = nodes.filter((node) => isModelNodeKind(node.kind) && (node.stale || !hasOutput(node)));
  const changed = reachNodes(
    changing.map(({ id }) => id),
    edges,
    'from',
  );
  // Marks copies, so the store keeps its nodes. Being reached by a change is tested first: a
  // current node behind a changed one becomes stale rather than done.
  const marked = nodes.map((node): WorkflowNode => {
    if (changed.has(node.id)) return { ...node, stale: true };
    return node.isCurrent ? { ...node, status: 'done' } : node;
  });
  return runnableNodeIds(marked, edges, isModelNodeKind);
}

/** What a range is expected to cost now; null where some price is not known. */
export function estimateRangePoints(state: CanvasState, range: RunRange): number | null {
  const orders = deriveNodeOrders(state);
  // Prices of 3 and 5 give 8. If one node has no order or no known price, the sum turns null and
  // stays so, whatever follows; an empty list gives 0.
  return leaveToMending(state, listRangeNodeIds(state, range)).reduce<number | null>((sum, id) => {
    // The mending price takes precedence where there is one, otherwise the ordinary price counts.
    const { points, mendingPoints = points } = orders.get(id) ?? {};
    return sum === null || mendingPoints === undefined ? null : sum + mendingPoints;
  }, 0);
}
