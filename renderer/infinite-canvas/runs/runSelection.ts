import {
  findProductWorkflow,
  isLeftOut,
  type ProductWorkflow,
} from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import { isModelNodeKind } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import { isUnasked } from '../../../shared/infiniteCanvas/isUnasked.ts';
import type { CanvasQueueItem, CanvasRunnerState } from '../../../shared/records/workflow.ts';
import { uniqueValues } from '../../../shared/uniqueValues.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { deriveWorkflow } from '../unplacedNodes.ts';

// Which runs the canvas shows and follows.

const deriveTakingPart = createDerivation(
  (state: CanvasState) => [deriveWorkflow(state), state.queueItems],
  (workflow, queueItems) => queueItems.filter((item) => !isLeftOut(workflow, item)),
);

/** The user's choice, else the first that takes part in the next run. */
export function findSelectedQueueItem(state: CanvasState): CanvasQueueItem | undefined {
  const { queueItems, selectedQueueItemId, isLeftOutShown } = state;
  const takingPart = deriveTakingPart(state);
  const chosen = queueItems.find(({ id }) => id === selectedQueueItemId);
  return chosen && (isLeftOutShown || takingPart.includes(chosen))
    ? chosen
    : (takingPart[0] ?? chosen ?? queueItems[0]);
}

/** The run that is shown for a product: the user's choice, else the last one. */
export const findProductRunId = (
  { selectedRunIdByQueueItemId, runs }: Pick<CanvasState, 'selectedRunIdByQueueItemId' | 'runs'>,
  { id, activeRunId }: CanvasQueueItem,
): string | undefined =>
  selectedRunIdByQueueItemId[id] ?? activeRunId ?? runs.find(({ queueItemId }) => queueItemId === id)?.id;

/**
 * Shows a product, or one of its runs. Only a former run has to be held against what the nodes have made since: looking at
 * the last one must not bring older pictures back.
 */
export const showProduct =
  (itemId: string, runId?: string) =>
  (state: CanvasState): Partial<CanvasState> => {
    const { queueItems, selectedRunIdByQueueItemId } = state;
    const item = queueItems.find(({ id }) => id === itemId);
    if (!item) return {};
    const last = findProductRunId({ ...state, selectedRunIdByQueueItemId: {} }, item);
    const shown = runId ?? findProductRunId(state, item);
    return {
      selectedQueueItemId: itemId,
      isLeftOutShown: isLeftOut(deriveWorkflow(state), item),
      isRunPinned: shown !== last,
      ...(runId && { selectedRunIdByQueueItemId: { ...selectedRunIdByQueueItemId, [itemId]: runId } }),
    };
  };

/**
 * The products whose results lie over the nodes: the selected one and, where it does not come by, the one that cards were last
 * run for there, else the first that takes part.
 */
export const deriveShownProducts = createDerivation(
  (state: CanvasState) => [
    deriveWorkflow(state),
    state.queueItems,
    deriveTakingPart(state),
    state.heldItemIds,
    findSelectedQueueItem(state),
  ],
  (workflow, queueItems, takingPart, heldItemIds, selected) => {
    const held = takingPart.filter(({ id }) => heldItemIds.includes(id));
    const candidates = selected ? [selected, ...held, ...takingPart, ...queueItems] : [];
    const shownNodeIds = new Set<string>();
    const seen = new Set<ProductWorkflow>();
    return uniqueValues(candidates).filter((item) => {
      const part = findProductWorkflow(workflow, item);
      if (seen.has(part)) return false;
      seen.add(part);
      const isNews = part.nodes.some(({ id, kind }) => isModelNodeKind(kind) && !shownNodeIds.has(id));
      for (const { id } of part.nodes) shownNodeIds.add(id);
      return isNews || item === selected;
    });
  },
);

/**
 * Whoever runs a node has chosen the products that it shows: others that are ticked later don't take their places. One that
 * works on all ticked photos turns to those.
 */
export function holdShownProducts(state: CanvasState, isForPhotos: boolean): Partial<CanvasState> {
  const isLeftOutShown = state.isLeftOutShown && !isForPhotos;
  const heldItemIds = deriveShownProducts({ ...state, isLeftOutShown }).map(({ id }) => id);
  return { heldItemIds, selectedQueueItemId: heldItemIds[0] ?? null, isLeftOutShown };
}

export const listShownRunIds = (state: CanvasState): string[] =>
  deriveShownProducts(state).flatMap((item) => findProductRunId(state, item) ?? []);

/** Until then nobody knows what the shown products have, or whether products have results of their own. */
export const isRunStateRead = (state: CanvasState): boolean =>
  state.project.draft ||
  (state.isQueueRead && state.areRunsRead && listShownRunIds(state).every((runId) => state.stepsByRunId[runId]));

const findRunnerState = ({ project, runnerState }: CanvasState): CanvasRunnerState | undefined =>
  runnerState?.projectId === project.id ? runnerState : undefined;

/** The run that the main process works on. */
export function findActiveRunId(state: CanvasState): string | undefined {
  const { project, queueItems } = state;
  const { status: runnerStatus, activeRunId } = findRunnerState(state) ?? {};
  if (runnerStatus === 'running' && activeRunId) return activeRunId;
  return queueItems.find(({ projectId, status }) => projectId === project.id && status === 'running')?.activeRunId;
}

/** The runner takes up every picture that is queued, at once. */
export const isRunnerSwitchedOn = (state: CanvasState): boolean =>
  (findRunnerState(state)?.intent ?? state.project.workflowSettings.runnerIntent) === 'running';

/** Where something has stopped for want of credits, what is added only waits with it. */
export const isStartSure = (state: CanvasState): boolean =>
  isRunnerSwitchedOn(state) && !state.queueItems.some((item) => item.status === 'blocked' && !isUnasked(item));

/** Whether the next product is made as the workflow was last saved. */
export const isWorkflowFollowed = (state: CanvasState): boolean =>
  isRunnerSwitchedOn(state) || Boolean(findActiveRunId(state));

/** A runner that only waits for new pictures leaves the nodes and their results to the user. */
export const isWorkflowRunning = (state: CanvasState): boolean =>
  Boolean(findActiveRunId(state)) ||
  (isRunnerSwitchedOn(state) && (findRunnerState(state)?.status ?? 'running') === 'running');
