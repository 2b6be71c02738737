import type { CanvasRunStep, WorkflowNode } from '../../../shared/records/workflow.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { buildCanvasCandidateSet, type CanvasCandidateSet } from '../nodes/buildCanvasCandidateSet.ts';
import { deriveUnplacedNodes } from '../unplacedNodes.ts';
import { deriveDisplayedCanvasNodes, gatherCollectionImages } from './deriveDisplayedCanvasNodes.ts';
import { indexNodes, judgeRunSteps } from './judgeRunSteps.ts';
import { findRun, findSelectedQueueItem, findSelectedRunId } from './runSelection.ts';

/**
 * A node as the canvas shows it and as the nodes behind it see it: the one answer to what it has made and how it stands.
 * Where it lies only the stage knows. Either the node speaks, which the page has run by itself, or its step in the run that is shown: whichever began later.
 */
export interface DisplayedCanvasNode extends WorkflowNode {
  /** Who says how it stands. */
  source: 'node' | 'run';
  /** The step that has made the outputs; without one they are the node's own. */
  outputStep?: CanvasRunStep;
  candidateSet: CanvasCandidateSet;
  /** Of its step. */
  estimatedPoints?: number;
  chargedPoints?: number;
}

const noSteps: CanvasRunStep[] = [];

export const deriveDisplayedNodes = createDerivation(
  (state: CanvasState) => {
    const runId = findSelectedRunId(state);
    return [
      deriveUnplacedNodes(state),
      state.project.workflowEdges,
      findSelectedQueueItem(state),
      runId ? findRun(state, runId) : undefined,
      (runId && state.stepsByRunId[runId]) || noSteps,
      state.isRunPinned,
      state.localRunningNodeIds,
    ] as const;
  },
  (nodes, edges, item, run, runSteps, isRunPinned, runningNodeIds): DisplayedCanvasNode[] => {
    const nodesThen = isRunPinned || !run ? undefined : indexNodes(run.workflowSnapshot.nodes);
    const ranSince = new Set(nodes.filter((node) => hasRunSince(node, nodesThen?.get(node.id))));
    const overtaken = [...ranSince].filter((node) => hasNewResults(node, nodesThen?.get(node.id))).map(({ id }) => id);
    const steps = judgeRunSteps({ item, run, steps: runSteps }, nodes, edges, overtaken).filter(
      ({ nodeId }) => !overtaken.includes(nodeId),
    );
    const shownNodes = deriveDisplayedCanvasNodes({
      nodes,
      selectedRunId: steps[0]?.runId,
      selectedQueueStatus: item?.status,
      persistedSteps: steps,
      liveSteps: noSteps,
    });
    const stepsByNodeId = new Map(steps.map((step) => [step.nodeId, step]));
    const answers = shownNodes.map((shown, index) => {
      const node = nodes[index]!;
      const step = stepsByNodeId.get(node.id);
      const isRunning = runningNodeIds.includes(node.id);
      return answerFor(shown, node, step, isRunning || !step || ranSince.has(node), isRunning);
    });
    return gatherCollectionImages(answers, edges);
  },
);

export const findDisplayedNode = (state: CanvasState, nodeId: string): DisplayedCanvasNode | undefined =>
  deriveDisplayedNodes(state).find(({ id }) => id === nodeId);

/** The run's copy of the workflow tells what it has known of a node. Results of older versions don't name their run. */
const hasRunSince = (node: WorkflowNode, then: WorkflowNode | undefined): boolean =>
  then !== undefined && (node.runId ? node.runId !== then.runId : hasNewResults(node, then));

function hasNewResults(node: WorkflowNode, then: WorkflowNode | undefined): boolean {
  const known = then ? listResults(then) : [];
  return listResults(node).some((result) => !known.includes(result));
}

const listResults = ({ resultPaths = [], resultPath, generatedPrompt }: WorkflowNode): string[] =>
  [...resultPaths, resultPath, generatedPrompt].filter((result) => result !== undefined);

const answers = new WeakMap<WorkflowNode, { facts: unknown[]; answer: DisplayedCanvasNode }>();

/** The same as before while nothing of it has changed: of many nodes a gesture moves a few. */
function answerFor(
  shown: WorkflowNode,
  node: WorkflowNode,
  step: CanvasRunStep | undefined,
  isOwnWord: boolean,
  isRunning: boolean,
): DisplayedCanvasNode {
  const facts = [node, step, isOwnWord, isRunning];
  const known = answers.get(shown);
  if (known?.facts.every((fact, index) => fact === facts[index])) return known.answer;
  const outputStep = step?.outputPaths.length ? step : undefined;
  const answer: DisplayedCanvasNode = {
    ...shown,
    source: isOwnWord ? 'node' : 'run',
    ...(isOwnWord && speakForItself(node, shown, isRunning)),
    outputStep,
    candidateSet: buildCanvasCandidateSet(node, outputStep),
    estimatedPoints: step?.estimatedPoints,
    chargedPoints: step?.chargedPoints,
  };
  answers.set(shown, { facts, answer });
  return answer;
}

function speakForItself(
  { status, error }: WorkflowNode,
  { resultPath }: WorkflowNode,
  isRunning: boolean,
): Partial<WorkflowNode> {
  if (isRunning) return { status: 'running', error: undefined };
  if (status !== 'running') return { status, error };
  // Stored while the page ran it, and the app was closed before the end.
  return { status: resultPath ? 'done' : 'ready', stale: true };
}
