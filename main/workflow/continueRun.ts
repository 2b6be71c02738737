import { listKeptSteps, type ProductRun } from '../../shared/infiniteCanvas/listKeptSteps.ts';
import { listOutdatedNodeIds } from '../../shared/infiniteCanvas/listOutdatedNodeIds.ts';
import type { CanvasProject } from '../../shared/records/canvas.ts';
import type { CanvasQueueItem, CanvasRunStep, CanvasWorkflowRun } from '../../shared/records/workflow.ts';
import { createRun, readWorkflow, updateRun } from './createRun.ts';
import { copyStep, isFailedStep, retryStep } from './runSteps.ts';

interface ContinuedRun {
  run: CanvasWorkflowRun;
  /** Those that differ from what is stored. */
  steps: CanvasRunStep[];
}

/**
 * The run in which a reopened picture goes on with the present workflow. Its former one, as long as that loses nothing:
 * when finished results are made anew, another run takes over what stays, and the old ones can still be looked at.
 * Undefined when nothing stays.
 */
export function continueRun(
  former: ProductRun,
  reopened: CanvasQueueItem,
  project: CanvasProject,
): ContinuedRun | undefined {
  const { item, run, steps } = former;
  const next = createRun(reopened, project);
  const workflow = readWorkflow(project);
  const kept = listKeptSteps(former, workflow);
  const keptIds = new Set(kept.map(({ nodeId }) => nodeId));
  const { workflowSnapshot } = updateRun(run, kept, next);
  const present = new Set(workflowSnapshot.nodes.map(({ id }) => id));
  const others = steps.filter(({ nodeId }) => present.has(nodeId) && !keptIds.has(nodeId));
  if (others.some(({ status }) => status === 'completed')) {
    if (kept.length === 0) return undefined;
    return { run: { ...next, workflowSnapshot }, steps: kept.map((step) => copyStep(step, next.id)) };
  }
  if (run.status !== 'running' && run.status !== 'partial' && kept.length === 0) return undefined;
  const outdated = listOutdatedNodeIds(run.workflowSnapshot, workflow, item);
  const isAnew = (step: CanvasRunStep): boolean => isFailedStep(step) || outdated.has(step.nodeId);
  return {
    run: { ...run, workflowSnapshot, status: 'running', error: undefined, finishedAt: undefined },
    steps: others.filter(isAnew).map(retryStep),
  };
}
