import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { isRunnableNodeKind } from '../nodes/nodeKinds.ts';
import { judgeRunSteps } from '../runs/judgeRunSteps.ts';
import { deriveNodeCosts } from '../runs/nodeCosts.ts';
import { findProductRunId, findRun, findSelectedQueueItem } from '../runs/runSelection.ts';
import { deriveUnplacedNodes } from '../unplacedNodes.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import { InfiniteProductionBoard } from './InfiniteProductionBoard.tsx';

/** The run that each product shows, and its steps as the stage would show them. */
const deriveShownRuns = createDerivation(
  (state: CanvasState) =>
    [
      deriveUnplacedNodes(state),
      state.project.workflowEdges,
      state.queueItems,
      state.runs,
      state.stepsByRunId,
      state.selectedRunIdByQueueItemId,
    ] as const,
  (nodes, edges, queueItems, runs, stepsByRunId, selectedRunIdByQueueItemId) => {
    const shown = queueItems.flatMap((item) => {
      const runId = findProductRunId({ selectedRunIdByQueueItemId, runs }, item);
      if (!runId) return [];
      const run = { item, run: findRun({ runs }, runId), steps: stepsByRunId[runId] ?? [] };
      return [{ itemId: item.id, runId, steps: judgeRunSteps(run, nodes, edges) }];
    });
    return {
      selectedRunIdByQueueItemId: Object.fromEntries(shown.map(({ itemId, runId }) => [itemId, runId])),
      stepsByRunId: Object.fromEntries(shown.map(({ runId, steps }) => [runId, steps])),
    };
  },
);

/** The production board of the open workflow. */
export function ProductionBoardView() {
  const { store, runs, tellFailure } = useCanvas();
  const facts = useCanvasState((state) => ({
    queueItems: state.queueItems,
    nodes: deriveUnplacedNodes(state).filter(({ kind }) => isRunnableNodeKind(kind)),
    runs: state.runs,
    selectedQueueItemId: findSelectedQueueItem(state)?.id,
  }));
  const shownRuns = useCanvasState(deriveShownRuns);
  const costEstimates = useCanvasState(deriveNodeCosts);
  const selectQueueItem = (id: string): void => store.set({ selectedQueueItemId: id, isRunPinned: true });
  return (
    <InfiniteProductionBoard
      {...facts}
      {...shownRuns}
      estimatedPointsByNodeId={Object.fromEntries(
        [...costEstimates].map(([id, { estimatedPoints }]) => [id, estimatedPoints]),
      )}
      onOpenCell={(itemId, nodeId) => {
        selectQueueItem(itemId);
        store.set({ selectedNodeId: nodeId, selectedNodeIds: [nodeId], canvasViewMode: 'workflow' });
      }}
      onSelectQueueItem={selectQueueItem}
      onSelectRun={(itemId, runId) => {
        selectQueueItem(itemId);
        store.set((state) => ({
          selectedRunIdByQueueItemId: { ...state.selectedRunIdByQueueItemId, [itemId]: runId },
        }));
      }}
      onCancelQueueItem={(item) => tellFailure(runs.cancelRunnerQueueItem(item))}
      onRetryQueueItem={(item) => tellFailure(runs.retryRunnerQueueItem(item))}
      onRemoveQueueItem={(item) => tellFailure(runs.removeRunnerQueueItem(item))}
    />
  );
}
