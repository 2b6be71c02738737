/*
 * Translates between the way an image node works and the capability string stored on it. Reading
 * matches the start of the string, writing joins the same stem with a suffix for the number of
 * outputs, so both directions rest on one table.
 */
import type { ImageGenerationCapability } from '../../../shared/domesticImageModels.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';

/** What an image node works from: only its prompt, product pictures, or a reference beside them. */
export type NodeInputKind = 'text' | 'product' | 'reference';

const capabilityStems = {
  text: 'text_to_image',
  product: 'image_to_image',
  reference: 'multi_ref_to_image',
} as const satisfies Record<NodeInputKind, string>;

const inputKinds = Object.keys(capabilityStems) as NodeInputKind[];

/**
 * The suffix doesn't matter: `image_to_image_batch` gives `product`. Without a known capability
 * the node's kind decides.
 */
export function nodeInputKind({ kind, generationCapability }: WorkflowNode): NodeInputKind {
  return (
    inputKinds.find((inputKind) => generationCapability?.startsWith(capabilityStems[inputKind])) ??
    (kind === 'textToImage' ? 'text' : 'product')
  );
}

/**
 * A count of zero or none is taken as one, which gives `_single`.
 */
export const nodeGenerationCapability = (node: WorkflowNode): ImageGenerationCapability =>
  capabilityPatchForInputKind(nodeInputKind(node), node.outputCount || 1).generationCapability;

export function capabilityPatchForInputKind(
  inputKind: NodeInputKind,
  outputCount: number,
): { generationCapability: ImageGenerationCapability } {
  return { generationCapability: `${capabilityStems[inputKind]}_${outputCount > 1 ? 'batch' : 'single'}` };
}
