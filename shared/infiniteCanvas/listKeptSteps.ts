import type { CanvasQueueItem, CanvasRunStep, CanvasWorkflowRun, WorkflowGraph } from '../records/workflow.ts';
import { findProductWorkflow } from './findProductWorkflow.ts';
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
  // Whoever runs a finished product again wants all of it anew.
  if (item.status === 'completed') return [];
  const present = new Set(findProductWorkflow(workflow, item).nodes.map(({ id }) => id));
  const outdated = listOutdatedNodeIds(run.workflowSnapshot, workflow, item);
  return steps.filter(
    ({ nodeId, status, stale }) => status === 'completed' && !stale && present.has(nodeId) && !outdated.has(nodeId),
  );
}
