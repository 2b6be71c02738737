/*
 * Derives a node's generation mode, then picks the capability from that mode and the node's output
 * count; a caller may pass another mode and keep the count rule.
 */
import type { ImageGenerationCapability } from '../../../shared/domesticImageModels.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';

export type CanvasGenerationMode = 'text' | 'reference' | 'product';

const capabilities = {
  text: ['text_to_image_single', 'text_to_image_batch'],
  reference: ['multi_ref_to_image_single', 'multi_ref_to_image_batch'],
  product: ['image_to_image_single', 'image_to_image_batch'],
} as const;

export function getCanvasGenerationMode({ generationCapability, kind }: WorkflowNode): CanvasGenerationMode {
  if (generationCapability?.startsWith('text_to_image')) return 'text';
  if (generationCapability?.startsWith('multi_ref_to_image')) return 'reference';
  if (generationCapability?.startsWith('image_to_image')) return 'product';
  // Reached without a matching capability prefix; kind alone never yields 'reference'.
  return kind === 'textToImage' ? 'text' : 'product';
}

export function getCanvasImageCapability(
  node: WorkflowNode,
  mode = getCanvasGenerationMode(node),
): ImageGenerationCapability {
  // Index 0 is single and 1 is batch, so each pair above must keep that order; a missing
  // outputCount counts as 1.
  return capabilities[mode][(node.outputCount ?? 1) > 1 ? 1 : 0];
}
