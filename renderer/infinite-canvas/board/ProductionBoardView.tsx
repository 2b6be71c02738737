/*
 * Connects the production board to the canvas. It reads queue items, runnable nodes, runs and cost
 * estimates from the state and hands them to the board as props. Selections go back as updates of
 * the store, while cancel, retry and remove go to the run actions, whose results are passed to
 * tellFailure.
 */
import { isRunnableNodeKind } from '../nodes/nodeKinds.ts';
import { deriveNodeCosts } from '../runs/nodeCosts.ts';
import { findSelectedQueueItem, showProduct } from '../runs/runSelection.ts';
import { deriveUnplacedNodes, deriveWorkflow } from '../unplacedNodes.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import { InfiniteProductionBoard } from './InfiniteProductionBoard.tsx';
import { deriveShownRuns } from './shownRuns.ts';

export function ProductionBoardView() {
  // These runs are the actions on queue items; the list of runs comes from the state below.
  const { store, runs, tellFailure } = useCanvas();
  const facts = useCanvasState((state) => ({
    queueItems: state.queueItems,
    nodes: deriveUnplacedNodes(state).filter(({ kind }) => isRunnableNodeKind(kind)),
    workflow: deriveWorkflow(state),
    runs: state.runs,
    selectedQueueItemId: findSelectedQueueItem(state)?.id,
  }));
  const shownRuns = useCanvasState(deriveShownRuns);
  const costEstimates = useCanvasState(deriveNodeCosts);
  // shownRuns is spread after facts, so its value counts where both have a field. The estimates
  // become a plain object, as the board looks them up by node id.
  return (
    <InfiniteProductionBoard
      {...facts}
      {...shownRuns}
      estimatedPointsByNodeId={Object.fromEntries(
        [...costEstimates].map(([id, { estimatedPoints }]) => [id, estimatedPoints]),
      )}
      onOpenCell={(itemId, nodeId) => {
        store.set(showProduct(itemId));
        // Set after the product, so that these three values stand whatever the first update wrote.
        store.set({ selectedNodeId: nodeId, selectedNodeIds: [nodeId], canvasViewMode: 'workflow' });
      }}
      onSelectQueueItem={(itemId) => store.set(showProduct(itemId))}
      onSelectRun={(itemId, runId) => store.set(showProduct(itemId, runId))}
      onCancelQueueItem={(item) => tellFailure(runs.cancelRunnerQueueItem(item))}
      onRetryQueueItem={(item) => tellFailure(runs.retryRunnerQueueItem(item))}
      onRemoveQueueItem={(item) => tellFailure(runs.removeRunnerQueueItem(item))}
    />
  );
}
