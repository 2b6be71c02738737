import type { CanvasRunStep, WorkflowNode } from '../../../shared/records/workflow.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { reachNodes } from './canvasRunOrder.ts';
import { selectedRunSteps } from './canvasRunSteps.ts';
import {
  deriveDisplayedCanvasNodes,
  type DisplayedCanvasNode,
  gatherCollectionImages,
} from './deriveDisplayedCanvasNodes.ts';
import { deriveEditedNodeIds } from './deriveEditedNodeIds.ts';
import { findSelectedQueueItem, findSelectedRunId } from './runSelection.ts';

/** The steps whose results the stage shows, by node id. */
export const deriveRunStepsByNodeId = createDerivation(
  (state: CanvasState) => [
    state.project.workflowNodes,
    state.project.workflowEdges,
    findSelectedRunId(state),
    state.persistedSteps,
    state.liveSteps,
    state.isRunPinned,
    deriveEditedNodeIds(state),
  ],
  (nodes, edges, selectedRunId, persistedSteps, liveSteps, isRunPinned, editedNodeIds) => {
    const nodesById = new Map(nodes.map((node) => [node.id, node]));
    const steps = selectedRunSteps({ selectedRunId, persistedSteps, liveSteps });
    const overtaken = new Set(
      isRunPinned ? [] : steps.filter((step) => hasNewerResults(nodesById.get(step.nodeId), step)),
    );
    const changedNodeIds = [...editedNodeIds, ...[...overtaken].map(({ nodeId }) => nodeId)];
    const outdated = reachNodes(changedNodeIds, edges, 'from');
    const shown = steps.filter((step) => !overtaken.has(step));
    return new Map<string, CanvasRunStep>(
      shown.map((step) => [step.nodeId, outdated.has(step.nodeId) ? markStaleStep(step) : step]),
    );
  },
);

const staleSteps = new WeakMap<CanvasRunStep, CanvasRunStep>();

/** Always the same for one step: cards are drawn anew only for a new one. */
function markStaleStep(step: CanvasRunStep): CanvasRunStep {
  const staleStep = staleSteps.get(step) ?? { ...step, stale: true };
  staleSteps.set(step, staleStep);
  return staleStep;
}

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
    const showActivity = (node: DisplayedCanvasNode): DisplayedCanvasNode => {
      if (runningNodeIds.includes(node.id)) return { ...node, status: 'running' };
      // Stored while it ran; the app was closed before the end.
      const isStranded = node.status === 'running' && !steps.has(node.id);
      return isStranded ? { ...node, status: node.resultPath ? 'done' : 'ready', stale: true } : node;
    };
    return gatherCollectionImages(displayed.map(showActivity), edges);
  },
);

export const findDisplayedNode = (state: CanvasState, nodeId: string): DisplayedCanvasNode | undefined =>
  deriveDisplayedNodes(state).find(({ id }) => id === nodeId);
