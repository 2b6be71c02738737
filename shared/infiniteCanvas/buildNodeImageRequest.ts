/*
 * Turns a node, the pictures that reach it and a prompt into the part of an image order that does
 * not depend on the chosen model. The node's input kind decides whether pictures count at all and
 * whether its own reference joins them, and that reference decides whether the prompt is extended
 * by the roles of the images. The fields in ChosenPerRun are left to the caller.
 */
import type { ImageExportFormat, ProductShotRequest } from '../records/generation.ts';
import type { WorkflowNode } from '../records/workflow.ts';
import { uniqueValues } from '../uniqueValues.ts';
import { capabilityPatchForInputKind, nodeGenerationCapability, nodeInputKind } from './nodeInputKind.ts';
import { orderDefaults } from './workflowNodeFields.ts';

type ChosenPerRun = 'idempotencyKey' | 'providerId' | 'modelId' | 'quality' | 'sizePresetId';

/** What an image node orders, whoever runs it. The first picture is the product; a text node works without any. */
export function buildNodeImageRequest(
  node: WorkflowNode,
  images: readonly string[],
  prompt: string,
): Omit<ProductShotRequest, ChosenPerRun> {
  const inputKind = nodeInputKind(node);
  // A text node drops the pictures that reach it, and without a picture the source path is an
  // empty string.
  const [sourceImagePath = '', ...others] = inputKind === 'text' ? [] : images;
  const ownReference = inputKind === 'reference' ? node.referenceImagePath : undefined;
  // The node's own reference goes last: pictures a, b and c with reference d give source a and
  // references b, c, d.
  const referenceImagePaths = uniqueValues(ownReference ? [...others, ownReference] : others);
  const brief = ownReference ? bindInfiniteCanvasReferenceStylePrompt(prompt) : prompt;
  // Further pictures alone are enough for the reference capability, whereas the prompt is extended
  // just for the node's own reference. An empty brief becomes undefined.
  return {
    sourceImagePath,
    referenceImagePaths,
    presetIds: [node.presetId || orderDefaults.presetId],
    fidelity: 'balanced',
    generationCapability:
      referenceImagePaths.length > 0
        ? capabilityPatchForInputKind('reference', node.outputCount).generationCapability
        : nodeGenerationCapability(node),
    productBrief: brief || undefined,
    outputCount: node.outputCount ?? orderDefaults.outputCount,
    aspectRatio: node.aspectRatio ?? orderDefaults.aspectRatio,
    exportFormat: (node.exportFormat as ImageExportFormat | undefined) ?? orderDefaults.exportFormat,
  };
}

/**
 * Doubles as the mark by which a bound prompt is recognised, so it has to stay word for word
 * within imageRoles.
 */
const productRole = 'the first/source image is the authoritative product subject';

const imageRoles = [
  `Input image roles: ${productRole}.`,
  "Preserve the source product's identity, category, shape, colors, markings, proportions and recognizable details.",
  'The second/reference image is a strong visual constraint for style, composition, palette, lighting direction, background treatment, framing, typography density and graphic layout; match these visible design choices closely rather than treating them as optional inspiration.',
  'Do not copy, substitute or merge the product shown in the reference image into the result.',
];

/** Tells the model which of the two images shows the product and which the style. Binding twice changes nothing. */
export function bindInfiniteCanvasReferenceStylePrompt(prompt: string): string {
  // An empty prompt still receives the roles; the outer trim then removes the space that join
  // leaves at the end.
  return prompt.includes(productRole) ? prompt : [...imageRoles, prompt.trim()].join(' ').trim();
}
