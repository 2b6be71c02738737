/*
 * Turns a node and what flows into it into the requests that a run of it sends. Prompt and
 * pictures are gathered along the edges, the model comes from the catalogues, and each finished
 * request gets a key from the run id and its own content. Keys tell which orders of a run are
 * filled; the wish leaves the run out, so orders of different runs can be compared.
 */
import { deriveOnce } from '../../../shared/deriveOnce.ts';
import { buildNodeImageRequest } from '../../../shared/infiniteCanvas/buildNodeImageRequest.ts';
import { resolveInfiniteVideoExecutionSettings } from '../../../shared/infiniteCanvas/infiniteVideoSettings.ts';
import { nodeInputKind } from '../../../shared/infiniteCanvas/nodeInputKind.ts';
import type { ProductShotRequest, VideoGenerationRequest } from '../../../shared/records/generation.ts';
import type { WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import type { InfiniteCanvasWorkspaceProps } from '../InfiniteCanvasWorkspaceProps.ts';
import { listNodeModelOptions, resolveNodeImageChoice } from '../nodes/nodeModelOptions.ts';
import { collectUpstreamImages, listProductPhotos, resolveUpstreamPrompt } from './nodeInputs.ts';
import { nameFile } from './productResults.ts';

export type NodeOrder = ProductShotRequest | VideoGenerationRequest;

/**
 * The mere presence of the field decides, so picture requests must not carry it.
 */
export const isVideoOrder = (order: NodeOrder): order is VideoGenerationRequest => 'durationSeconds' in order;

interface OrderedNode {
  node: WorkflowNode;
  nodes: readonly WorkflowNode[];
  edges: readonly WorkflowEdge[];
}

export type Catalogues = Pick<
  InfiniteCanvasWorkspaceProps,
  'managedImageModels' | 'managedVideoModels' | 'domesticImageModels'
>;

/**
 * Displayed orders are remembered by the identity of this object: a fresh one on each call would
 * have them all worked out again.
 */
export const deriveCatalogues = createDerivation(
  ({ props }: CanvasState) => [props.managedImageModels, props.managedVideoModels, props.domesticImageModels],
  (managedImageModels, managedVideoModels, domesticImageModels): Catalogues => ({
    managedImageModels,
    managedVideoModels,
    domesticImageModels,
  }),
);

/** The models that nodes for pictures choose from. */
export const listImageOptions = deriveOnce(({ managedImageModels, domesticImageModels }: Catalogues) =>
  listNodeModelOptions('imageToImage', managedImageModels, [], domesticImageModels),
);

/** What one run of a node consists of: an order for each product. */
export function listNodeOrders({ node, nodes, edges }: OrderedNode, catalogues: Catalogues): NodeOrder[] {
  const prompt = resolveUpstreamPrompt(node.id, nodes, edges);
  // A node that needs no picture keeps an empty list, which still makes one set and so one order.
  const needsImage = node.kind === 'video' || nodeInputKind(node) !== 'text';
  const products = needsImage ? listProductPhotos(node.id, nodes, edges) : [];
  const inputs = needsImage ? collectUpstreamImages(node.id, nodes, edges) : [];
  const images = inputs.length > 0 ? inputs : products;
  // Throwing is how a missing input is told; listDisplayedOrders catches it and shows no orders.
  if (needsImage && !images[0]) throw new Error(`${node.title} 缺少图片输入。`);
  if (node.kind === 'video') return [nameOrder(node, createVideoOrder(node, images[0]!, prompt, catalogues))];
  const others = images.filter((path) => !products.includes(path));
  // Products a and b with a background c give two orders, [a, c] and [b, c]. With one product or
  // none, all pictures go into a single order.
  const imageSets = products.length > 1 ? products.map((product) => [product, ...others]) : [images];
  const choice = resolveNodeImageChoice(node, listImageOptions(catalogues));
  return imageSets.map((paths) => nameOrder(node, { ...buildNodeImageRequest(node, paths, prompt), ...choice }));
}

function createVideoOrder(
  node: WorkflowNode,
  sourceImagePath: string,
  prompt: string,
  { managedVideoModels }: Catalogues,
): VideoGenerationRequest {
  const settings = resolveInfiniteVideoExecutionSettings(node, managedVideoModels);
  if (!settings) throw new Error('当前没有通过服务端验证并启用的视频模型，请刷新模型目录后重试。');
  const { model: _model, ...choice } = settings;
  // The default text becomes part of the order, so it counts in the key and the wish as well.
  return { ...choice, sourceImagePath, prompt: prompt || '镜头缓慢推进，商品细节高光流动', watermark: false };
}

/** The same order of the same run has the same key, also after a restart. */
function nameOrder<Order extends NodeOrder>({ runId }: WorkflowNode, order: Order): Order {
  // The digest is taken before the key is added. It follows the order of the fields, so building a
  // request in another order changes its key.
  return { ...order, idempotencyKey: `${runId}:${digest(order)}` };
}

function digest(value: unknown): string {
  let sum = 0;
  // The shift keeps the sum a whole number from 0 to 2^32 - 1. For the text a, quoted by JSON, it
  // goes 34, 1151, 35715, which gives rk3.
  for (const character of JSON.stringify(value)) sum = (Math.imul(sum, 31) + character.codePointAt(0)!) >>> 0;
  return sum.toString(36);
}

/** What a picture or film is to show, however many are made of it: the same on every computer. */
export function describeWish(order: NodeOrder): string {
  const { sourceImagePath, aspectRatio, providerId, modelId } = order;
  if (isVideoOrder(order)) {
    const { prompt, durationSeconds, resolution, enableAudio } = order;
    // Unset values become null in the JSON of a list, so each keeps its place.
    const film = [prompt, aspectRatio, providerId, modelId, durationSeconds, resolution, enableAudio];
    return digest([nameFile(sourceImagePath), ...film]);
  }
  const { referenceImagePaths = [], productBrief, presetIds, quality, sizePresetId } = order;
  const pictures = [sourceImagePath, ...referenceImagePaths].map(nameFile);
  return digest([pictures, productBrief, presetIds, aspectRatio, providerId, modelId, quality, sizePresetId]);
}

/** Whether its key is among those of orders; a repeated try has a number behind it. */
export const isFilled = ({ idempotencyKey }: NodeOrder, keys: readonly string[]): boolean =>
  keys.some((key) => key === idempotencyKey || key.startsWith(`${idempotencyKey}:`));
