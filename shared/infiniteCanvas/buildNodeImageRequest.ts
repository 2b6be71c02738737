import type { ImageExportFormat, ProductShotRequest } from '../records/generation.ts';
import type { WorkflowNode } from '../records/workflow.ts';
import { uniqueValues } from '../uniqueValues.ts';
import { bindInfiniteCanvasReferenceStylePrompt } from './bindInfiniteCanvasReferenceStylePrompt.ts';
import { capabilityPatchForInputKind, nodeGenerationCapability, nodeInputKind } from './nodeInputKind.ts';

type ChosenPerRun = 'idempotencyKey' | 'providerId' | 'modelId' | 'quality' | 'sizePresetId';

/** What an image node orders, whoever runs it. The first picture is the product; a text node works without any. */
export function buildNodeImageRequest(
  node: WorkflowNode,
  images: readonly string[],
  prompt: string,
): Omit<ProductShotRequest, ChosenPerRun> {
  const inputKind = nodeInputKind(node);
  const [sourceImagePath = '', ...others] = inputKind === 'text' ? [] : images;
  const ownReference = inputKind === 'reference' ? node.referenceImagePath : undefined;
  const referenceImagePaths = uniqueValues(ownReference ? [...others, ownReference] : others);
  const brief = ownReference ? bindInfiniteCanvasReferenceStylePrompt(prompt) : prompt;
  return {
    sourceImagePath,
    referenceImagePaths,
    presetIds: [node.presetId || 'scene'],
    fidelity: 'balanced',
    generationCapability:
      referenceImagePaths.length > 0
        ? capabilityPatchForInputKind('reference', node.outputCount).generationCapability
        : nodeGenerationCapability(node),
    productBrief: brief || undefined,
    outputCount: node.outputCount ?? 1,
    aspectRatio: node.aspectRatio ?? '1:1',
    exportFormat: (node.exportFormat as ImageExportFormat | undefined) ?? 'png',
  };
}
