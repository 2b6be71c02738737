import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { isModelNodeKind } from '../nodes/nodeKinds.ts';
import { listReachableCanvasNodes, runnableNodeIds } from './canvasRunOrder.ts';
import { deriveNodeOrders } from './nodeCosts.ts';

/** The parts of a workflow that the page runs: behind the selected node, up to it, or whatever has no current result. */
export type RunRange = 'from' | 'to' | 'changed';

type ChosenPart = Pick<CanvasState, 'project' | 'selectedNodeId'>;

export function listRangeNodeIds({ project, selectedNodeId }: ChosenPart, range: RunRange): string[] {
  const { workflowNodes: nodes, workflowEdges: edges } = project;
  if (range === 'changed') return runnableNodeIds(nodes, edges, isModelNodeKind);
  return selectedNodeId ? listReachableCanvasNodes(nodes, edges, selectedNodeId, range, isModelNodeKind) : [];
}

/** What each range is expected to cost now; null where some price is not known. */
export const deriveRangePoints = createDerivation(
  (state: CanvasState) => [state.project, state.selectedNodeId, deriveNodeOrders(state)],
  (project, selectedNodeId, orders): Record<RunRange, number | null> => {
    const estimate = (range: RunRange): number | null =>
      listRangeNodeIds({ project, selectedNodeId }, range).reduce<number | null>((sum, id) => {
        const points = orders.get(id)?.points;
        return sum === null || points === undefined ? null : sum + points;
      }, 0);
    return { from: estimate('from'), to: estimate('to'), changed: estimate('changed') };
  },
);
