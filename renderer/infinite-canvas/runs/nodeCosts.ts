import {
  estimateInfiniteCanvasNodeCost,
  type NodeCostEstimate,
} from '../../../shared/infiniteCanvas/estimateInfiniteCanvasNodeCost.ts';
import { nodeInputKind } from '../../../shared/infiniteCanvas/nodeInputKind.ts';
import type { WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { isModelNodeKind } from '../nodes/nodeKinds.ts';
import { queueImagePathsFeedingNode } from './nodeInputs.ts';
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

/** What the page orders when it runs a node now. */
export interface NodeOrder {
  /** Image nodes order each product by itself. */
  requestCount: number;
  /** For all of them; undefined where no price is known. */
  points?: number;
}

export const deriveNodeOrders = createDerivation(
  (state: CanvasState) => [state.project.workflowNodes, state.project.workflowEdges, deriveNodeCosts(state)],
  (nodes, edges, costs) =>
    new Map<string, NodeOrder>(
      nodes
        .filter(({ kind }) => isModelNodeKind(kind))
        .map((node) => {
          const isPerProduct = node.kind !== 'promptExtract' && node.kind !== 'video' && nodeInputKind(node) !== 'text';
          const requestCount = isPerProduct ? queueImagePathsFeedingNode(node.id, nodes, edges).length || 1 : 1;
          const points = costs.get(node.id)?.estimatedPoints;
          return [node.id, { requestCount, points: points === undefined ? undefined : points * requestCount }];
        }),
    ),
);

/** A text request takes one picture along at most. */
function countPromptImages({ id, kind, referenceImagePath }: WorkflowNode, edges: readonly WorkflowEdge[]): number {
  if (kind !== 'promptExtract') return 0;
  const hasImageInput = edges.some(({ toNodeId, dataType }) => toNodeId === id && dataType === 'image');
  return hasImageInput || referenceImagePath ? 1 : 0;
}
