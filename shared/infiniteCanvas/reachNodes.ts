import { deriveOnce } from '../deriveOnce.ts';
import type { RunDependency } from './listRunDependencies.ts';

/** "from": the node and everything behind it; "to": the node and everything before it. */
export type CanvasRunScope = 'from' | 'to';

const listNeighbours = (near: keyof RunDependency, far: keyof RunDependency) =>
  deriveOnce((edges: readonly RunDependency[]) => {
    const neighbours = new Map<string, string[]>();
    for (const edge of edges) {
      const known = neighbours.get(edge[near]);
      if (known) known.push(edge[far]);
      else neighbours.set(edge[near], [edge[far]]);
    }
    return neighbours;
  });

/** Each letter that is typed into a node asks for them. */
const neighbourLists = {
  from: listNeighbours('fromNodeId', 'toNodeId'),
  to: listNeighbours('toNodeId', 'fromNodeId'),
};

/** The given nodes and everything behind or before them. */
export function reachNodes(
  startNodeIds: readonly string[],
  edges: readonly RunDependency[],
  scope: CanvasRunScope,
): Set<string> {
  const neighbours = neighbourLists[scope](edges);
  const reached = new Set(startNodeIds);
  // The loop also visits what it adds.
  for (const nodeId of reached) for (const id of neighbours.get(nodeId) ?? []) reached.add(id);
  return reached;
}
