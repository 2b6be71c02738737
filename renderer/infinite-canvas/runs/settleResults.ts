import { listTickedImages } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import { indexNodes } from '../../../shared/infiniteCanvas/indexNodes.ts';
import { reachNodes } from '../../../shared/infiniteCanvas/reachNodes.ts';
import type { WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';
import type { CanvasState } from '../CanvasState.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { createDerivation } from '../createDerivation.ts';
import { deriveWorkflow } from '../unplacedNodes.ts';
import { chooseResults, type NodeWish } from './chooseResults.ts';
import { deriveDisplayedNodes, type DisplayedCanvasNode } from './displayedNodes.ts';
import { type DisplayedOrder, listDisplayedOrders } from './listDisplayedOrders.ts';
import { deriveCatalogues } from './listNodeOrders.ts';
import { sortByInputs } from './nodeInputs.ts';
import { nameFile } from './productResults.ts';
import { isRunStateRead } from './runSelection.ts';

/** Keeps what the cards pass on in step with what they would order now, whatever has changed that. */
export function settleResults({ store, drawing }: Pick<CanvasCore, 'store' | 'drawing'>): void {
  drawing.subscribe(() => {
    const state = store.get();
    const { project, isRunPinned, rangeRunActive } = state;
    // Who only looks at a former run asks for nothing.
    if (!isRunStateRead(state) || (isRunPinned && !rangeRunActive)) return;
    const choices = deriveChoices(state);
    if (choices.size === 0) return;
    store.set(() => {
      const workflowNodes = project.workflowNodes.map((node) =>
        choices.has(node.id) ? { ...node, ...choices.get(node.id) } : node,
      );
      return { project: { ...project, workflowNodes } };
    });
  });
}

/** Cards that pass on what they should, with the orders that this follows from. */
const settled = new WeakMap<WorkflowNode, readonly DisplayedOrder[]>();

/** What the cards pass on from now on, by their ids; without an entry it stays. */
const deriveChoices = createDerivation(
  (state: CanvasState) => [
    deriveDisplayedNodes(state),
    deriveWorkflow(state),
    deriveCatalogues(state),
    state.rangeOrders,
    state.typedNodeId,
  ],
  (displayed, { nodes, edges }, catalogues, rangeOrders, typedNodeId) => {
    const choices = new Map<string, Partial<WorkflowNode>>();
    let shown = displayed;
    for (const card of sortByInputs(displayed, edges)) {
      const node = indexNodes(nodes).get(card.id)!;
      const begun = rangeOrders[card.id];
      // Half a text asks for nothing, either.
      if (!node.passedResults || (card.id === typedNodeId && !begun)) continue;
      const orders = begun ?? listDisplayedOrders(card, { nodes: shown, edges, catalogues });
      if (orders.length > 0 && settled.get(node) === orders) continue;
      const choice = chooseResults(node, listWishes(card, orders, shown, edges), card.product !== undefined);
      if (!choice) {
        settled.set(node, orders);
        continue;
      }
      choices.set(node.id, choice);
      // Those behind it take in what it passes on now.
      if (!card.outputStep) shown = shown.map((other) => (other === card ? { ...card, ...choice } : other));
    }
    return choices;
  },
);

/**
 * In the order of the photos, whichever was ticked last. A card that lacks an input still works for those that come by, and
 * one that is looked at for a product that sits out, for that.
 */
function listWishes(
  { id, product }: DisplayedCanvasNode,
  orders: readonly DisplayedOrder[],
  nodes: readonly DisplayedCanvasNode[],
  edges: readonly WorkflowEdge[],
): readonly NodeWish[] {
  if (orders.length === 1 && (!product || orders[0]?.product === product)) return orders;
  const before = reachNodes([id], edges, 'to');
  const queues = nodes.filter((node) => node.kind === 'imageQueue' && before.has(node.id));
  const photos = queues.flatMap(({ queueImagePaths = [] }) => queueImagePaths);
  const places = new Map(photos.map((path, index) => [nameFile(path), index]));
  const findPlace = (wish: NodeWish): number => places.get(wish.product ?? '') ?? photos.length;
  const awaited = product ? [product] : orders.length > 0 ? [] : queues.flatMap(listTickedImages).map(nameFile);
  const others = awaited.filter((name) => !orders.some((order) => order.product === name));
  return [...orders, ...others.map((name) => ({ wish: undefined, product: name }))].toSorted(
    (a, b) => findPlace(a) - findPlace(b),
  );
}
