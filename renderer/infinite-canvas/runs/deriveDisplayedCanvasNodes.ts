/*
 * Builds the nodes as the canvas shows them, leaving the given ones unaltered. Steps of the
 * selected run are matched to nodes by node id: a node with a step has it laid over its own data,
 * and one without shows its own results. Collection nodes are filled separately, from the edges
 * that lead into them.
 */
import {
  getCanvasRunStepDisplayPaths,
  getInfiniteCanvasNodeDisplayPaths,
  getInfiniteCanvasNodeSelectedPaths,
} from '../../../shared/infiniteCanvas/canvasOutputs.ts';
import type {
  CanvasQueueStatus,
  CanvasRunStep,
  WorkflowEdge,
  WorkflowNode,
  WorkflowNodeStatus,
} from '../../../shared/records/workflow.ts';
import { nodeResultMediaType } from '../nodes/nodeKinds.ts';
import { selectedRunSteps } from './canvasRunSteps.ts';
import { groupEdgesByTarget } from './nodeInputs.ts';

interface ShownRun {
  nodes: readonly WorkflowNode[];
  selectedRunId: string | undefined;
  selectedQueueStatus: CanvasQueueStatus | undefined;
  persistedSteps: readonly CanvasRunStep[];
  liveSteps: readonly CanvasRunStep[];
}

/** The nodes with the results that the chosen run has made for the chosen product. */
export function deriveDisplayedCanvasNodes({
  nodes,
  selectedRunId,
  selectedQueueStatus,
  persistedSteps,
  liveSteps,
}: ShownRun): WorkflowNode[] {
  const steps = selectedRunSteps({ selectedRunId, persistedSteps, liveSteps });
  // Should two steps name the same node, the later one in the list counts.
  const stepsByNodeId = new Map(steps.map((step) => [step.nodeId, step]));
  // Either sign is enough: the product's queue status or a live step of the selected run. It
  // decides whether a step marked as running is shown so.
  const isLive =
    selectedQueueStatus === 'running' ||
    liveSteps.some(({ runId, status }) => runId === selectedRunId && status === 'running');
  return nodes.map((node) => {
    const step = stepsByNodeId.get(node.id);
    return step ? layStepOver(node, step, isLive) : showOwnResults(node);
  });
}

export function stepStatusToNodeStatus(
  { status }: CanvasRunStep,
  nodeStatus: WorkflowNodeStatus,
  isLive: boolean,
  hasOutputs: boolean,
): WorkflowNodeStatus {
  // Outputs soften an incomplete end: `partial` and `canceled` both show as done with them, but
  // without them the first is a failure and the second can simply be run again.
  switch (status) {
    case 'completed':
      return 'done';
    case 'partial':
      return hasOutputs ? 'done' : 'failed';
    case 'failed':
    case 'blocked':
      return 'failed';
    case 'canceled':
      return hasOutputs ? 'done' : 'ready';
    case 'pending':
      return 'ready';
    case 'running':
      // A step can still say `running` when nothing is live. With outputs it shows as done;
      // without, the node's own status is used, except that `running` turns into `ready`, so no
      // node seems busy forever.
      if (isLive) return 'running';
      if (hasOutputs) return 'done';
      return nodeStatus === 'running' ? 'ready' : nodeStatus;
  }
}

function layStepOver(node: WorkflowNode, step: CanvasRunStep, isLive: boolean): WorkflowNode {
  const { stale, prompt, error } = step;
  const stepPaths = getCanvasRunStepDisplayPaths(step);
  // Until the step has made something the node keeps what it has, with the choices that belong to it.
  const maker = stepPaths.length > 0 ? step : node;
  const { selectedOutputIndex, selectedOutputIndices, dismissedOutputIndices } = maker;
  const resultPaths = maker === step ? stepPaths : getInfiniteCanvasNodeDisplayPaths(node);
  // Outputs here include the node's own when the step has made none: a canceled step over a node
  // with two earlier images shows as done, not ready.
  const status = stepStatusToNodeStatus(step, node.status, isLive, resultPaths.length > 0);
  return {
    ...node,
    resultPaths,
    resultPath: pickShownPath(resultPaths, maker) ?? node.resultPath,
    selectedOutputIndex,
    selectedOutputIndices,
    dismissedOutputIndices,
    // The paths have them already; those of the node would cover the step's.
    manualOverrides: undefined,
    stale,
    status,
    generatedPrompt: (node.kind === 'promptExtract' && prompt) || node.generatedPrompt,
    error: status === 'failed' ? error : undefined,
  };
}

function showOwnResults(node: WorkflowNode): WorkflowNode {
  const resultPaths = getInfiniteCanvasNodeDisplayPaths(node);
  return resultPaths.length > 0 ? { ...node, resultPaths, resultPath: pickShownPath(resultPaths, node) } : node;
}

function pickShownPath(
  paths: readonly string[],
  { selectedOutputIndices, selectedOutputIndex }: Pick<WorkflowNode, 'selectedOutputIndices' | 'selectedOutputIndex'>,
): string | undefined {
  // The first of several chosen indices goes before the single one. With indices [2, 0] and three
  // paths the third is shown; with only two paths, index 2 finds nothing and the first is taken.
  // No paths give undefined.
  return paths[selectedOutputIndices?.[0] ?? selectedOutputIndex ?? 0] ?? paths[0];
}

/** Collections show whatever flows into them; of a queue also what doesn't take part in the next run. */
export function gatherCollectionImages<Node extends WorkflowNode>(
  nodes: readonly Node[],
  edges: readonly WorkflowEdge[],
): Node[] {
  // Sources are looked up as they were passed in, so a collection that feeds another contributes
  // what it held before this pass, not what is gathered here.
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const edgesByTarget = groupEdgesByTarget(edges);
  return nodes.map((node) => {
    if (node.kind !== 'collection') return node;
    const resultPaths = (edgesByTarget.get(node.id) ?? []).flatMap(({ fromNodeId }) => {
      const source = byId.get(fromNodeId);
      if (!source) return [];
      if (source.kind === 'imageQueue') return source.queueImagePaths ?? [];
      return nodeResultMediaType(source) === 'image' ? getInfiniteCanvasNodeSelectedPaths(source) : [];
    });
    // A collection that receives nothing is returned as the same object, with whatever results it
    // had.
    return resultPaths.length > 0 ? { ...node, resultPaths, resultPath: resultPaths[0] } : node;
  });
}
