import { isRunnableNodeKind } from '../nodes/nodeKinds.ts';
import { deriveNodeCosts } from '../runs/nodeCosts.ts';
import { findSelectedQueueItem } from '../runs/runSelection.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import { InfiniteProductionBoard } from './InfiniteProductionBoard.tsx';

/** The production board of the open workflow. */
export function ProductionBoardView() {
  const { board, runs, tellFailure } = useCanvas();
  const facts = useCanvasState((state) => ({
    queueItems: state.queueItems,
    nodes: state.project.workflowNodes.filter(({ kind }) => isRunnableNodeKind(kind)),
    runs: state.runs,
    stepsByRunId: state.stepsByRunId,
    selectedRunIdByQueueItemId: state.selectedRunIdByQueueItemId,
    selectedQueueItemId: findSelectedQueueItem(state)?.id,
  }));
  const costEstimates = useCanvasState(deriveNodeCosts);
  return (
    <InfiniteProductionBoard
      {...facts}
      estimatedPointsByNodeId={Object.fromEntries(
        [...costEstimates].map(([id, { estimatedPoints }]) => [id, estimatedPoints]),
      )}
      onOpenCell={board.openCell}
      onSelectQueueItem={board.selectQueueItem}
      onSelectRun={board.selectRun}
      onCancelQueueItem={(item) => tellFailure(runs.cancelRunnerQueueItem(item))}
      onRetryQueueItem={(item) => tellFailure(runs.retryRunnerQueueItem(item))}
      onRemoveQueueItem={(item) => tellFailure(runs.removeRunnerQueueItem(item))}
    />
  );
}
