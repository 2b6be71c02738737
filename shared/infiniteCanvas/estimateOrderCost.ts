import type { WorkflowNode } from '../records/workflow.ts';
import { estimateInfiniteCanvasNodeCost, type NodeCostInput } from './estimateInfiniteCanvasNodeCost.ts';

/** What an order of the node costs by these price lists. It may come from other choices than the node names by now. */
export function estimateOrderCost(
  node: WorkflowNode,
  { providerId, modelId, quality, sizePresetId, resolution, durationSeconds }: Partial<WorkflowNode>,
  catalogues: Omit<NodeCostInput, 'node'>,
): number | undefined {
  const ordered = { ...node, providerId, modelId, quality, sizePresetId, resolution, durationSeconds };
  return estimateInfiniteCanvasNodeCost({ node: ordered, ...catalogues })?.estimatedPoints;
}
