import { indexNodes } from '../../../shared/infiniteCanvas/indexNodes.ts';
import type { WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';
import type { NodeWish } from './chooseResults.ts';
import { type Catalogues, describeWish, listNodeOrders, type NodeOrder } from './listNodeOrders.ts';
import { groupEdgesByTarget } from './nodeInputs.ts';
import { findOrderedProduct, findPictureProduct, keepProductInQueues } from './productResults.ts';

export interface DisplayedOrder extends NodeWish {
  order: NodeOrder;
  wish: string;
}

export interface DisplayedGraph {
  nodes: readonly WorkflowNode[];
  edges: readonly WorkflowEdge[];
  catalogues: Catalogues;
}

const known = new WeakMap<WorkflowNode, { sources: unknown[]; orders: DisplayedOrder[] }>();

/**
 * What a run of a displayed node would order now, and for which products; nothing while it lacks an input. Worked out anew
 * only when something has changed that flows into it: of many nodes an edit concerns a few.
 */
export function listDisplayedOrders(
  node: WorkflowNode,
  { nodes, edges, catalogues }: DisplayedGraph,
): DisplayedOrder[] {
  const part = findInputs(node, nodes, edges);
  // What collections show is gathered anew each time.
  const sources = [edges, catalogues, ...part.nodes.filter(({ kind }) => kind !== 'collection')];
  const last = known.get(node);
  if (last?.sources.length === sources.length && sources.every((source, index) => source === last.sources[index])) {
    return last.orders;
  }
  const runProduct = findOrderedProduct({ node, nodes, edges });
  const inputs = keepProductInQueues(part.nodes, runProduct);
  const findProduct = (path: string): string | undefined => runProduct ?? findPictureProduct(path, inputs);
  let orders: DisplayedOrder[] = [];
  try {
    orders = listNodeOrders({ node, nodes: inputs, edges: part.edges }, catalogues).map((order) => ({
      order,
      wish: describeWish(order),
      product: findProduct(order.sourceImagePath),
    }));
  } catch {
    // It lacks an input.
  }
  known.set(node, { sources, orders });
  return orders;
}

/** The node, and what flows into it: through collections, and of a text also what that is about. */
function findInputs(
  node: WorkflowNode,
  nodes: readonly WorkflowNode[],
  edges: readonly WorkflowEdge[],
): { nodes: WorkflowNode[]; edges: WorkflowEdge[] } {
  const nodesById = indexNodes(nodes);
  const edgesByTarget = groupEdgesByTarget(edges);
  const isTextAlone = edgesByTarget.get(node.id)?.every(({ dataType }) => dataType === 'prompt');
  const reached = new Set([node]);
  const passed: WorkflowEdge[] = [];
  // The loop also visits what it adds.
  for (const { id, kind } of reached) {
    if (id !== node.id && kind !== 'collection' && !isTextAlone) continue;
    for (const edge of edgesByTarget.get(id) ?? []) {
      const source = nodesById.get(edge.fromNodeId);
      passed.push(edge);
      if (source) reached.add(source);
    }
  }
  return { nodes: [...reached], edges: passed };
}
