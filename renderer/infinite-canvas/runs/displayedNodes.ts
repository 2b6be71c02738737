import type { CanvasRunStep, WorkflowNode } from '../../../shared/records/workflow.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { selectedRunSteps } from './canvasRunSteps.ts';
import { deriveDisplayedCanvasNodes, gatherCollectionImages } from './deriveDisplayedCanvasNodes.ts';
import { findSelectedQueueItem, findSelectedRunId } from './runSelection.ts';

/** The steps whose results the stage shows, by node id. */
export const deriveRunStepsByNodeId = createDerivation(
  (state: CanvasState) => [
    state.project.workflowNodes,
    findSelectedRunId(state),
    state.persistedSteps,
    state.liveSteps,
    state.isRunPinned,
  ],
  (nodes, selectedRunId, persistedSteps, liveSteps, isRunPinned): ReadonlyMap<string, CanvasRunStep> => {
    const nodesById = new Map(nodes.map((node) => [node.id, node]));
    const steps = selectedRunSteps({ selectedRunId, persistedSteps, liveSteps });
    const shownSteps = isRunPinned ? steps : steps.filter((step) => !hasNewerResults(nodesById.get(step.nodeId), step));
    return new Map(shownSteps.map((step) => [step.nodeId, step]));
  },
);

/** What the page has made for a node since the run must not hide behind the run's results. */
function hasNewerResults(node: WorkflowNode | undefined, { finishedAt, updatedAt }: CanvasRunStep): boolean {
  return Boolean(node?.resultsMadeAt && node.resultsMadeAt > (finishedAt ?? updatedAt));
}

/** The nodes as the stage shows them. */
export const deriveDisplayedNodes = createDerivation(
  (state: CanvasState) => [
    state.project.workflowNodes,
    state.project.workflowEdges,
    findSelectedRunId(state),
    findSelectedQueueItem(state)?.status,
    deriveRunStepsByNodeId(state),
    state.liveSteps,
    state.localRunningNodeIds,
  ],
  (nodes, edges, selectedRunId, selectedQueueStatus, steps, liveSteps, runningNodeIds) => {
    const displayed = deriveDisplayedCanvasNodes({
      nodes,
      selectedRunId,
      selectedQueueStatus,
      persistedSteps: [...steps.values()],
      liveSteps: liveSteps.filter(({ nodeId }) => steps.has(nodeId)),
    });
    const running = new Set(runningNodeIds);
    return gatherCollectionImages(
      displayed.map((node) => (running.has(node.id) ? { ...node, status: 'running' } : node)),
      edges,
    );
  },
);
