import type { WorkflowEdge } from '../records/workflow.ts';

export type RunDependency = Pick<WorkflowEdge, 'fromNodeId' | 'toNodeId'>;

/** Which of the nodes build on which: also through others that only pass things on, as collections do. */
export function listRunDependencies(nodeIds: readonly string[], edges: readonly RunDependency[]): RunDependency[] {
  const running = new Set(nodeIds);
  return nodeIds.flatMap((fromNodeId) => {
    const passed = new Set([fromNodeId]);
    // The loop also visits what it adds.
    for (const id of passed) {
      if (id !== fromNodeId && running.has(id)) continue;
      for (const edge of edges) if (edge.fromNodeId === id) passed.add(edge.toNodeId);
    }
    passed.delete(fromNodeId);
    return [...passed].filter((id) => running.has(id)).map((toNodeId) => ({ fromNodeId, toNodeId }));
  });
}
