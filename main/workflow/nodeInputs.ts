import {
  getCanvasRunStepSelectedPaths,
  getInfiniteCanvasNodeSelectedPaths,
} from '../../shared/infiniteCanvas/canvasOutputs.ts';
import type {
  CanvasQueueItem,
  CanvasRunStep,
  WorkflowEdge,
  WorkflowNode,
  WorkflowSnapshot,
} from '../../shared/records/workflow.ts';

/** What a node can draw on while a run goes on. */
export interface NodeSurroundings {
  item: CanvasQueueItem;
  snapshot: WorkflowSnapshot;
  /** The newest step of each node of this run. */
  steps: ReadonlyMap<string, CanvasRunStep>;
}

/** The pictures that flow into a node, each once. */
export function resolveNodeImageInputs(
  surroundings: NodeSurroundings,
  node: WorkflowNode,
  visited: ReadonlySet<string> = new Set(),
): string[] {
  if (visited.has(node.id)) return [];
  const { item, snapshot } = surroundings;
  const inputs = snapshot.edges.filter((edge) => edge.toNodeId === node.id && isImageInput(edge, node));
  // A text without pictures is asked for without any.
  if (inputs.length === 0) return node.kind === 'promptExtract' ? [] : [item.sourcePath];
  const seen = new Set([...visited, node.id]);
  const paths = inputs.flatMap(({ fromNodeId }) => {
    const source = snapshot.nodes.find(({ id }) => id === fromNodeId);
    return listSourcePaths(surroundings, source, seen);
  });
  return [...new Set(paths.filter(Boolean))];
}

function isImageInput({ dataType, toPort }: WorkflowEdge, { kind }: WorkflowNode): boolean {
  return dataType === 'image' || toPort === 'sourceImage' || (kind === 'collection' && toPort === 'items');
}

function listSourcePaths(
  surroundings: NodeSurroundings,
  source: WorkflowNode | undefined,
  visited: ReadonlySet<string>,
): string[] {
  const { item, steps } = surroundings;
  // The run holds no queues but those of its picture.
  if (!source || source.kind === 'loop' || source.kind === 'imageQueue') return [item.sourcePath];
  if (source.kind === 'collection') return resolveNodeImageInputs(surroundings, source, visited);
  if (source.kind === 'upload' && source.sourcePath) return [source.sourcePath];
  if (source.kind === 'repairResult' && source.resultPath) return [source.resultPath];
  const step = steps.get(source.id);
  return step ? getCanvasRunStepSelectedPaths(step) : getInfiniteCanvasNodeSelectedPaths(source);
}

/** A connected text decides, also an empty one. */
export function resolveNodePrompt({ snapshot, steps }: NodeSurroundings, node: WorkflowNode): string {
  const edge = snapshot.edges.find(({ toNodeId, dataType }) => toNodeId === node.id && dataType === 'prompt');
  const source = edge && snapshot.nodes.find(({ id }) => id === edge.fromNodeId);
  if (!edge) return node.prompt?.trim() ?? '';
  const step = source?.kind === 'promptExtract' ? steps.get(source.id) : undefined;
  const generated = step?.status === 'completed' ? step.prompt?.trim() : '';
  return generated || (source?.generatedPrompt ?? source?.prompt ?? node.prompt ?? '').trim();
}
