/*
 * Turns a template id into nodes and edges ready for a project. The raw nodes pass through
 * `prepareNode`, then the layout, then the choice of default models, while the edges go through
 * unchanged.
 */
import type { DomesticImageModelDefinition } from '../../../shared/domesticImageModels.ts';
import { createInfiniteCanvasTemplate } from '../../../shared/infiniteCanvas/createInfiniteCanvasTemplate.ts';
import { layoutInfiniteCanvasTemplateNodes } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { ManagedImageModel, ManagedVideoModel } from '../../../shared/records/models.ts';
import type { WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';
import { createId } from '../../utils/createId.ts';
import { getFinishedNodeCardSize } from '../nodes/getInfiniteNodeCardSize.ts';
import { isInfiniteCanvasGenerationNode } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import { applyDefaultNodeModels } from './applyDefaultNodeModels.ts';

/** A template as the canvas takes it in, with the first models on offer. */
export function createTemplateGraph(
  templateId: string,
  managedImageModels: readonly ManagedImageModel[],
  managedVideoModels: readonly ManagedVideoModel[],
  domesticImageModels: readonly DomesticImageModelDefinition[],
): { nodes: WorkflowNode[]; edges: WorkflowEdge[] } {
  const { nodes, edges } = createInfiniteCanvasTemplate(templateId, createId);
  // Nodes are prepared first, so that the layout is given generation nodes with the height of a
  // finished card, not the one they have while empty.
  const cards = layoutInfiniteCanvasTemplateNodes(nodes.map(prepareNode));
  return {
    nodes: applyDefaultNodeModels(cards, managedImageModels, managedVideoModels, domesticImageModels),
    edges,
  };
}

function prepareNode(node: WorkflowNode): WorkflowNode {
  // An empty list differs from none: `migrateLegacyQueueNodes` leaves a project alone once a queue
  // node has a list, even an empty one.
  if (node.kind === 'imageQueue') return { ...node, queueImagePaths: [] };
  return isInfiniteCanvasGenerationNode(node.kind) ? { ...node, height: getFinishedNodeCardSize(node).height } : node;
}
