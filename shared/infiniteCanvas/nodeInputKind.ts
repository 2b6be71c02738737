/*
 * Maps an image node's stored capability to the kind of input it works from, and maps that kind
 * back to a capability that suits the number of outputs. `nodeGenerationCapability` does both in
 * turn, so the single or batch ending follows the current `outputCount`, not the stored ending.
 */
import type { ImageGenerationCapability } from '../domesticImageModels.ts';
import type { WorkflowNode } from '../records/workflow.ts';

/** What an image node works from: a text alone, pictures to go by, or the picture of a product. */
export type NodeInputKind = 'text' | 'reference' | 'product';

const capabilities = {
  text: ['text_to_image_single', 'text_to_image_batch'],
  reference: ['multi_ref_to_image_single', 'multi_ref_to_image_batch'],
  product: ['image_to_image_single', 'image_to_image_batch'],
} as const;

export function nodeInputKind({ generationCapability, kind }: WorkflowNode): NodeInputKind {
  // A stored capability outranks the node's kind, which decides only when no prefix matches.
  if (generationCapability?.startsWith('text_to_image')) return 'text';
  if (generationCapability?.startsWith('multi_ref_to_image')) return 'reference';
  if (generationCapability?.startsWith('image_to_image')) return 'product';
  return kind === 'textToImage' ? 'text' : 'product';
}

export const nodeGenerationCapability = (node: WorkflowNode): ImageGenerationCapability =>
  capabilityPatchForInputKind(nodeInputKind(node), node.outputCount).generationCapability;

export function capabilityPatchForInputKind(
  inputKind: NodeInputKind,
  outputCount = 1,
): { generationCapability: ImageGenerationCapability } {
  // An output count of 4 picks the batch entry; 1 or a missing count picks the single one.
  return { generationCapability: capabilities[inputKind][outputCount > 1 ? 1 : 0] };
}
