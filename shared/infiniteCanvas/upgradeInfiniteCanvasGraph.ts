/*
 * Offers three separate passes over a stored graph: fitting edges to the current ports, removing
 * loop nodes, and renaming text nodes. They build new arrays and leave the given nodes and edges
 * unaltered. The last two also report whether they changed anything, and return the very arrays
 * they were given if not.
 */
import type { WorkflowEdge, WorkflowNode } from '../records/workflow.ts';
import { areInfiniteCanvasPortsCompatible, listInfiniteCanvasPorts } from './infiniteCanvasPorts.ts';

// Brings graphs up to date that older versions stored.

/** Moves each edge to ports that its nodes have, and drops it where none fit. */
export function normalizeInfiniteCanvasEdges(
  nodes: readonly WorkflowNode[],
  edges: readonly WorkflowEdge[],
): WorkflowEdge[] {
  const kindsById = new Map(nodes.map((node) => [node.id, node.kind]));
  return edges.flatMap((edge) => {
    const fromKind = kindsById.get(edge.fromNodeId);
    const toKind = kindsById.get(edge.toNodeId);
    // An edge needs both of its nodes; one that leads to or from a missing node is dropped.
    if (fromKind === undefined || toKind === undefined) return [];
    const outputs = listInfiniteCanvasPorts(fromKind, 'out');
    // The stored port id is tried first, then the data type, then simply the first output.
    const output =
      outputs.find(({ id }) => id === edge.fromPort) ??
      outputs.find(({ type }) => type === edge.dataType) ??
      outputs[0];
    if (!output) return [];
    const inputs = listInfiniteCanvasPorts(toKind, 'in');
    const input =
      inputs.find(({ id }) => id === edge.toPort) ??
      inputs.find(({ type }) => areInfiniteCanvasPortsCompatible(output.type, type));
    // An input found by its id has not been checked for type yet. A prompt edge stored on
    // `sourceImage` is therefore dropped here, not moved to `prompt`.
    if (!input || !areInfiniteCanvasPortsCompatible(output.type, input.type)) return [];
    return [{ ...edge, fromPort: output.id, toPort: input.id, dataType: output.type }];
  });
}

/** Takes out the loop nodes of older versions: what fed the loop now feeds the nodes behind it. */
export function collapseLegacyInfiniteCanvasLoopNodes(
  nodes: WorkflowNode[],
  edges: WorkflowEdge[],
): { nodes: WorkflowNode[]; edges: WorkflowEdge[]; upgraded: boolean } {
  const loopIds = new Set(nodes.filter(({ kind }) => kind === 'loop').map(({ id }) => id));
  if (loopIds.size === 0) return { nodes, edges, upgraded: false };
  const bridges = [...loopIds].flatMap((loopId) => {
    // Only the first edge into the loop counts. Queue to loop to shot becomes queue to shot,
    // keeping the second edge's target port; a loop that nothing feeds leaves no bridge.
    const feed = edges.find(({ toNodeId }) => toNodeId === loopId);
    if (!feed) return [];
    return edges
      .filter(({ fromNodeId }) => fromNodeId === loopId)
      .map((edge): WorkflowEdge => ({ ...edge, fromNodeId: feed.fromNodeId, fromPort: 'image', dataType: 'image' }));
  });
  return {
    nodes: nodes.filter(({ id }) => !loopIds.has(id)),
    edges: [...edges.filter((edge) => !loopIds.has(edge.fromNodeId) && !loopIds.has(edge.toNodeId)), ...bridges],
    upgraded: true,
  };
}

export function upgradeLegacyInfiniteCanvasTextNodeTitles(nodes: WorkflowNode[]): {
  nodes: WorkflowNode[];
  upgraded: boolean;
} {
  if (!nodes.some(hasOutdatedTitle)) return { nodes, upgraded: false };
  return {
    nodes: nodes.map((node) => (hasOutdatedTitle(node) ? { ...node, title: '文本节点' } : node)),
    upgraded: true,
  };
}

function hasOutdatedTitle({ kind, title }: WorkflowNode): boolean {
  // Both must match, so a title that differs from this one is kept.
  return kind === 'promptExtract' && title === '提示词提取';
}
