import { getInfiniteCanvasNodeDisplayPaths } from '../../../shared/infiniteCanvas/canvasOutputs.ts';
import type { CanvasSize } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { WorkflowNode, WorkflowNodeKind } from '../../../shared/records/workflow.ts';
import {
  expandedQueueGridHeight,
  imageNodePreviewSize,
  outputStripHeight,
  textNodeBodyHeight,
} from './cardPartSizes.ts';
import { estimateSummaryListHeight, estimateTextBlockHeight } from './cardTextEstimates.ts';
import { describeInfiniteNode } from './describeInfiniteNode.ts';
import { nodeInputKind } from '../../../shared/infiniteCanvas/nodeInputKind.ts';
import { isInfiniteCanvasGenerationNode, isModelNodeKind } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import { hasNodeResultPreview, nodeResultMediaType } from './nodeKinds.ts';

interface CardSizeOptions {
  /** The prompt comes from another node, so its box stays small. */
  promptInputConnected?: boolean;
}

/** The prompt box of a generation node whose prompt comes from another node. */
export const connectedPromptHeight = 64;

const isResultLike = (kind: WorkflowNodeKind): boolean => kind === 'result' || kind === 'repairResult';

const minimumHeights: Partial<Record<WorkflowNodeKind, number>> = {
  result: 223,
  repairResult: 223,
  upload: 152,
  export: 152,
  imageQueue: 250,
  collection: 210,
  promptExtract: 280,
};

const sizes = new WeakMap<WorkflowNode, { free?: CanvasSize; connected?: CanvasSize }>();

/**
 * The size of a node's card in the world. It is asked for at every step of a gesture for every node, and nodes are
 * never changed in place, so each is measured once.
 */
export function getInfiniteNodeCardSize(node: WorkflowNode, options: CardSizeOptions = {}): CanvasSize {
  const known = sizes.get(node) ?? {};
  sizes.set(node, known);
  return options.promptInputConnected
    ? (known.connected ??= measureCard(node, true))
    : (known.free ??= measureCard(node, false));
}

/** Three pictures, or an answer of some lines. */
const sampleResults = { resultPath: '1', resultPaths: ['1', '2', '3'] };
const sampleAnswer = { generatedPrompt: Array(8).fill('1').join('\n') };

/**
 * The room for a card whose node has yet to make something: what is put in order must not be covered then. Its results
 * may take up half of the gap to the next row.
 */
export function getFinishedNodeCardSize(node: WorkflowNode, options?: CardSizeOptions): CanvasSize {
  const { width, height } = getInfiniteNodeCardSize(node, options);
  if (!isModelNodeKind(node.kind)) return { width, height };
  const finished = { ...node, ...(node.kind === 'promptExtract' ? sampleAnswer : sampleResults) };
  return { width, height: Math.max(height, getInfiniteNodeCardSize(finished, options).height - 40) };
}

function measureCard(node: WorkflowNode, promptInputConnected: boolean): CanvasSize {
  const { kind } = node;
  const width = measureWidth(node);
  const attached = measureAttachedResults(node);
  const body = Math.max(
    measurePreview(node),
    measureSettings(node, width, promptInputConnected),
    measurePanel(node, width),
  );
  const content =
    24 + (attached > 0 ? attached + 10 : 0) + 28 + (body > 0 ? 8 + body : 0) + (isModelNodeKind(kind) ? 10 + 32 : 0);
  const minimum = minimumHeights[kind] ?? (isInfiniteCanvasGenerationNode(kind) ? 260 : 74);
  return { width, height: Math.ceil(Math.max(minimum, content)) };
}

function hasImage({ kind, sourcePath, resultPath }: WorkflowNode): boolean {
  return (kind === 'upload' || isResultLike(kind)) && Boolean(sourcePath || resultPath);
}

function measureWidth(node: WorkflowNode): number {
  const { kind } = node;
  if (kind === 'upload' && hasImage(node)) return Math.max(170, Math.ceil(imageNodePreviewSize(node).width + 24));
  if (kind === 'upload' || kind === 'export') return Math.max(node.width, 170);
  const isWide = isModelNodeKind(kind) || kind === 'imageQueue' || kind === 'collection';
  return Math.max(node.width, isWide ? 280 : 190);
}

function measureAttachedResults(node: WorkflowNode): number {
  if (!hasNodeResultPreview(node)) return 0;
  if (nodeResultMediaType(node) === 'video') return 164;
  const dismissed = new Set(node.dismissedOutputIndices);
  const visible = getInfiniteCanvasNodeDisplayPaths(node).filter((_, index) => !dismissed.has(index));
  return outputStripHeight(visible.length);
}

function measurePreview(node: WorkflowNode): number {
  const { kind } = node;
  if (!hasImage(node)) return kind === 'upload' || kind === 'export' ? 96 : 0;
  return kind === 'upload' ? imageNodePreviewSize(node).height : 167;
}

function measureSettings(node: WorkflowNode, width: number, promptInputConnected: boolean): number {
  const { kind, prompt = '' } = node;
  if (!isInfiniteCanvasGenerationNode(kind)) return 0;
  const promptHeight = promptInputConnected ? connectedPromptHeight : estimateTextBlockHeight(prompt, width);
  return promptHeight + 114 + (kind !== 'video' && nodeInputKind(node) === 'reference' ? 76 : 0);
}

/** What the body of the other kinds holds. */
function measurePanel(node: WorkflowNode, width: number): number {
  const { kind, prompt, generatedPrompt, queueImagePaths = [], resultPaths = [] } = node;
  const isExpanded = node.mediaDisplayMode === 'expanded';
  if (kind === 'promptExtract') return textNodeBodyHeight(prompt, generatedPrompt, width) + 32;
  if (kind === 'imageQueue')
    return Math.max(190, isExpanded ? expandedQueueGridHeight(queueImagePaths.length, width) : 0);
  if (kind === 'collection')
    return Math.max(150, isExpanded && resultPaths.length > 0 ? 34 + Math.ceil(resultPaths.length / 3) * 86 : 0);
  if (isInfiniteCanvasGenerationNode(kind) || kind === 'upload' || kind === 'export' || isResultLike(kind)) return 0;
  return estimateSummaryListHeight(describeInfiniteNode(node), width);
}
