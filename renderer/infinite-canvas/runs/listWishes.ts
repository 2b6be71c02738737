import { listTickedImages } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import { reachNodes } from '../../../shared/infiniteCanvas/reachNodes.ts';
import type { NodeWish } from './chooseResults.ts';
import type { DisplayedCanvasNode } from './displayedNodes.ts';
import { type DisplayedGraph, listDisplayedOrders } from './listDisplayedOrders.ts';
import { nameFile } from './productResults.ts';

/**
 * What a card is asked for now, in the order of the photos, whichever was ticked last. One that lacks an input still works for
 * those that come by, and one that is looked at for a product that sits out, for that.
 */
export function listWishes(card: DisplayedCanvasNode, graph: DisplayedGraph): readonly NodeWish[] {
  const { id, product } = card;
  const orders = listDisplayedOrders(card, graph);
  if (orders.length === 1 && (!product || orders[0]?.product === product)) return orders;
  const before = reachNodes([id], graph.edges, 'to');
  const queues = graph.nodes.filter((node) => node.kind === 'imageQueue' && before.has(node.id));
  const photos = queues.flatMap(({ queueImagePaths = [] }) => queueImagePaths);
  const places = new Map(photos.map((path, index) => [nameFile(path), index]));
  const findPlace = (wish: NodeWish): number => places.get(wish.product ?? '') ?? photos.length;
  const awaited = product ? [product] : orders.length > 0 ? [] : queues.flatMap(listTickedImages).map(nameFile);
  const others = awaited.filter((name) => !orders.some((order) => order.product === name));
  return [...orders, ...others.map((name) => ({ wish: undefined, product: name }))].toSorted(
    (a, b) => findPlace(a) - findPlace(b),
  );
}
