import { deriveOnce } from '../../../shared/deriveOnce.ts';
import { indexNodes } from '../../../shared/infiniteCanvas/indexNodes.ts';
import { isInfiniteCanvasGenerationNode, isModelNodeKind } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import type { WorkflowGraph, WorkflowNode } from '../../../shared/records/workflow.ts';
import type { DisplayedCanvasNode } from './displayedNodes.ts';
import { type DisplayedOrder, listDisplayedOrders } from './listDisplayedOrders.ts';
import { type Catalogues, isFilled, isVideoOrder } from './listNodeOrders.ts';
import { groupEdgesByTarget, sortByInputs } from './nodeInputs.ts';
import { nameFile } from './productResults.ts';

/**
 * A change marks all that lies behind it. Where that was put back, or makes no difference to a node, the node is up to date:
 * it has made just what it would order now.
 */
export function unmarkCurrent(
  nodes: DisplayedCanvasNode[],
  { nodes: storedNodes, edges }: WorkflowGraph,
  catalogues: Catalogues,
): DisplayedCanvasNode[] {
  if (!nodes.some(({ stale }) => stale)) return nodes;
  const edgesByTarget = groupEdgesByTarget(edges);
  const outdated = new Set<string>();
  const isOutdated = (node: DisplayedCanvasNode): boolean => {
    const { id, kind, source, status, stale, passedResults } = node;
    if (edgesByTarget.get(id)?.some(({ fromNodeId }) => outdated.has(fromNodeId))) return true;
    if (!isModelNodeKind(kind) || (status === 'done' && !stale)) return false;
    if (status === 'running' || source === 'run' || !isInfiniteCanvasGenerationNode(kind)) return true;
    // What an earlier version has ticked may be of another product.
    if (kind !== 'video' && !passedResults) return true;
    const orders = listDisplayedOrders(node, { nodes, edges, catalogues });
    // The displayed node lacks what it has made for other products; of films it shows the one of this product.
    const maker = indexNodes(storedNodes).get(id)!;
    return orders.length === 0 || !orders.every((order) => isMade(order, maker, node.resultPath));
  };
  for (const node of sortByInputs(nodes, edges)) if (isOutdated(node)) outdated.add(node.id);
  return nodes.map((node) =>
    node.stale && isInfiniteCanvasGenerationNode(node.kind) && !outdated.has(node.id) ? unmark(node) : node,
  );
}

const unmark = deriveOnce((node: DisplayedCanvasNode): DisplayedCanvasNode => ({
  ...node,
  stale: false,
  isCurrent: true,
}));

/** In its last run, or by as many pictures as it asks for in earlier ones. */
function isMade({ order, wish }: DisplayedOrder, node: WorkflowNode, film: string | undefined): boolean {
  const { filledOrders = [], resultWishes = {}, dismissedOutputIndices = [] } = node;
  if (isVideoOrder(order)) return isFilled(order, filledOrders) || resultWishes[nameFile(film)] === wish;
  const made = listMade(node).get(wish) ?? [];
  const isAnyLeft = made.some((index) => !dismissedOutputIndices.includes(index));
  return isAnyLeft && (made.length >= order.outputCount || isFilled(order, filledOrders));
}

/** The places of the results, by what they were to show. Looked up once: there may be hundreds of orders. */
const listMade = deriveOnce(({ resultPaths = [], resultWishes = {} }: WorkflowNode) => {
  const places = new Map<string, number[]>();
  for (const [index, path] of resultPaths.entries()) {
    const wish = resultWishes[nameFile(path)];
    if (wish === undefined) continue;
    const known = places.get(wish);
    if (known) known.push(index);
    else places.set(wish, [index]);
  }
  return places;
});
