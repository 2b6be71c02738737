import type { RunDependency } from '../../../shared/infiniteCanvas/listRunDependencies.ts';
import { type CanvasRunScope, reachNodes } from '../../../shared/infiniteCanvas/reachNodes.ts';
import { validateInfiniteCanvasGraph } from '../../../shared/infiniteCanvas/validateInfiniteCanvasGraph.ts';
import type { WorkflowEdge, WorkflowNode, WorkflowNodeKind } from '../../../shared/records/workflow.ts';

// Which nodes a run of a part of the workflow takes in, and in which order.

type KindTest = (kind: WorkflowNodeKind) => boolean;

const mostNodesPerWave = 5;

interface ReachedNodes {
  nodes: readonly WorkflowNode[];
  edges: readonly WorkflowEdge[];
  startNodeId: string;
  scope: CanvasRunScope;
  executable: KindTest;
}

/** In the order in which they can run; a broken graph keeps its own. */
export function listReachableCanvasNodes({ nodes, edges, startNodeId, scope, executable }: ReachedNodes): string[] {
  const reached = reachNodes([startNodeId], edges, scope);
  return sortForRun(nodes, edges)
    .filter(({ id, kind }) => reached.has(id) && executable(kind))
    .map(({ id }) => id);
}

/** The nodes that have no current result. */
export function runnableNodeIds(
  nodes: readonly WorkflowNode[],
  edges: readonly WorkflowEdge[],
  isExecutable: KindTest,
): string[] {
  return sortForRun(nodes, edges)
    .filter((node) => isExecutable(node.kind) && (node.stale || node.status !== 'done' || !hasOutput(node)))
    .map(({ id }) => id);
}

export const hasOutput = ({ generatedPrompt, resultPath, resultPaths }: WorkflowNode): boolean =>
  Boolean(generatedPrompt?.trim() || resultPath || resultPaths?.length);

function sortForRun(nodes: readonly WorkflowNode[], edges: readonly WorkflowEdge[]): readonly WorkflowNode[] {
  const { valid, topologicalNodeIds } = validateInfiniteCanvasGraph(nodes, edges);
  if (!valid) return nodes;
  const byId = new Map(nodes.map((node) => [node.id, node]));
  return topologicalNodeIds.map((id) => byId.get(id)!);
}

/** Waves of nodes that run side by side; each waits for the one before it. */
export function planCanvasRunBatches(
  nodeIds: readonly string[],
  edges: readonly RunDependency[],
  maxParallelNodes: number = mostNodesPerWave,
): string[][] {
  const limit = Number.isFinite(maxParallelNodes)
    ? Math.min(mostNodesPerWave, Math.max(1, Math.floor(maxParallelNodes)))
    : mostNodesPerWave;
  const remaining = new Set(nodeIds);
  const waves: string[][] = [];
  while (remaining.size > 0) {
    const waiting = new Set(edges.filter((edge) => remaining.has(edge.fromNodeId)).map(({ toNodeId }) => toNodeId));
    const wave = [...remaining].filter((id) => !waiting.has(id)).slice(0, limit);
    if (wave.length === 0) throw new Error('工作流存在循环依赖，不能运行。');
    waves.push(wave);
    for (const id of wave) remaining.delete(id);
  }
  return waves;
}
