import { findProductWorkflow } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import { listKeptSteps } from '../../../shared/infiniteCanvas/listKeptSteps.ts';
import { reachNodes } from '../../../shared/infiniteCanvas/reachNodes.ts';
import type {
  CanvasQueueItem,
  CanvasRunStep,
  CanvasWorkflowRun,
  WorkflowEdge,
  WorkflowGraph,
  WorkflowNode,
} from '../../../shared/records/workflow.ts';
import { isRunnableNodeKind } from '../nodes/nodeKinds.ts';

/** What a product is still to go through, and of how many nodes the results stay. */
export interface OpenNodes {
  nodes: WorkflowNode[];
  keptCount: number;
  /** What the last run has left unmade, as it was confirmed. */
  owed: WorkflowNode[];
}

/** Those that one builds on, or that build on it, with all that these need. */
export function keepRelated(nodes: WorkflowNode[], nodeId: string, edges: readonly WorkflowEdge[]): WorkflowNode[] {
  const related = reachNodes([...reachNodes([nodeId], edges, 'from')], edges, 'to');
  return nodes.filter(({ id }) => related.has(id));
}

/** What a run of the workflow would do for a product now, after the last one. */
export function findOpenNodes(
  workflow: WorkflowGraph,
  item: CanvasQueueItem,
  run: CanvasWorkflowRun | undefined,
  steps: readonly CanvasRunStep[],
): OpenNodes {
  const nodes = findProductWorkflow(workflow, item).nodes.filter(({ kind }) => isRunnableNodeKind(kind));
  const kept = new Set(run ? listKeptSteps({ item, run, steps }, workflow).map(({ nodeId }) => nodeId) : []);
  const made = new Set(steps.flatMap(({ nodeId, status }) => (status === 'completed' ? nodeId : [])));
  return {
    nodes: nodes.filter(({ id }) => !kept.has(id)),
    keptCount: kept.size,
    owed: run?.workflowSnapshot.nodes.filter(({ id, kind }) => isRunnableNodeKind(kind) && !made.has(id)) ?? [],
  };
}
