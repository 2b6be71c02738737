import type { CanvasQueueItem, CanvasRunStep, CanvasWorkflowRun, WorkflowGraph } from '../records/workflow.ts';
import { findProductWorkflow } from './findProductWorkflow.ts';
import { isModelNodeKind } from './infiniteCanvasPorts.ts';
import { listOutdatedNodeIds } from './listOutdatedNodeIds.ts';

/** A run of the workflow for one product. */
export interface ProductRun {
  item: CanvasQueueItem;
  run: CanvasWorkflowRun;
  steps: readonly CanvasRunStep[];
}

/**
 * The steps that stay when a product is run again: what they have made, the workflow would make alike now. Everything else
 * is ordered and paid.
 */
export function listKeptSteps({ item, run, steps }: ProductRun, workflow: WorkflowGraph): CanvasRunStep[] {
  const { nodes } = findProductWorkflow(workflow, item);
  const present = new Set(nodes.map(({ id }) => id));
  const outdated = listOutdatedNodeIds(run.workflowSnapshot, workflow, item);
  const kept = steps.filter(
    ({ nodeId, status, stale }) => status === 'completed' && !stale && present.has(nodeId) && !outdated.has(nodeId),
  );
  const keptIds = new Set(kept.map(({ nodeId }) => nodeId));
  const isFinished = nodes.every(({ id, kind }) => keptIds.has(id) || !isModelNodeKind(kind));
  // Whoever runs a product again that lacks nothing wants all of it anew.
  return item.status === 'completed' && isFinished ? [] : kept;
}
