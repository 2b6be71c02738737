/*
 * Puts default models on a list of nodes and returns a new list, leaving the given nodes
 * unchanged. The model comes from the same option list that the nodes choose from; video nodes
 * then take their settings from the managed model, image nodes from the option.
 */
import type { DomesticImageModelDefinition } from '../../../shared/domesticImageModels.ts';
import {
  createInfiniteVideoModelPatch,
  resolveInfiniteVideoModel,
} from '../../../shared/infiniteCanvas/infiniteVideoSettings.ts';
import type { ManagedImageModel, ManagedVideoModel } from '../../../shared/records/models.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { isInfiniteCanvasGenerationNode } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import { enabledManagedVideoModels, fitAspectRatio, getDefaultNodeModelOption } from '../nodes/nodeModelOptions.ts';
import { qualityOptionToSettings } from '../nodes/nodeQualityOptions.ts';

/** Gives each node that makes pictures or videos the first model that its kind can use. */
export function applyDefaultNodeModels(
  nodes: readonly WorkflowNode[],
  managedImageModels: readonly ManagedImageModel[],
  managedVideoModels: readonly ManagedVideoModel[],
  domesticImageModels: readonly DomesticImageModelDefinition[],
): WorkflowNode[] {
  return nodes.map((node) => {
    if (!isInfiniteCanvasGenerationNode(node.kind)) return node;
    const option = getDefaultNodeModelOption(node.kind, managedImageModels, managedVideoModels, domesticImageModels);
    const { providerId, modelId } = option;
    if (option.modelKind === 'video') {
      const model = resolveInfiniteVideoModel(option, enabledManagedVideoModels(managedVideoModels));
      // With no managed video model to resolve, the node stays as it was instead of getting the
      // placeholder's empty model id.
      return model ? { ...node, ...createInfiniteVideoModelPatch(model) } : node;
    }
    // The quality starts at the model's default whatever the node had, while a ratio is kept if
    // the model offers it.
    return {
      ...node,
      providerId,
      modelId,
      ...(node.aspectRatio && { aspectRatio: fitAspectRatio(option, node.aspectRatio) }),
      ...qualityOptionToSettings(option, option.defaultQualityOptionValue),
    };
  });
}
