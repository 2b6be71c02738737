import type { CanvasRunStep } from '../../../shared/records/workflow.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { isRunnableNodeKind } from '../nodes/nodeKinds.ts';
import { judgeRunSteps } from '../runs/judgeRunSteps.ts';
import { deriveNodeCosts } from '../runs/nodeCosts.ts';
import { findRun, findSelectedQueueItem } from '../runs/runSelection.ts';
import { deriveUnplacedNodes } from '../unplacedNodes.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import { InfiniteProductionBoard } from './InfiniteProductionBoard.tsx';

/** The steps of the run that each product shows, as the stage would show them. */
const deriveBoardSteps = createDerivation(
  (state: CanvasState) =>
    [
      deriveUnplacedNodes(state),
      state.project.workflowEdges,
      state.queueItems,
      state.runs,
      state.stepsByRunId,
      state.selectedRunIdByQueueItemId,
    ] as const,
  (nodes, edges, queueItems, runs, stepsByRunId, selectedRunIds): Record<string, CanvasRunStep[]> =>
    Object.fromEntries(
      queueItems.flatMap((item) => {
        const runId = selectedRunIds[item.id] ?? item.activeRunId;
        const steps = runId ? stepsByRunId[runId] : undefined;
        return runId && steps
          ? [[runId, judgeRunSteps({ item, run: findRun({ runs }, runId), steps }, nodes, edges)]]
          : [];
      }),
    ),
);

/** The production board of the open workflow. */
export function ProductionBoardView() {
  const { store, runs, tellFailure } = useCanvas();
  const facts = useCanvasState((state) => ({
    queueItems: state.queueItems,
    nodes: deriveUnplacedNodes(state).filter(({ kind }) => isRunnableNodeKind(kind)),
    runs: state.runs,
    selectedRunIdByQueueItemId: state.selectedRunIdByQueueItemId,
    selectedQueueItemId: findSelectedQueueItem(state)?.id,
  }));
  const stepsByRunId = useCanvasState(deriveBoardSteps);
  const costEstimates = useCanvasState(deriveNodeCosts);
  const selectQueueItem = (id: string): void => store.set({ selectedQueueItemId: id, isRunPinned: true });
  return (
    <InfiniteProductionBoard
      {...facts}
      stepsByRunId={stepsByRunId}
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
        store.set({ selectedRunIdByQueueItemId: { ...facts.selectedRunIdByQueueItemId, [itemId]: runId } });
      }}
      onCancelQueueItem={(item) => tellFailure(runs.cancelRunnerQueueItem(item))}
      onRetryQueueItem={(item) => tellFailure(runs.retryRunnerQueueItem(item))}
      onRemoveQueueItem={(item) => tellFailure(runs.removeRunnerQueueItem(item))}
    />
  );
}
