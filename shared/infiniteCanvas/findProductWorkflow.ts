import { assetPathIdentity } from '../assetPathIdentity.ts';
import { deriveOnce } from '../deriveOnce.ts';
import type {
  CanvasQueueItem,
  WorkflowEdge,
  WorkflowGraph,
  WorkflowNode,
  WorkflowSnapshot,
} from '../records/workflow.ts';
import { isModelNodeKind } from './infiniteCanvasPorts.ts';
import { reachNodes } from './reachNodes.ts';

export type QueuedProduct = Pick<CanvasQueueItem, 'sourcePath' | 'originalPath'>;
export type ProductWorkflow = Omit<WorkflowSnapshot, 'settings'>;

/**
 * The part of a workflow that a product goes through, without any word of the other products. What only other queues
 * feed is not in it: it would be made without the product's photo.
 */
export const findProductWorkflow = (graph: WorkflowGraph, product: QueuedProduct): ProductWorkflow =>
  divideWorkflow(graph)(product);

/** Whether nothing is to be made for a product: no queue has its photo ticked, or no card is left behind it. */
export function isLeftOut(graph: WorkflowGraph, product: QueuedProduct): boolean {
  const queues = readQueues(graph);
  const isIn = (list: 'ticked' | 'held'): boolean =>
    queues.some((queue) => listFiles(product).some((file) => queue[list].has(file)));
  const isTaken =
    isIn('ticked') || (!isIn('held') && (queues.length === 0 || queues.some(({ held }) => held.size === 0)));
  return !isTaken || lacksCard(graph, product);
}

export const lacksCard = (graph: WorkflowGraph, product: QueuedProduct): boolean =>
  !findProductWorkflow(graph, product).nodes.some(({ kind }) => isModelNodeKind(kind));

/** The images of a queue that take part in the next run. */
export const listTickedImages = ({ selectedQueueImagePaths, queueImagePaths }: WorkflowNode): string[] =>
  selectedQueueImagePaths ?? queueImagePaths ?? [];

const isText = ({ dataType }: WorkflowEdge): boolean => dataType === 'prompt';

/** Hundreds of products share a few parts. */
const divideWorkflow = deriveOnce((graph: WorkflowGraph) => {
  const { nodes, edges } = graph;
  const queues = readQueues(graph);
  const pictureEdges = edges.filter((edge) => !isText(edge));
  const reach = (queueIds: string[]) =>
    [pictureEdges, edges].map((links) => reachNodes(queueIds, links, 'from')) as [Set<string>, Set<string>];
  const [fedWithPictures, fed] = reach(queues.map(({ id }) => id));

  function cutOut(queueIds: string[]): ProductWorkflow {
    const [ownWithPictures, own] = reach(queueIds);
    const isPart = ({ id }: WorkflowNode): boolean =>
      fedWithPictures.has(id) ? ownWithPictures.has(id) : !fed.has(id) || own.has(id);
    const ids = new Set(nodes.filter(isPart).map(({ id }) => id));
    // A text that one of them takes is written for this product, too.
    for (const { fromNodeId, toNodeId } of edges.filter(isText)) if (ids.has(toNodeId)) ids.add(fromNodeId);
    return {
      nodes: nodes.filter(({ id }) => ids.has(id)).map(withoutProducts),
      edges: edges.filter(({ fromNodeId, toNodeId }) => ids.has(fromNodeId) && ids.has(toNodeId)),
    };
  }

  const parts = new Map<string, ProductWorkflow>();
  return (product: QueuedProduct): ProductWorkflow => {
    const files = listFiles(product);
    const listQueues = (list: 'ticked' | 'held') =>
      queues.filter((queue) => files.some((file) => queue[list].has(file)));
    const holders = [listQueues('ticked'), listQueues('held')].find((found) => found.length > 0);
    // An empty queue takes what lies in no other.
    const queueIds = (holders ?? queues.filter(({ held }) => held.size === 0)).map(({ id }) => id);
    const key = queueIds.join(' ');
    const part = parts.get(key) ?? cutOut(queueIds);
    parts.set(key, part);
    return part;
  };
});

const readQueue = deriveOnce((node: WorkflowNode) => {
  const ticked = listTickedImages(node).map(assetPathIdentity);
  const held = (node.queueImagePaths ?? []).map(assetPathIdentity);
  return { id: node.id, ticked: new Set(ticked), held: new Set([...held, ...ticked]) };
});

const readQueues = deriveOnce(({ nodes }: WorkflowGraph) =>
  nodes.filter(({ kind }) => kind === 'imageQueue').map(readQueue),
);

const listFiles = deriveOnce(({ sourcePath, originalPath }: QueuedProduct) =>
  [sourcePath, originalPath].map(assetPathIdentity),
);

export function withoutProducts(node: WorkflowNode): WorkflowNode {
  if (node.kind !== 'imageQueue') return node;
  const { queueImagePaths: _, selectedQueueImagePaths: __, queueImageNames: ___, ...queue } = node;
  return queue;
}
