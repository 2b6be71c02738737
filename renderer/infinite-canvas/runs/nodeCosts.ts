import { deriveOnce } from '../../../shared/deriveOnce.ts';
import {
  estimateInfiniteCanvasNodeCost,
  type NodeCostEstimate,
} from '../../../shared/infiniteCanvas/estimateInfiniteCanvasNodeCost.ts';
import { findProductWorkflow } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import { resolveInfiniteVideoExecutionSettings } from '../../../shared/infiniteCanvas/infiniteVideoSettings.ts';
import { nodeInputKind } from '../../../shared/infiniteCanvas/nodeInputKind.ts';
import { reachNodes } from '../../../shared/infiniteCanvas/reachNodes.ts';
import type { AgreedPoints, WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';
import { uniqueValues } from '../../../shared/uniqueValues.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { isInfiniteCanvasGenerationNode, isModelNodeKind } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import { resolveNodeImageChoice } from '../nodes/nodeModelOptions.ts';
import { deriveUnplacedNodes, deriveWorkflow } from '../unplacedNodes.ts';
import { deriveDisplayedNodes } from './displayedNodes.ts';
import { findOpenNodes, listRetriedNodes, type ProductOpenNodes } from './listOpenNodes.ts';
import { deriveCatalogues, isFilled, listImageOptions, listNodeOrders } from './listNodeOrders.ts';
import { groupEdgesByTarget, listProductPhotos } from './nodeInputs.ts';
import { findOrderedProduct, keepProductInQueues, nameFile } from './productResults.ts';
import { deriveShownProducts } from './runSelection.ts';
import { listTextNodeModels } from './textNodeModels.ts';

const deriveEdgesByTarget = ({ project }: CanvasState) => groupEdgesByTarget(project.workflowEdges);

/** Works out the cost of a node once, however often others are edited. */
const deriveCostEstimate = createDerivation(
  (state: CanvasState) => [deriveEdgesByTarget(state), deriveCatalogues(state), state.props.promptServiceConfig],
  (edgesByTarget, catalogues, promptServiceConfig) => {
    const promptModels = listTextNodeModels(promptServiceConfig);
    const imageOptions = listImageOptions(catalogues);
    /** Priced is what will be ordered, also where the node still names what is no longer offered. */
    const fitSettings = (node: WorkflowNode): WorkflowNode => {
      if (node.kind === 'video') {
        return { ...node, ...resolveInfiniteVideoExecutionSettings(node, catalogues.managedVideoModels) };
      }
      return isInfiniteCanvasGenerationNode(node.kind)
        ? { ...node, ...resolveNodeImageChoice(node, imageOptions) }
        : node;
    };
    return deriveOnce((node: WorkflowNode) => {
      const promptInputImageCount = countPromptImages(node, edgesByTarget.get(node.id) ?? []);
      const settings = { node: fitSettings(node), promptInputImageCount, promptModels };
      return estimateInfiniteCanvasNodeCost({ ...settings, ...catalogues });
    });
  },
);

const sumPoints = (estimates: readonly (NodeCostEstimate | null | undefined)[]): number =>
  estimates.reduce((sum, estimate) => sum + (estimate?.estimatedPoints ?? 0), 0);

/** Whether a node is new, or dearer by now, to whoever has agreed to this. */
function exceeds(state: CanvasState, { id }: WorkflowNode, agreedPoints: AgreedPoints = {}): boolean {
  const agreed = agreedPoints[id];
  return agreed === undefined || (deriveNodeCosts(state).get(id)?.estimatedPoints ?? 0) > (agreed ?? 0);
}

/** Whether going on with a product takes more than the user has confirmed for it before, and not received. */
export function exceedsConfirmation(state: CanvasState, { item, nodes, owedIds }: ProductOpenNodes): boolean {
  const product = nameFile(item.sourcePath);
  const isOnItsWay = ({ id, runProduct = product }: WorkflowNode): boolean =>
    state.localRunningNodeIds.includes(id) && runProduct === product;
  return nodes.some((node) => !owedIds.has(node.id) || isOnItsWay(node) || exceeds(state, node, item.agreedPoints));
}

/** Whether a photo that is added now takes more than the user has agreed to last. Nodes that no queue feeds don't count. */
export function exceedsAgreement(state: CanvasState, path: string): boolean {
  const { agreedPoints } = state.project.workflowSettings;
  if (!agreedPoints) return false; // Nobody was asked.
  const { nodes, edges } = findProductWorkflow(deriveWorkflow(state), { sourcePath: path, originalPath: path });
  const queueIds = nodes.filter(({ kind }) => kind === 'imageQueue').map(({ id }) => id);
  const connected = reachNodes([...reachNodes(queueIds, edges, 'from')], edges, 'to');
  return nodes.some(
    (node) => isModelNodeKind(node.kind) && connected.has(node.id) && exceeds(state, node, agreedPoints),
  );
}

/** What one run of each node is expected to cost, by node id; without an entry no price is known. */
export const deriveNodeCosts = createDerivation(
  (state: CanvasState) => [deriveUnplacedNodes(state), deriveCostEstimate(state)],
  (nodes, estimateCost) =>
    new Map<string, NodeCostEstimate>(
      nodes.flatMap((node) => {
        const estimate = estimateCost(node);
        return estimate ? [[node.id, estimate]] : [];
      }),
    ),
);

/** What the user agrees to with these prices before the eyes. */
export const deriveAgreedPoints = createDerivation(
  (state: CanvasState) => [deriveUnplacedNodes(state), deriveNodeCosts(state)],
  (nodes, costs): AgreedPoints =>
    Object.fromEntries(nodes.map(({ id }) => [id, costs.get(id)?.estimatedPoints ?? null])),
);

/** What running a node by itself takes now. */
export interface NodeOrderEstimate {
  /** Image nodes order each product by itself. */
  requestCount: number;
  /** A run that has failed or was cancelled goes on with what is missing. */
  isRest: boolean;
  /** For all of them; undefined where no price is known. */
  points?: number;
  /** The only photo that it works on, where the canvas shows another product. */
  otherPhoto?: string;
  /** What a click costs where it mends the whole product: the node has failed in a run of the workflow. */
  mendingPoints?: number;
}

/** What a retry of the products that are shown makes now, by the queue's item. What lacks credits goes on with all others. */
export const deriveMendedNodeIds = createDerivation(
  (state: CanvasState) => [deriveWorkflow(state), deriveShownProducts(state), state.runs, state.stepsByRunId],
  (workflow, products, runs, stepsByRunId) =>
    new Map(
      products
        .filter(({ status }) => status !== 'blocked')
        .map((item) => {
          const run = runs.find(({ id }) => id === item.activeRunId);
          const open = findOpenNodes(workflow, item, run, (run && stepsByRunId[run.id]) ?? []);
          return [item.id, listRetriedNodes(open).map(({ id }) => id)];
        }),
    ),
);

export const deriveNodeOrders = createDerivation(
  (state: CanvasState) => [
    deriveDisplayedNodes(state),
    deriveNodeCosts(state),
    deriveMendedNodeIds(state),
    state.project.workflowEdges,
    deriveCatalogues(state),
  ],
  (nodes, costs, mendedNodeIds, edges, catalogues) => {
    const products = uniqueValues(nodes.map(({ product }) => product));
    /** What a run for one product takes in: a queue that doesn't hold it passes on all that is ticked there. */
    const inputsByProduct = new Map(products.map((product) => [product, keepProductInQueues(nodes, product)]));
    const countMissing = (node: WorkflowNode, inputs: readonly WorkflowNode[], filled: readonly string[]): number =>
      listNodeOrders({ node, nodes: inputs, edges }, catalogues).filter((order) => !isFilled(order, filled)).length;
    return new Map<string, NodeOrderEstimate>(
      nodes
        .filter(({ kind }) => isModelNodeKind(kind))
        .map((node) => {
          const { id, kind, status, source, filledOrders, productId, product } = node;
          const points = costs.get(id)?.estimatedPoints;
          if (source === 'run' && status === 'failed' && productId) {
            const mendedIds = mendedNodeIds.get(productId);
            const mendingPoints = mendedIds && sumPoints(mendedIds.map((mendedId) => costs.get(mendedId)));
            return [id, { requestCount: 1, isRest: mendedIds !== undefined, points, mendingPoints }];
          }
          const isPerProduct = kind !== 'promptExtract' && kind !== 'video' && nodeInputKind(node) !== 'text';
          const orderedProduct = findOrderedProduct({ node, nodes, edges });
          const inputs = inputsByProduct.get(orderedProduct) ?? nodes;
          const photos = isPerProduct ? listProductPhotos(id, inputs, edges) : [];
          const productCount = photos.length || 1;
          const isOther = product && !orderedProduct && photos.length === 1 && nameFile(photos[0]) !== product;
          const isRest = productCount > 1 && status !== 'done' && source === 'node' && filledOrders !== undefined;
          const requestCount = isRest ? countMissing(node, inputs, filledOrders) : productCount;
          const total = points === undefined ? undefined : points * requestCount;
          return [id, { requestCount, isRest, points: total, otherPhoto: isOther ? photos[0] : undefined }];
        }),
    );
  },
);

/** A text request takes one picture along at most. */
function countPromptImages({ kind, referenceImagePath }: WorkflowNode, inputs: readonly WorkflowEdge[]): number {
  if (kind !== 'promptExtract') return 0;
  const hasImageInput = inputs.some(({ dataType }) => dataType === 'image');
  return hasImageInput || referenceImagePath ? 1 : 0;
}
