/*
 * Picks one run for each queue item that has one and assembles the steps to show for it. Steps
 * come from listProductSteps, are corrected while the runner is held up, and are then filled up
 * with the nodes that an ended run never got to. The result has two maps under the same names as
 * the state's own, and is kept until one of the selected inputs changes.
 */
import type { CanvasRunStep, CanvasWorkflowRun } from '../../../shared/records/workflow.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { createShownStep, listProductSteps } from '../runs/listProductSteps.ts';
import { nameFile } from '../runs/productResults.ts';
import { findProductRunId } from '../runs/runSelection.ts';
import { deriveWorkflow } from '../unplacedNodes.ts';

/** The run that each product shows, and its steps as the stage would show them. */
export const deriveShownRuns = createDerivation(
  (state: CanvasState) =>
    [
      deriveWorkflow(state),
      state.queueItems,
      state.runs,
      state.stepsByRunId,
      state.selectedRunIdByQueueItemId,
      state.runnerState?.blockedReason !== undefined,
      state.props,
    ] as const,
  (workflow, queueItems, runs, stepsByRunId, selectedRunIdByQueueItemId, isHeldUp, props) => {
    // What the cloud has yet to take only waits.
    const judgeStart = (step: CanvasRunStep): CanvasRunStep =>
      isHeldUp && step.status === 'running' && !step.remoteJobId ? { ...step, status: 'pending' } : step;
    const shown = queueItems.flatMap((item) => {
      const runId = findProductRunId({ selectedRunIdByQueueItemId, runs }, item);
      if (!runId) return [];
      const run = runs.find(({ id }) => id === runId);
      // Searches again without any selection: if that finds run 3 while the selection gave run 1,
      // the item is pinned to run 1. Selecting the run that would be found anyway pins nothing.
      const isPinned = runId !== findProductRunId({ selectedRunIdByQueueItemId: {}, runs }, item);
      const product = nameFile(item.sourcePath);
      const shownRun = { item, run, steps: stepsByRunId[runId] ?? [], product, isPinned };
      const known = listProductSteps(shownRun, workflow, props).map(judgeStart);
      // A selected id may have no record in runs; then only the known steps are shown.
      return [{ itemId: item.id, runId, steps: run ? [...known, ...listUnbegunSteps(run, known)] : known }];
    });
    return {
      selectedRunIdByQueueItemId: Object.fromEntries(shown.map(({ itemId, runId }) => [itemId, runId])),
      stepsByRunId: Object.fromEntries(shown.map(({ runId, steps }) => [runId, steps])),
    };
  },
);

/** What stood behind a failure or a stop does not wait any more: only a retry gets to it. */
function listUnbegunSteps(
  { id: runId, status: runStatus, workflowSnapshot, updatedAt }: CanvasWorkflowRun,
  steps: readonly CanvasRunStep[],
): CanvasRunStep[] {
  // Nodes without a step get none made up while the run can still reach them.
  if (!['failed', 'partial', 'canceled'].includes(runStatus)) return [];
  const status = runStatus === 'canceled' ? 'canceled' : 'blocked';
  // A step of any status counts, so no node is listed twice.
  const begun = new Set(steps.map(({ nodeId }) => nodeId));
  return workflowSnapshot.nodes
    .filter(({ id }) => !begun.has(id))
    .map(({ id: nodeId, title: nodeTitle }) => createShownStep({ runId, nodeId, nodeTitle, status, time: updatedAt }));
}
