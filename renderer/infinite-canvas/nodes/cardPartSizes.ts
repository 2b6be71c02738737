import type { CanvasSize } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { clamp } from '../../../shared/clamp.ts';
import { cardTextLineHeight, estimateCardTextLines, maxCardTextLines } from './cardTextEstimates.ts';

/** The picture of an upload node, in its own ratio as far as the card allows. */
export function imageNodePreviewSize({ width: nodeWidth, sourceDimensions }: WorkflowNode): CanvasSize {
  const { width: sourceWidth = 0, height: sourceHeight = 0 } = sourceDimensions ?? {};
  if (!(sourceWidth > 0 && sourceHeight > 0)) return { width: Math.max(150, nodeWidth - 20), height: 132 };
  const ratio = sourceWidth / sourceHeight;
  const height = Math.min(220, 300 / ratio);
  return { width: Math.ceil(clamp(height * ratio, 145, 300)), height: Math.ceil(clamp(height, 92, 220)) };
}

/** The results below a node's settings, two in a row. */
export function outputStripHeight(visibleOutputs: number): number {
  if (visibleOutputs <= 0) return 0;
  return visibleOutputs <= 2 ? 190 : 330;
}

/** All pictures of an image queue, three in a row. */
export function expandedQueueGridHeight(imageCount: number, cardWidth: number): number {
  const rows = Math.ceil(Math.max(0, imageCount) / 3);
  if (rows === 0) return 190;
  const innerWidth = Math.max(150, cardWidth - 24);
  const rowHeight = Math.max(40, (innerWidth - 12) / 3) + 12;
  return Math.ceil(32 + rows * rowHeight + (rows - 1) * 6 + 12);
}

/** The question of a text node, and below it the answer. */
export function textNodeBodyHeight(
  prompt: string | undefined,
  generatedText: string | undefined,
  cardWidth: number,
): number {
  const questionHeight = 68 + Math.max(144, 16 + estimateTextHeight(prompt ?? '', cardWidth));
  if (!generatedText?.trim()) return Math.max(192, questionHeight);
  return questionHeight + 7 + generatedTextHeight(generatedText, cardWidth);
}

export const generatedTextHeight = (text: string, cardWidth: number): number =>
  40 + estimateTextHeight(text, cardWidth);

const estimateTextHeight = (text: string, cardWidth: number): number =>
  Math.min(maxCardTextLines, estimateCardTextLines(text, cardWidth)) * cardTextLineHeight;
