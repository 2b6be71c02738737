import type { CanvasRunStep, CanvasWorkflowRun, WorkflowNode } from '../../../shared/records/workflow.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { buildCanvasCandidateSet } from '../nodes/buildCanvasCandidateSet.ts';
import { judgeProduct } from '../runs/displayedNodes.ts';
import { nameFile, sumResultPoints } from '../runs/productResults.ts';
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
      state.runnerState?.blockedReason !== undefined,
    ] as const,
  (workflow, queueItems, runs, stepsByRunId, selectedRunIdByQueueItemId, isHeldUp) => {
    // What the cloud has yet to take only waits.
    const judgeStart = (step: CanvasRunStep): CanvasRunStep =>
      isHeldUp && step.status === 'running' && !step.remoteJobId ? { ...step, status: 'pending' } : step;
    const shown = queueItems.flatMap((item) => {
      const runId = findProductRunId({ selectedRunIdByQueueItemId, runs }, item);
      if (!runId) return [];
      const run = findRun({ runs }, runId);
      const isPinned = runId !== findProductRunId({ selectedRunIdByQueueItemId: {}, runs }, item);
      const shownRun = { item, run, steps: stepsByRunId[runId] ?? [], product: nameFile(item.sourcePath), isPinned };
      const { steps, overtaking } = judgeProduct(shownRun, workflow);
      const known = [
        ...steps.map(judgeStart),
        ...overtaking.map((node) => createOwnStep(node, shownRun.product, runId)),
      ];
      return [
        { itemId: item.id, runId, steps: run?.id === runId ? [...known, ...listUnbegunSteps(run, known)] : known },
      ];
    });
    return {
      selectedRunIdByQueueItemId: Object.fromEntries(shown.map(({ itemId, runId }) => [itemId, runId])),
      stepsByRunId: Object.fromEntries(shown.map(({ runId, steps }) => [runId, steps])),
    };
  },
);

/** What a node has made by itself for the product since. */
function createOwnStep(node: WorkflowNode, product: string, runId: string): CanvasRunStep {
  const { id: nodeId, title: nodeTitle, generatedPrompt, stale = false } = node;
  const { candidates } = buildCanvasCandidateSet(node);
  const selected = candidates.flatMap((candidate, index) => (candidate.selected ? index : []));
  return {
    ...createStep({ runId, nodeId, nodeTitle, status: 'completed', time: '' }),
    outputPaths: candidates.map(({ displayPath }) => displayPath),
    selectedOutputIndices: selected,
    prompt: generatedPrompt,
    chargedPoints: sumResultPoints(node, product),
    stale,
  };
}

/** What stood behind a failure or a stop does not wait any more: only a retry gets to it. */
function listUnbegunSteps(
  { id: runId, status: runStatus, workflowSnapshot, updatedAt }: CanvasWorkflowRun,
  steps: readonly CanvasRunStep[],
): CanvasRunStep[] {
  if (!['failed', 'partial', 'canceled'].includes(runStatus)) return [];
  const status = runStatus === 'canceled' ? 'canceled' : 'blocked';
  const begun = new Set(steps.map(({ nodeId }) => nodeId));
  return workflowSnapshot.nodes
    .filter(({ id }) => !begun.has(id))
    .map(({ id: nodeId, title: nodeTitle }) => createStep({ runId, nodeId, nodeTitle, status, time: updatedAt }));
}

interface StepFacts extends Pick<CanvasRunStep, 'runId' | 'nodeId' | 'nodeTitle' | 'status'> {
  time: string;
}

const createStep = ({ time, ...facts }: StepFacts): CanvasRunStep => ({
  ...facts,
  id: `${facts.runId}:${facts.nodeId}`,
  attempt: 0,
  idempotencyKey: '',
  outputPaths: [],
  stale: false,
  createdAt: time,
  updatedAt: time,
});
