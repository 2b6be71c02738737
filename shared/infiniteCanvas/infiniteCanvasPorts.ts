/*
 * Holds the table that says which ports each kind of node has, and answers questions about it.
 * Lookups by kind, direction or id go through `readPorts`, so they agree on what an unknown kind
 * gets. `input` and `output` build the entries, and kinds that connect alike share one array.
 * Separate checks tell which port types may be joined and which kinds generate something or choose
 * a model.
 */
import { getOwnValue } from '../getOwnValue.ts';
import type { WorkflowNodeKind, WorkflowPortId, WorkflowPortType } from '../records/workflow.ts';

export interface WorkflowPort {
  id: WorkflowPortId;
  label: string;
  type: WorkflowPortType;
  direction: 'in' | 'out';
  /** The graph is invalid while nothing leads to this input. */
  required?: true;
  /** The input takes several edges. */
  multiple?: true;
}

/**
 * Three kinds point to this one array, so a change here reaches `productShot`, `imageToImage` and
 * `textToImage` together.
 */
const imageGenerationPorts = [
  input('prompt', '输入提示词', 'prompt'),
  input('sourceImage', '输入图片', 'image', { multiple: true }),
  output('image', '图片', 'image'),
];

const resultSetPorts = [input('items', '生成结果', 'bundle', { multiple: true }), output('bundle', '结果集', 'bundle')];

const portsByKind: Readonly<Record<WorkflowNodeKind, readonly WorkflowPort[]>> = {
  imageQueue: [output('image', '队列图片', 'image')],
  loop: [input('sourceImage', '队列图片', 'image', { required: true }), output('image', '当前商品图', 'image')],
  upload: [output('image', '图片', 'image')],
  repairResult: [output('image', '修复图片', 'image')],
  prompt: [output('prompt', '提示词', 'prompt')],
  promptExtract: [input('sourceImage', '参考图片', 'image'), output('prompt', '提示词', 'prompt')],
  collection: [input('items', '生成结果', 'bundle', { multiple: true }), output('image', '汇总图片', 'image')],
  result: resultSetPorts,
  detailPage: resultSetPorts,
  export: [input('bundle', '结果集', 'bundle', { required: true })],
  note: [],
  video: [
    input('prompt', '输入提示词', 'prompt'),
    input('sourceImage', '输入图片', 'image', { required: true }),
    output('video', '视频', 'video'),
  ],
  productShot: imageGenerationPorts,
  imageToImage: imageGenerationPorts,
  textToImage: imageGenerationPorts,
};

/** The ports of a kind; one that this version does not know counts as image generation. */
export function getInfiniteCanvasNodePorts(kind: string): WorkflowPort[] {
  // The table's port objects are shared between kinds, so callers get copies that they can alter.
  // One level is enough, as a port holds only plain values.
  return readPorts(kind).map((port) => ({ ...port }));
}

export function listInfiniteCanvasPorts(kind: string, direction: WorkflowPort['direction']): readonly WorkflowPort[] {
  // These are the table's own port objects, not copies, and they keep the table's order.
  return readPorts(kind).filter((port) => port.direction === direction);
}

export function findInfiniteCanvasPort(
  kind: string,
  direction: WorkflowPort['direction'],
  id: string,
): WorkflowPort | undefined {
  // The direction matters as well as the id: `bundle` goes out of `result` but into `export`.
  return readPorts(kind).find((port) => port.direction === direction && port.id === id);
}

/** A result set takes in anything. */
export function areInfiniteCanvasPortsCompatible(outputType: WorkflowPortType, inputType: WorkflowPortType): boolean {
  // This works one way only: an image output fits a bundle input, but a bundle output does not fit
  // an image input.
  return inputType === outputType || inputType === 'bundle';
}

/** Whether a node of this kind makes pictures or films, which costs credits. */
export function isInfiniteCanvasGenerationNode(kind: string): boolean {
  return kind === 'productShot' || kind === 'imageToImage' || kind === 'textToImage' || kind === 'video';
}

/** The kinds that choose a model, and that can run by themselves. */
export const isModelNodeKind = (kind: string): boolean =>
  isInfiniteCanvasGenerationNode(kind) || kind === 'promptExtract';

function readPorts(kind: string): readonly WorkflowPort[] {
  // The empty list of `note` is not nullish, so a note stays without ports instead of getting the
  // image ones.
  return getOwnValue(portsByKind, kind) ?? imageGenerationPorts;
}

function input(
  id: WorkflowPortId,
  label: string,
  type: WorkflowPortType,
  flags: Pick<WorkflowPort, 'required' | 'multiple'> = {},
): WorkflowPort {
  return { id, label, type, direction: 'in', ...flags };
}

function output(id: WorkflowPortId, label: string, type: WorkflowPortType): WorkflowPort {
  return { id, label, type, direction: 'out' };
}
