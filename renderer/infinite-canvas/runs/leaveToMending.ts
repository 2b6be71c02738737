import { reachNodes } from '../../../shared/infiniteCanvas/reachNodes.ts';
import type { CanvasState } from '../CanvasState.ts';
import { deriveDisplayedNodes, findDisplayedNode } from './displayedNodes.ts';
import { deriveMendedNodeIds, deriveNodeOrders } from './nodeCosts.ts';
import { readQueues } from './productResults.ts';

/**
 * What a range has to run itself. A node that has failed in a run of the workflow mends its product, with all that this lacks:
 * made by the range as well, that would be paid for twice. What is new or made for several photos stays, with all it needs.
 */
export function leaveToMending(state: CanvasState, nodeIds: readonly string[]): string[] {
  const orders = deriveNodeOrders(state);
  const edges = state.project.workflowEdges;
  const sharedIds = findSharedNodes(state);
  let own = nodeIds.flatMap((id) => findDisplayedNode(state, id) ?? []);
  for (const failed of own) {
    if (failed.source !== 'run' || failed.status !== 'failed' || !own.includes(failed)) continue;
    const behind = reachNodes([failed.id], edges, 'from');
    const mendedIds = deriveMendedNodeIds(state).get(failed.productId ?? '') ?? [];
    const mended = own.filter(
      ({ id, productId }) => productId === failed.productId && mendedIds.includes(id) && !sharedIds.has(id),
    );
    const mendedAlone = mended.filter(({ id }) => orders.get(id)?.requestCount === 1);
    const others = own.filter((node) => !behind.has(node.id) && !mendedAlone.includes(node)).map(({ id }) => id);
    const neededIds = reachNodes(others, edges, 'to');
    own = own.filter((node) => node === failed || neededIds.has(node.id) || !mended.includes(node));
  }
  return own.map(({ id }) => id);
}

/** Texts and backgrounds that photos need: a mending makes them for its own photo, the page for all. */
function findSharedNodes(state: CanvasState): Set<string> {
  const edges = state.project.workflowEdges;
  const fedIds = readQueues(deriveDisplayedNodes(state)).findFed(edges);
  return new Set([...reachNodes([...fedIds], edges, 'to')].filter((id) => !fedIds.has(id)));
}
