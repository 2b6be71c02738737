import type { CanvasRunStep, WorkflowGraph, WorkflowNode } from '../../../shared/records/workflow.ts';
import { buildCanvasCandidateSet } from '../nodes/buildCanvasCandidateSet.ts';
import { judgeProduct, type ShownRun } from './displayedNodes.ts';
import { type Catalogues, isFilled, listNodeOrders } from './listNodeOrders.ts';
import { keepProductInQueues, sumResultPoints } from './productResults.ts';

/** How a product stands: the steps of its run, and what its nodes have made by themselves since. */
export function listProductSteps(
  shown: ShownRun & { product: string },
  workflow: WorkflowGraph,
  catalogues: Catalogues,
): CanvasRunStep[] {
  const { item, run, product } = shown;
  const { steps, overtaking } = judgeProduct(shown, workflow);
  const runId = run?.id ?? item.activeRunId ?? '';
  const { edges } = workflow;
  const nodes = keepProductInQueues(workflow.nodes, product);
  /** The node is marked for photos that came later, too, which change nothing about this one. */
  const isCurrent = (node: WorkflowNode): boolean => {
    if (!node.stale) return true;
    try {
      return listNodeOrders({ node, nodes, edges }, catalogues).every((order) =>
        isFilled(order, node.filledOrders ?? []),
      );
    } catch {
      return false; // it lacks something by now
    }
  };
  return [...steps, ...overtaking.map((node) => createOwnStep(node, product, runId, isCurrent(node)))];
}

/** What a node has made by itself for the product since. */
function createOwnStep(node: WorkflowNode, product: string, runId: string, isCurrent: boolean): CanvasRunStep {
  const { id: nodeId, title: nodeTitle, generatedPrompt } = node;
  const { candidates } = buildCanvasCandidateSet(node);
  const selected = candidates.flatMap((candidate, index) => (candidate.selected ? index : []));
  return {
    ...createShownStep({ runId, nodeId, nodeTitle, status: 'completed', time: '' }),
    outputPaths: candidates.map(({ displayPath }) => displayPath),
    selectedOutputIndices: selected,
    prompt: generatedPrompt,
    chargedPoints: sumResultPoints(node, product),
    stale: !isCurrent,
  };
}

interface StepFacts extends Pick<CanvasRunStep, 'runId' | 'nodeId' | 'nodeTitle' | 'status'> {
  time: string;
}

export const createShownStep = ({ time, ...facts }: StepFacts): CanvasRunStep => ({
  ...facts,
  id: `${facts.runId}:${facts.nodeId}`,
  attempt: 0,
  idempotencyKey: '',
  outputPaths: [],
  stale: false,
  createdAt: time,
  updatedAt: time,
});
