import type { WorkflowEdge, WorkflowNode } from '../records/workflow.ts';
import { indexNodes } from './indexNodes.ts';
import {
  areInfiniteCanvasPortsCompatible,
  findInfiniteCanvasPort,
  listInfiniteCanvasPorts,
} from './infiniteCanvasPorts.ts';

export interface WorkflowGraphValidation {
  valid: boolean;
  /** For the user, each once. */
  errors: string[];
  /** The nodes in the order in which they can run; a cycle leaves its nodes out. */
  topologicalNodeIds: string[];
}

type EdgeEnds = Pick<WorkflowEdge, 'fromNodeId' | 'fromPort' | 'toNodeId' | 'toPort'>;
type NodesById = ReadonlyMap<string, WorkflowNode>;

export function validateInfiniteCanvasGraph(
  nodes: readonly WorkflowNode[],
  edges: readonly WorkflowEdge[],
): WorkflowGraphValidation {
  const nodesById = indexNodes(nodes);
  const errors = new Set<string>();
  const usableEdges = edges.filter((edge) => {
    const error = findEdgeError(nodesById, edge);
    if (error) errors.add(error);
    return !error;
  });
  for (const error of listMissingInputs(nodes, edges)) errors.add(error);
  const topologicalNodeIds = sortNodeIds(nodes, groupSuccessors(usableEdges));
  if (topologicalNodeIds.length < nodes.length) errors.add('工作流不能包含循环连线。');
  return { valid: errors.size === 0, errors: [...errors], topologicalNodeIds };
}

/** Whether the graph has a cycle once it has one more edge. */
export function wouldCreateInfiniteCanvasCycle(
  nodes: readonly WorkflowNode[],
  edges: readonly WorkflowEdge[],
  candidate: EdgeEnds,
): boolean {
  const nodesById = indexNodes(nodes);
  const usableEdges = [...edges, candidate].filter((edge) => !findEdgeError(nodesById, edge));
  return sortNodeIds(nodes, groupSuccessors(usableEdges)).length < nodes.length;
}

function findEdgeError(nodesById: NodesById, edge: EdgeEnds): string | undefined {
  const from = nodesById.get(edge.fromNodeId);
  const to = nodesById.get(edge.toNodeId);
  if (!from || !to) return '工作流包含指向已删除节点的连线。';
  const output = findInfiniteCanvasPort(from.kind, 'out', edge.fromPort);
  const input = findInfiniteCanvasPort(to.kind, 'in', edge.toPort);
  const fits = output && input && areInfiniteCanvasPortsCompatible(output.type, input.type);
  return fits ? undefined : `${from.title} 到 ${to.title} 的端口类型不兼容。`;
}

/** An edge of any kind fills its input: what is wrong with the edge has a message of its own. */
function listMissingInputs(nodes: readonly WorkflowNode[], edges: readonly WorkflowEdge[]): string[] {
  const filledInputs = new Set(edges.map(({ toNodeId, toPort }) => `${toNodeId}\0${toPort}`));
  return nodes.flatMap((node) =>
    listInfiniteCanvasPorts(node.kind, 'in')
      .filter((port) => port.required && !filledInputs.has(`${node.id}\0${port.id}`))
      .map((port) => `${node.title} 缺少“${port.label}”输入。`),
  );
}

/** The nodes behind each node, one entry for each edge. */
function groupSuccessors(edges: readonly EdgeEnds[]): Map<string, string[]> {
  const successors = new Map<string, string[]>();
  for (const { fromNodeId, toNodeId } of edges) {
    const known = successors.get(fromNodeId);
    if (known) known.push(toNodeId);
    else successors.set(fromNodeId, [toNodeId]);
  }
  return successors;
}

/** A node follows when all before it are through, behind those that were ready earlier. */
function sortNodeIds(nodes: readonly WorkflowNode[], successors: ReadonlyMap<string, string[]>): string[] {
  const openInputs = new Map<string, number>();
  for (const id of [...successors.values()].flat()) openInputs.set(id, (openInputs.get(id) ?? 0) + 1);
  const sorted = nodes.map(({ id }) => id).filter((id) => !openInputs.has(id));
  // The loop also visits the nodes that it appends.
  for (const nodeId of sorted) {
    for (const id of successors.get(nodeId) ?? []) {
      const remaining = openInputs.get(id)! - 1;
      openInputs.set(id, remaining);
      if (remaining === 0) sorted.push(id);
    }
  }
  return sorted;
}
