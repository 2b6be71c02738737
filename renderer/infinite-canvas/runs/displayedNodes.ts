import { findProductWorkflow, isLeftOut } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import { indexNodes } from '../../../shared/infiniteCanvas/indexNodes.ts';
import type {
  CanvasQueueItem,
  CanvasQueueStatus,
  CanvasRunStep,
  CanvasWorkflowRun,
  WorkflowGraph,
  WorkflowNode,
} from '../../../shared/records/workflow.ts';
import { keepReferences } from '../../utils/keepReferences.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { buildCanvasCandidateSet, type CanvasCandidateSet } from '../nodes/buildCanvasCandidateSet.ts';
import { deriveWorkflow } from '../unplacedNodes.ts';
import { deriveDisplayedCanvasNodes, gatherCollectionImages } from './deriveDisplayedCanvasNodes.ts';
import { judgeRunSteps } from './judgeRunSteps.ts';
import { deriveCatalogues } from './listNodeOrders.ts';
import { noChoices } from './markStaleNodes.ts';
import { isMadeFor, nameFile, showForProduct, sumResultPoints } from './productResults.ts';
import { deriveShownProducts, findProductRunId } from './runSelection.ts';
import { unmarkCurrent } from './unmarkCurrent.ts';

/**
 * A node as the canvas shows it and as the nodes behind it see it: the one answer to what it has made and how it stands.
 * Either the node speaks, which the page has run by itself, or its step in the run that is shown: whichever began later.
 * Where it lies only the stage knows.
 */
export interface DisplayedCanvasNode extends WorkflowNode {
  /** Who says how it stands, or stood before the page began to run it. */
  source: 'node' | 'run';
  /** The queued picture that the run is about, unless it has stopped and is left out by now. */
  productId?: string;
  /** That picture's name, once the products have results of their own: the node shows and takes in nothing of others. */
  product?: string;
  /** The step that has made the outputs; without one they are the node's own. */
  outputStep?: CanvasRunStep;
  /** It has made what it would order now, whatever became of a try with other words. */
  isCurrent?: boolean;
  candidateSet: CanvasCandidateSet;
  /** Of its step, while that says how the node stands. */
  estimatedPoints?: number;
  chargedPoints?: number;
}

const noSteps: CanvasRunStep[] = [];

export interface ShownRun {
  item: CanvasQueueItem;
  run: CanvasWorkflowRun | undefined;
  steps: readonly CanvasRunStep[];
  product?: string;
  /** The user asked for this run: its results stand before all that was made since. */
  isPinned: boolean;
}

let knownRuns: ShownRun[] = [];

/** The runs that lie over the nodes. The same list while none of them has changed, whatever others have done. */
const deriveStageRuns = createDerivation(
  (state: CanvasState) => [
    deriveShownProducts(state),
    state.queueItems.some(({ activeRunId }) => activeRunId),
    state.runs,
    state.stepsByRunId,
    state.selectedRunIdByQueueItemId,
    state.isRunPinned && state.selectedQueueItemId,
  ],
  (products, haveBegun, runs, stepsByRunId, selectedRunIdByQueueItemId, pinnedItemId) => {
    const areApart = haveBegun || runs.length > 0;
    const shown = products.map((item): ShownRun => {
      const product = areApart ? nameFile(item.sourcePath) : undefined;
      const runId = findProductRunId({ selectedRunIdByQueueItemId, runs }, item);
      const run = runs.find(({ id }) => id === runId);
      const steps = (runId && stepsByRunId[runId]) || noSteps;
      return { item, run, steps, product, isPinned: item.id === pinnedItemId };
    });
    knownRuns = keepReferences(knownRuns, shown);
    return knownRuns;
  },
);

export const deriveDisplayedNodes = createDerivation(
  (state: CanvasState) => [
    deriveWorkflow(state),
    deriveStageRuns(state),
    state.localRunningNodeIds,
    deriveCatalogues(state),
  ],
  (workflow, runs, runningNodeIds, catalogues): DisplayedCanvasNode[] => {
    // Where several come by, the first one speaks.
    const facts = new Map(runs.toReversed().flatMap((run) => listNodeFacts(run, workflow)));
    const answers = workflow.nodes.map((node) =>
      answerFor(node, { ...facts.get(node.id), isRunning: runningNodeIds.includes(node.id) }),
    );
    return unmarkCurrent(gatherCollectionImages(answers, workflow.edges), workflow, catalogues);
  },
);

/** What a run says of the nodes that its product goes through. */
function listNodeFacts(shown: ShownRun, workflow: WorkflowGraph): [nodeId: string, facts: Partial<NodeFacts>][] {
  const { item, product } = shown;
  const { nodes, steps, ranSince } = judgeProduct(shown, workflow);
  const stepsByNodeId = new Map(steps.map((step) => [step.nodeId, step]));
  const isLater = new Set(ranSince.map(({ id }) => id));
  const isDropped = item.status === 'blocked' && isLeftOut(workflow, item);
  return nodes.map(({ id }) => [
    id,
    {
      step: stepsByNodeId.get(id),
      queueStatus: item.status,
      hasRunSince: isLater.has(id),
      productId: isDropped ? undefined : item.id,
      product,
    },
  ]);
}

