import { listOutdatedNodeIds } from '../../../shared/infiniteCanvas/listOutdatedNodeIds.ts';
import type {
  CanvasQueueItem,
  CanvasRunStep,
  CanvasWorkflowRun,
  WorkflowGraph,
} from '../../../shared/records/workflow.ts';
import { keepReferences } from '../../utils/keepReferences.ts';

/** A run of the workflow for one product. Its record holds the workflow as it was when the run began. */
interface ProductRun {
  item: CanvasQueueItem;
  run: Pick<CanvasWorkflowRun, 'workflowSnapshot'> | undefined;
  steps: readonly CanvasRunStep[];
}

/**
 * What the steps of a run say now. Those are stale that would turn out otherwise with the workflow as it is, or with
 * what the overtaken nodes have made since. A product that waits has nothing under way, whatever is known of its steps.
 */
export function judgeRunSteps(
  { item, run, steps }: ProductRun,
  graph: WorkflowGraph,
  overtakenNodeIds: readonly string[] = [],
): CanvasRunStep[] {
  const outdated = listOutdatedNodeIds(run?.workflowSnapshot ?? graph, graph, item, overtakenNodeIds);
  return steps.map((step) => {
    const isStuck = (item.status === 'blocked' || item.status === 'pending') && step.status === 'running';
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
