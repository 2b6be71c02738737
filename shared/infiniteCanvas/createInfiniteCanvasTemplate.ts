/*
 * Builds the starting graph of a workflow from a template id. The preset list of a template drives
 * everything: each entry becomes one generation node with an edge from the queue and an edge to
 * the collection. Nodes are created without a real position and then laid out together, while
 * edges refer to nodes by id and so do not depend on the layout.
 */
import { getPreset, type ProductShotPresetId } from '../productShotPresets.ts';
import type { WorkflowEdge, WorkflowNode, WorkflowNodeKind, WorkflowPortId } from '../records/workflow.ts';
import { type CanvasSize, layoutInfiniteCanvasTemplateNodes } from './infiniteCanvasLayout.ts';

/** A graph that a workflow project can start from. */
export interface WorkflowTemplate {
  id: string;
  name: string;
  description: string;
  /** The number of generation nodes. */
  outputCount: number;
  presetIds: readonly ProductShotPresetId[];
}

const quickPresetIds: readonly ProductShotPresetId[] = [
  'white-main',
  'scene',
  'selling-points',
  'detail',
  'promotion-poster',
];
/**
 * The lists build on each other: 5 presets, then 4 more make 9, then 2 more make 11. A preset
 * added to the quick list also lands in the larger two, and the counts in the template ids would
 * no longer fit.
 */
const detailPresetIds: readonly ProductShotPresetId[] = [
  ...quickPresetIds,
  'size-params',
  'function-analysis',
  'multi-angle',
  'person-usage',
];
const marketingPresetIds: readonly ProductShotPresetId[] = [...detailPresetIds, 'comparison', 'detail-page-long'];

/**
 * Has a name of its own because it is also the fallback for an unknown template id.
 */
const blankTemplate = defineTemplate('blank', '空白画布', '从零搭建自己的工作流', []);

export const infiniteCanvasTemplates: readonly WorkflowTemplate[] = [
  blankTemplate,
  defineTemplate('quick-5', '快速上架', '白底、场景、卖点、细节和促销海报', quickPresetIds),
  defineTemplate('detail-9', '详情增强', '覆盖上架主图与完整详情展示', detailPresetIds),
  defineTemplate('marketing-11', '完整营销', '完整电商营销素材与详情页长图', marketingPresetIds),
];

/** Titles of nodes, shorter than the names of the templates. */
const presetLabels: Readonly<Record<ProductShotPresetId, string>> = {
  'white-main': '白底主图',
  scene: '场景图',
  'selling-points': '卖点图',
  detail: '细节图',
  'size-params': '尺寸参数图',
  'function-analysis': '功能解析图',
  'multi-angle': '多角度展示',
  'person-usage': '人物使用图',
  comparison: '对比图',
  'promotion-poster': '促销海报',
  'detail-page-long': '详情页长图',
  custom: '自定义图片',
};

/** An image queue that feeds one generation node for each picture, and a node that gathers the results. */
export function createInfiniteCanvasTemplate(
  templateId: string,
  createId: () => string = createWorkflowId,
): { nodes: WorkflowNode[]; edges: WorkflowEdge[] } {
  // An unknown id does not fail but leads to the empty graph of the blank template.
  const { presetIds } = infiniteCanvasTemplates.find(({ id }) => id === templateId) ?? blankTemplate;
  if (presetIds.length === 0) return { nodes: [], edges: [] };
  // createId has to return a new value on every call, since nodes and edges draw from it alike.
  // For 'quick-5' that is 7 calls for nodes and 10 for edges.
  const queue = createWorkflowNode(createId(), 'imageQueue', '图片队列', { width: 260, height: 220 });
  const shots = presetIds.map((presetId) => createProductShotNode(createId(), presetId));
  const collection = createWorkflowNode(createId(), 'collection', '结果汇总', { width: 250, height: 180 });
  return {
    nodes: layoutInfiniteCanvasTemplateNodes([queue, ...shots, collection]),
    edges: [
      ...shots.map((shot) => createImageEdge(createId(), queue, shot, 'sourceImage')),
      ...shots.map((shot) => createImageEdge(createId(), shot, collection, 'items')),
    ],
  };
}

function createProductShotNode(id: string, presetId: ProductShotPresetId): WorkflowNode {
  // Prompt and aspect ratio are copied into the node as starting values, so editing the node
  // leaves the preset as it is.
  const { prompt, defaultAspectRatio } = getPreset(presetId);
  return {
    ...createWorkflowNode(id, 'productShot', presetLabels[presetId], { width: 270, height: 240 }),
    presetId,
    prompt,
    aspectRatio: defaultAspectRatio,
    quality: 'standard',
    outputCount: 1,
    exportFormat: 'png',
  };
}

/** The layout gives the node its place. */
function createWorkflowNode(id: string, kind: WorkflowNodeKind, title: string, size: CanvasSize): WorkflowNode {
  return { id, kind, title, x: 0, y: 0, ...size, status: 'idle' };
}

function createImageEdge(id: string, from: WorkflowNode, to: WorkflowNode, toPort: WorkflowPortId): WorkflowEdge {
  // Both kinds of edge leave through the port 'image'; what differs is the port they enter,
  // 'sourceImage' on a generation node and 'items' on the collection.
  return { id, fromNodeId: from.id, fromPort: 'image', toNodeId: to.id, toPort, dataType: 'image' };
}

function createWorkflowId(): string {
  // Browsers offer it only to pages from a secure origin.
  if (typeof globalThis.crypto?.randomUUID === 'function') return crypto.randomUUID();
  // The slice cuts off the leading "0." of the random number: 0.5 is "0.8" in base 16 and leaves
  // "8". Ids made within the same millisecond differ by this part alone.
  return `canvas-${Date.now()}-${Math.random().toString(16).slice(2)}`;
}

function defineTemplate(
  id: string,
  name: string,
  description: string,
  presetIds: readonly ProductShotPresetId[],
): WorkflowTemplate {
  // The count is taken from the list, so the two cannot disagree when a template is defined.
  return { id, name, description, outputCount: presetIds.length, presetIds };
}
