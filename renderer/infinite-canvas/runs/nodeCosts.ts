import {
  estimateInfiniteCanvasNodeCost,
  type NodeCostEstimate,
} from '../../../shared/infiniteCanvas/estimateInfiniteCanvasNodeCost.ts';
import type { WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { listTextNodeModels } from './textNodeModels.ts';

/** What one run of each node is expected to cost, by node id; without an entry no price is known. */
export const deriveNodeCosts = createDerivation(
  ({ project, props }: CanvasState) => [
    project.workflowNodes,
    project.workflowEdges,
    props.managedImageModels,
    props.domesticImageModels,
    props.managedVideoModels,
    props.promptServiceConfig,
  ],
  (nodes, edges, managedImageModels, domesticImageModels, managedVideoModels, promptServiceConfig) => {
    const promptModels = listTextNodeModels(promptServiceConfig);
    const catalogues = { promptModels, managedImageModels, domesticImageModels, managedVideoModels };
    return new Map<string, NodeCostEstimate>(
      nodes.flatMap((node) => {
        const promptInputImageCount = countPromptImages(node, edges);
        const estimate = estimateInfiniteCanvasNodeCost({ node, promptInputImageCount, ...catalogues });
        return estimate ? [[node.id, estimate]] : [];
      }),
    );
  },
);

/** A text request takes one picture along at most. */
function countPromptImages({ id, kind, referenceImagePath }: WorkflowNode, edges: readonly WorkflowEdge[]): number {
  if (kind !== 'promptExtract') return 0;
  const hasImageInput = edges.some(({ toNodeId, dataType }) => toNodeId === id && dataType === 'image');
  return hasImageInput || referenceImagePath ? 1 : 0;
}
