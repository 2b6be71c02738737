import type { CanvasRunStep, CanvasWorkflowRun } from '../../../shared/records/workflow.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { judgeRunSteps } from '../runs/judgeRunSteps.ts';
import { findProductRunId, findRun } from '../runs/runSelection.ts';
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
    ] as const,
  (workflow, queueItems, runs, stepsByRunId, selectedRunIdByQueueItemId) => {
    const shown = queueItems.flatMap((item) => {
      const runId = findProductRunId({ selectedRunIdByQueueItemId, runs }, item);
      if (!runId) return [];
      const run = findRun({ runs }, runId);
      const steps = judgeRunSteps({ item, run, steps: stepsByRunId[runId] ?? [] }, workflow);
      return [
        { itemId: item.id, runId, steps: run?.id === runId ? [...steps, ...listUnbegunSteps(run, steps)] : steps },
      ];
    });
    return {
      selectedRunIdByQueueItemId: Object.fromEntries(shown.map(({ itemId, runId }) => [itemId, runId])),
      stepsByRunId: Object.fromEntries(shown.map(({ runId, steps }) => [runId, steps])),
    };
  },
);

/** What stood behind a failure or a stop does not wait any more: only a retry gets to it. */
function listUnbegunSteps(
  { id: runId, status: runStatus, workflowSnapshot, createdAt, updatedAt }: CanvasWorkflowRun,
  steps: readonly CanvasRunStep[],
): CanvasRunStep[] {
  if (!['failed', 'partial', 'canceled'].includes(runStatus)) return [];
  const status = runStatus === 'canceled' ? 'canceled' : 'blocked';
  const begun = new Set(steps.map(({ nodeId }) => nodeId));
  return workflowSnapshot.nodes
    .filter(({ id }) => !begun.has(id))
    .map(({ id: nodeId, title: nodeTitle }) => ({
      id: `${runId}:${nodeId}`,
      runId,
      nodeId,
      nodeTitle,
      status,
      attempt: 0,
      idempotencyKey: '',
      outputPaths: [],
      stale: false,
      createdAt,
      updatedAt,
    }));
}
