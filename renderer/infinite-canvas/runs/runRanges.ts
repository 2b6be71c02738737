import type { CanvasState } from '../CanvasState.ts';
import { isModelNodeKind } from '../nodes/nodeKinds.ts';
import { listReachableCanvasNodes, runnableNodeIds } from './canvasRunOrder.ts';
import { deriveDisplayedNodes } from './displayedNodes.ts';
import { deriveNodeOrders } from './nodeCosts.ts';

/** The parts of a workflow that the page runs: behind the selected node, up to it, or whatever has no current result. */
export type RunRange = 'from' | 'to' | 'changed';

export function listRangeNodeIds(state: CanvasState, range: RunRange): string[] {
  const nodes = deriveDisplayedNodes(state);
  const { project, selectedNodeId: startNodeId } = state;
  const edges = project.workflowEdges;
  if (range === 'changed') return runnableNodeIds(nodes, edges, isModelNodeKind);
  if (!startNodeId) return [];
  return listReachableCanvasNodes({ nodes, edges, startNodeId, scope: range, executable: isModelNodeKind });
}

/** What a range is expected to cost now; null where some price is not known. */
export function estimateRangePoints(state: CanvasState, range: RunRange): number | null {
  const orders = deriveNodeOrders(state);
  return listRangeNodeIds(state, range).reduce<number | null>((sum, id) => {
    const points = orders.get(id)?.points;
    return sum === null || points === undefined ? null : sum + points;
  }, 0);
}
