import { deriveOnce } from '../../../shared/deriveOnce.ts';
import { getInfiniteCanvasNodeSelectedPaths } from '../../../shared/infiniteCanvas/canvasOutputs.ts';
import { listTickedImages } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import { indexNodes } from '../../../shared/infiniteCanvas/indexNodes.ts';
import { reachNodes } from '../../../shared/infiniteCanvas/reachNodes.ts';
import type { WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';
import { uniqueValues } from '../../../shared/uniqueValues.ts';
import { nodeResultMediaType } from '../nodes/nodeKinds.ts';

// What flows into a node that the page runs.

export const groupEdgesByTarget = deriveOnce((edges: readonly WorkflowEdge[]) => {
  const groups = new Map<string, WorkflowEdge[]>();
  for (const edge of edges) {
    const group = groups.get(edge.toNodeId);
    if (group) group.push(edge);
    else groups.set(edge.toNodeId, [edge]);
  }
  return groups;
});

/** Each node behind all that flows into it; none is left out, whatever its edges are like. */
export function sortByInputs<Node extends WorkflowNode>(
  nodes: readonly Node[],
  edges: readonly WorkflowEdge[],
): Node[] {
  const edgesByTarget = groupEdgesByTarget(edges);
  const open = new Map(nodes.map((node) => [node.id, node]));
  const sorted: Node[] = [];
  const place = (id: string): void => {
    const node = open.get(id);
    if (!node) return;
    open.delete(id);
    for (const { fromNodeId } of edgesByTarget.get(id) ?? []) place(fromNodeId);
    sorted.push(node);
  };
  for (const { id } of nodes) place(id);
  return sorted;
}

/** The pictures before a node, each once, in the order of its edges. */
export function collectUpstreamImages(
  nodeId: string,
  nodes: readonly WorkflowNode[],
  edges: readonly WorkflowEdge[],
  visited: ReadonlySet<string> = new Set(),
): string[] {
  if (visited.has(nodeId)) return [];
  const seen = new Set([...visited, nodeId]);
  const paths = listImageSources(nodeId, nodes, edges).flatMap((source) => {
    if (source.kind === 'imageQueue') return listTickedImages(source);
    if (source.kind === 'collection') return collectUpstreamImages(source.id, nodes, edges, seen);
    const results = nodeResultMediaType(source) === 'image' ? getInfiniteCanvasNodeSelectedPaths(source) : [];
    return results.length > 0 ? results : [source.sourcePath ?? ''];
  });
  return uniqueValues(paths.filter(Boolean));
}

/** The products among them: each is worked on by itself. */
export function queueImagePathsFeedingNode(
  nodeId: string,
  nodes: readonly WorkflowNode[],
  edges: readonly WorkflowEdge[],
): string[] {
  const queues = listImageSources(nodeId, nodes, edges).filter(({ kind }) => kind === 'imageQueue');
  return uniqueValues(queues.flatMap(listTickedImages));
}

/** The same, but a node that takes in only a text works on the products that the text is about. */
export function listProductPhotos(
  nodeId: string,
  nodes: readonly WorkflowNode[],
  edges: readonly WorkflowEdge[],
): string[] {
  if (listImageSources(nodeId, nodes, edges).length > 0) return queueImagePathsFeedingNode(nodeId, nodes, edges);
  const before = reachNodes([nodeId], edges, 'to');
  const queues = nodes.filter(({ id, kind }) => kind === 'imageQueue' && before.has(id));
  return uniqueValues(queues.flatMap(listTickedImages));
}

/** A text before the node decides, also an empty one; until it has run, its question stands in. */
export function resolveUpstreamPrompt(
  nodeId: string,
  nodes: readonly WorkflowNode[],
  edges: readonly WorkflowEdge[],
): string {
  const edge = edges.find(
    ({ toNodeId, toPort, dataType }) => toNodeId === nodeId && (toPort === 'prompt' || dataType === 'prompt'),
  );
  const source = nodes.find(({ id }) => id === (edge ? edge.fromNodeId : nodeId));
  return ((edge && source?.generatedPrompt) ?? source?.prompt ?? '').trim();
}

function listImageSources(
  nodeId: string,
  nodes: readonly WorkflowNode[],
  edges: readonly WorkflowEdge[],
): WorkflowNode[] {
  const nodesById = indexNodes(nodes);
  return (groupEdgesByTarget(edges).get(nodeId) ?? [])
    .filter(({ toPort, dataType }) => dataType === 'image' || toPort === 'sourceImage' || toPort === 'items')
    .flatMap(({ fromNodeId }) => nodesById.get(fromNodeId) ?? []);
}
