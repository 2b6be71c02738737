import type {
  CanvasQueueItem,
  CanvasRunStep,
  CanvasWorkflowRun,
  WorkflowEdge,
  WorkflowNode,
} from '../../../shared/records/workflow.ts';
import { keepReferences } from '../../utils/keepReferences.ts';
import { deriveOnce } from '../createDerivation.ts';
import { reachNodes } from './canvasRunOrder.ts';
import { staleConfigFields } from './markStaleNodes.ts';

/** A run of the workflow for one product. Its record holds the workflow as it was when the run began. */
interface ProductRun {
  item: Pick<CanvasQueueItem, 'status' | 'error'> | undefined;
  run: Pick<CanvasWorkflowRun, 'workflowSnapshot'> | undefined;
  steps: readonly CanvasRunStep[];
}

/**
 * What the steps of a run say now. Those are stale that would turn out otherwise with the workflow as it is, or with
 * what the overtaken nodes have made since. A product that waits has nothing under way, whatever is known of its steps.
 */
export function judgeRunSteps(
  { item, run, steps }: ProductRun,
  nodes: readonly WorkflowNode[],
  edges: readonly WorkflowEdge[],
  overtakenNodeIds: readonly string[] = [],
): CanvasRunStep[] {
  const outdated = reachNodes([...listEditedNodeIds(run, nodes, edges), ...overtakenNodeIds], edges, 'from');
  return steps.map((step) => {
    const isStuck = (item?.status === 'blocked' || item?.status === 'pending') && step.status === 'running';
    const stale = step.stale || outdated.has(step.nodeId);
    if (!isStuck && stale === step.stale) return step;
    return remember(step, { ...step, stale, ...(isStuck && { status: item.status, error: item.error }) });
  });
}

const judgedSteps = new WeakMap<CanvasRunStep, CanvasRunStep>();

/** The same verdict is the same object: cards are drawn anew only for a new one. */
function remember(step: CanvasRunStep, verdict: CanvasRunStep): CanvasRunStep {
  const judged = keepReferences(judgedSteps.get(step), verdict);
  judgedSteps.set(step, judged);
  return judged;
}

/** Queues don't count: a run is about one product, whichever others there are. */
function listEditedNodeIds(
  run: ProductRun['run'],
  nodes: readonly WorkflowNode[],
  edges: readonly WorkflowEdge[],
): string[] {
  if (!run) return [];
  const nodesThen = indexNodes(run.workflowSnapshot.nodes);
  const inputs = describeInputs(edges);
  const inputsThen = describeInputs(run.workflowSnapshot.edges);
  const isEdited = (node: WorkflowNode): boolean => {
    const then = nodesThen.get(node.id);
    if (!then || node.kind === 'imageQueue') return false;
    return (
      inputs.get(node.id) !== inputsThen.get(node.id) ||
      !staleConfigFields.every((field) => isSame(node[field], then[field]))
    );
  };
  return nodes.filter(isEdited).map(({ id }) => id);
}

const isSame = (a: unknown, b: unknown): boolean => a === b || JSON.stringify(a ?? null) === JSON.stringify(b ?? null);

export const indexNodes = deriveOnce((nodes: readonly WorkflowNode[]) => new Map(nodes.map((node) => [node.id, node])));

const describeInputs = deriveOnce((edges: readonly WorkflowEdge[]) => {
  const inputs = new Map<string, string>();
  for (const { fromNodeId, fromPort, toNodeId, toPort } of edges) {
    inputs.set(toNodeId, `${inputs.get(toNodeId) ?? ''} ${fromNodeId}.${fromPort}>${toPort}`);
  }
  return inputs;
});
