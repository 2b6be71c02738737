import type { RunDependency } from './listRunDependencies.ts';

/** "from": the node and everything behind it; "to": the node and everything before it. */
export type CanvasRunScope = 'from' | 'to';

/** The given nodes and everything behind or before them. */
export function reachNodes(
  startNodeIds: readonly string[],
  edges: readonly RunDependency[],
  scope: CanvasRunScope,
): Set<string> {
  const neighbours = new Map<string, string[]>();
  for (const { fromNodeId, toNodeId } of edges) {
    const [near, far] = scope === 'from' ? [fromNodeId, toNodeId] : [toNodeId, fromNodeId];
    const known = neighbours.get(near);
    if (known) known.push(far);
    else neighbours.set(near, [far]);
  }
  const reached = new Set(startNodeIds);
  // The loop also visits what it adds.
  for (const nodeId of reached) for (const id of neighbours.get(nodeId) ?? []) reached.add(id);
  return reached;
}
