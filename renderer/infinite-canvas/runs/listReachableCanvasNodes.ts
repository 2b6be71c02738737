import { validateInfiniteCanvasGraph } from '../../../shared/infiniteCanvas/validateInfiniteCanvasGraph.ts';
import type { WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';

/** What lies behind ("from") or before ("to") a node, itself included, in the order in which it can run. */
export function listReachableCanvasNodes({
  nodes,
  edges,
  startNodeId,
  scope,
  executable,
}: {
  nodes: readonly WorkflowNode[];
  edges: readonly WorkflowEdge[];
  startNodeId: string;
  scope: 'from' | 'to';
  executable: (node: WorkflowNode) => boolean;
}): string[] {
  const neighbours = new Map<string, string[]>();
  for (const { fromNodeId, toNodeId } of edges) {
    const [start, end] = scope === 'from' ? [fromNodeId, toNodeId] : [toNodeId, fromNodeId];
    const known = neighbours.get(start);
    if (known) known.push(end);
    else neighbours.set(start, [end]);
  }
  // The loop also visits the ids that it adds.
  const reached = new Set([startNodeId]);
  for (const id of reached) for (const next of neighbours.get(id) ?? []) reached.add(next);

  const executableIds = new Set(nodes.filter((node) => reached.has(node.id) && executable(node)).map(({ id }) => id));
  const { valid, topologicalNodeIds } = validateInfiniteCanvasGraph(nodes, edges);
  const order = valid ? topologicalNodeIds : nodes.map(({ id }) => id);
  return order.filter((id) => executableIds.has(id));
}
