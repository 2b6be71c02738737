import { deriveOnce } from '../../../shared/deriveOnce.ts';
import { reachNodes } from '../../../shared/infiniteCanvas/reachNodes.ts';
import type { WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';
import { fileNameFromPath } from '../../../shared/fileNames.ts';
import { groupEdgesByTarget } from './nodeInputs.ts';

// Which product a node has worked for when the page ran it. Products are named by their copies in the queue, and results
// by their files: both names are the same on every computer.

export const nameFile = (path: string | undefined): string => fileNameFromPath(path, '');

/** What earlier versions have made names no product: it is shown with each. */
export function isMadeFor({ resultProducts }: WorkflowNode, resultPath: string, product: string | undefined): boolean {
  const maker = resultProducts?.[nameFile(resultPath)];
  return !product || !maker || maker === product;
}

/** What the results of the product have cost; undefined where that isn't known of all. */
export function sumResultPoints(node: WorkflowNode, product: string | undefined): number | undefined {
  const { kind, resultPaths = [], resultPath = '', resultPoints = {} } = node;
  const paths = resultPaths.length > 0 ? resultPaths : [resultPath];
  const made = kind === 'promptExtract' ? [''] : paths.filter((path) => isMadeFor(node, path, product));
  const points = made.map((path) => resultPoints[nameFile(path)]);
  return points.reduce((sum, part) => (sum === undefined || part === undefined ? undefined : sum + part), 0);
}

/** The node as this product knows it. Its results keep their places in the list. */
export function showForProduct(node: WorkflowNode, product: string | undefined): WorkflowNode {
  const { resultPaths = [], resultPath, dismissedOutputIndices = [], runProduct } = node;
  const paths = resultPaths.length > 0 ? resultPaths : [resultPath ?? ''];
  const others = [...paths.keys()].filter((index) => !isMadeFor(node, paths[index]!, product));
  const isOthersRun = product !== undefined && runProduct !== undefined && runProduct !== product;
  if (others.length === 0 && !isOthersRun) return node;
  const hasResults = Boolean(paths[0]) && others.length < paths.length;
  return {
    ...node,
    dismissedOutputIndices: [...dismissedOutputIndices, ...others],
    ...(isOthersRun && {
      status: hasResults ? 'done' : 'ready',
      error: undefined,
      runId: undefined,
      filledOrders: undefined,
      generatedPrompt: undefined,
    }),
  };
}

interface OrderingNode {
  node: WorkflowNode & { product?: string };
  nodes: readonly WorkflowNode[];
  edges: readonly WorkflowEdge[];
}

/** The queues, and all that they reach. */
export const readQueues = deriveOnce((nodes: readonly WorkflowNode[]) => {
  const ids = nodes.filter(({ kind }) => kind === 'imageQueue').map(({ id }) => id);
  return { ids, findFed: deriveOnce((edges: readonly WorkflowEdge[]) => reachNodes(ids, edges, 'from')) };
});

/**
 * The one product that a node is run for: the one that is shown, as soon as something flows in that was made for it.
 * Undefined where only photos flow in, each of which is worked on by itself.
 */
export function findOrderedProduct({ node, nodes, edges }: OrderingNode): string | undefined {
  const { id, kind, product } = node;
  if (!product) return undefined;
  const queues = readQueues(nodes);
  const fed = queues.findFed(edges);
  const isOneOrder = kind === 'promptExtract' || kind === 'video';
  const isForOne = groupEdgesByTarget(edges)
    .get(id)
    ?.some(({ fromNodeId }) => fed.has(fromNodeId) && (isOneOrder || !queues.ids.includes(fromNodeId)));
  return isForOne ? product : undefined;
}

/** Whether a node is run for each ticked photo by itself. */
export const isRunForPhotos = (ordering: OrderingNode): boolean =>
  !findOrderedProduct(ordering) &&
  Boolean(
    groupEdgesByTarget(ordering.edges)
      .get(ordering.node.id)
      ?.some(({ fromNodeId }) => readQueues(ordering.nodes).ids.includes(fromNodeId)),
  );

/** The nodes with nothing but this product in the queues that hold it. */
export function keepProductInQueues<Node extends WorkflowNode>(
  nodes: readonly Node[],
  product: string | undefined,
): readonly Node[] {
  if (!product) return nodes;
  return nodes.map((node) => {
    const photos = node.queueImagePaths?.filter((path) => nameFile(path) === product) ?? [];
    return photos.length > 0 ? { ...node, selectedQueueImagePaths: photos } : node;
  });
}

const readPhotoNames = deriveOnce(({ queueImagePaths = [] }: WorkflowNode) => new Set(queueImagePaths.map(nameFile)));

/** The product whose picture is worked on: a photo of a queue, or what another node has made of one, also retouched. */
export function findPictureProduct(path: string, nodes: readonly WorkflowNode[]): string | undefined {
  const retouched = nodes.flatMap(({ manualOverrides = [] }) => manualOverrides);
  const revision = retouched.find(({ imagePath }) => nameFile(imagePath) === nameFile(path));
  const name = nameFile(revision?.originalPath ?? path);
  if (nodes.some((node) => readPhotoNames(node).has(name))) return name;
  return nodes.find(({ resultProducts }) => resultProducts?.[name])?.resultProducts?.[name];
}