/**
 * What counts of a product's run by now: the steps without those that a node has overtaken by itself. The nodes are given as
 * the product knows them.
 */
export function judgeProduct({ item, run, steps, product, isPinned }: ShownRun, workflow: WorkflowGraph) {
  const { nodes } = findProductWorkflow(workflow, item);
  const nodesThen = isPinned || !run ? undefined : indexNodes(run.workflowSnapshot.nodes);
  const ranSince = nodes
    .map((node) => showForProduct(node, product))
    .filter((node) => hasRunSince(node, nodesThen?.get(node.id), product));
  const overtaking = ranSince.filter((node) => hasNewResults(node, nodesThen?.get(node.id), product));
  const overtakenIds = overtaking.map(({ id }) => id);
  const judged = judgeRunSteps({ item, run, steps }, workflow, overtakenIds);
  return { nodes, ranSince, overtaking, steps: judged.filter(({ nodeId }) => !overtakenIds.includes(nodeId)) };
}

export const findDisplayedNode = (state: CanvasState, nodeId: string): DisplayedCanvasNode | undefined =>
  deriveDisplayedNodes(state).find(({ id }) => id === nodeId);

/** The run's copy of the workflow tells what it has known of a node. Results of older versions don't name their run. */
const hasRunSince = (node: WorkflowNode, then: WorkflowNode | undefined, product: string | undefined): boolean =>
  then !== undefined && (node.runId ? node.runId !== then.runId : hasNewResults(node, then, product));

function hasNewResults(node: WorkflowNode, then: WorkflowNode | undefined, product: string | undefined): boolean {
  const known = then ? listResults(then) : [];
  return listResults(node).some((result) => !known.includes(result) && isMadeFor(node, result, product));
}

const listResults = ({ resultPaths = [], resultPath, generatedPrompt }: WorkflowNode): string[] =>
  [...resultPaths, resultPath, generatedPrompt].filter((result) => result !== undefined);

interface NodeFacts {
  step?: CanvasRunStep;
  queueStatus?: CanvasQueueStatus;
  /** After the run that is shown, by itself. */
  hasRunSince?: boolean;
  productId?: string;
  product?: string;
  isRunning: boolean;
}

const answers = new WeakMap<WorkflowNode, { facts: NodeFacts; answer: DisplayedCanvasNode }>();

/** The same as before while nothing of it has changed: of many nodes an edit changes a few. */
function answerFor(node: WorkflowNode, facts: NodeFacts): DisplayedCanvasNode {
  const known = answers.get(node);
  if (known && keepReferences(known.facts, facts) === known.facts) return known.answer;
  const { step, queueStatus, hasRunSince: isLater, productId, product, isRunning } = facts;
  const own = showForProduct(node, product);
  const [shown] = deriveDisplayedCanvasNodes({
    nodes: [own],
    selectedRunId: step?.runId,
    selectedQueueStatus: queueStatus,
    persistedSteps: step ? [step] : noSteps,
    liveSteps: noSteps,
  });
  const isOwnWord = !step || isLater;
  const outputStep = step?.outputPaths.length ? step : undefined;
  const candidateSet = buildCanvasCandidateSet(outputStep ? { ...own, ...noChoices } : own, outputStep);
  const results = { ...shown!, ...(own !== node && !outputStep && listOwnResults(candidateSet)) };
  const answer: DisplayedCanvasNode = {
    ...results,
    ...(isOwnWord && speakForItself(own, Boolean(results.resultPath))),
    ...(isRunning && { status: 'running', error: undefined, stale: node.stale }),
    source: isOwnWord ? 'node' : 'run',
    productId,
    product,
    outputStep,
    candidateSet,
    estimatedPoints: isOwnWord ? undefined : step.estimatedPoints,
    chargedPoints: isOwnWord ? findOwnCharge(own, isRunning, product) : step.chargedPoints,
  };
  answers.set(node, { facts, answer });
  return answer;
}

/** While it makes more, it names what that is expected to cost. */
const findOwnCharge = (node: WorkflowNode, isRunning: boolean, product?: string): number | undefined =>
  node.status === 'done' && !isRunning ? sumResultPoints(node, product) : undefined;

/** Without those of other products. */
function listOwnResults({ candidates }: CanvasCandidateSet): Partial<WorkflowNode> {
  const first = candidates.find(({ selected }) => selected) ?? candidates[0];
  return first
    ? { resultPath: first.displayPath, selectedOutputIndex: first.outputIndex }
    : { resultPath: undefined, resultPaths: [], selectedOutputIndex: undefined };
}

/** A run that is stored but not under way was cut off by the end of the app. */
function speakForItself({ status, error }: WorkflowNode, hasResults: boolean): Partial<WorkflowNode> {
  return status === 'running' ? { status: hasResults ? 'done' : 'ready', stale: true } : { status, error };
}
