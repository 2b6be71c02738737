/*
 * Works out which models a node may use, which one it uses now and what changes when another is
 * chosen. Managed cloud models and domestic definitions are brought into one option shape, in
 * which ratios and qualities are filled in for image models. Lookups go by `modelKey`, so the
 * value that a chooser hands back must be such a key. The functions that resolve or patch a node
 * expect the list from `listNodeModelOptions` and do their own falling back when the node's model
 * is not in it.
 */
import {
  type DomesticImageModelDefinition,
  domesticImageModelDefinitions,
} from '../../../shared/domesticImageModels.ts';
import {
  getSelectableImageModelRefs,
  imageModelDisplayName,
  type ImageModelRef,
  modelKey,
  normalizeSelectableImageModel,
  providerConfigs,
  providerOrder,
} from '../../../shared/imageModelChoices.ts';
import {
  createInfiniteVideoModelPatch,
  resolveInfiniteVideoModel,
  resolveInfiniteVideoModelOption,
} from '../../../shared/infiniteCanvas/infiniteVideoSettings.ts';
import type { ManagedImageModel, ManagedVideoModel } from '../../../shared/records/models.ts';
import type { WorkflowNode, WorkflowNodeKind } from '../../../shared/records/workflow.ts';
import { qualityOption, videoModelDisplayName } from '../../works/displayNames.ts';
import {
  defaultQualityOptions,
  type NodeQualityOption,
  nodeQualityOptionValue,
  qualityOptionToSettings,
  sizeOptionValue,
} from './nodeQualityOptions.ts';

/** A model that a node may use. Ratios and qualities are known of image models only. */
export interface NodeModelOption {
  providerId: string;
  modelId: string;
  label: string;
  /**
   * Decides whether a change of model goes through the video settings or through ratio and
   * quality.
   */
  modelKind: 'image' | 'video';
  aspectRatios?: readonly string[];
  defaultAspectRatio?: string;
  qualityOptions?: readonly NodeQualityOption[];
  /**
   * The `value` of one of the quality options. One that matches none of them leads to the first
   * option.
   */
  defaultQualityOptionValue?: string;
}

export const enabledManagedVideoModels = (models: readonly ManagedVideoModel[]): ManagedVideoModel[] =>
  models.filter(({ serverManaged, enabled }) => serverManaged && enabled);

/**
 * The kind only separates video from the rest: any other kind gets the image models.
 */
export function listNodeModelOptions(
  kind: WorkflowNodeKind,
  managedImageModels: readonly ManagedImageModel[],
  managedVideoModels: readonly ManagedVideoModel[],
  domesticImageModels: readonly DomesticImageModelDefinition[],
): NodeModelOption[] {
  if (kind === 'video') {
    return enabledManagedVideoModels(managedVideoModels).map(({ providerId, modelId, displayName }) => ({
      providerId,
      modelId,
      label: displayName || videoModelDisplayName(providerId, modelId),
      modelKind: 'video',
    }));
  }
  const domesticRefs = domesticImageModels.map(({ provider, id }) => ({ providerId: provider, modelId: id }));
  return getSelectableImageModelRefs(managedImageModels, domesticRefs).flatMap((ref) => {
    const definition = findDefinition(domesticImageModels, ref);
    // A disabled definition takes the model out, even if a managed model has the same key.
    if (definition && !definition.enabled) return [];
    const cloudModel = managedImageModels.find((model) => modelKey(model) === modelKey(ref));
    // A model without a definition in the given list may still be described by the shared
    // definitions.
    return [createImageOption(ref, cloudModel, definition ?? findDefinition(domesticImageModelDefinitions, ref))];
  });
}

/** What a new node starts with. Without any model a placeholder that says so. */
export function getDefaultNodeModelOption(
  kind: WorkflowNodeKind,
  managedImageModels: readonly ManagedImageModel[] = [],
  managedVideoModels: readonly ManagedVideoModel[] = [],
  domesticImageModels: readonly DomesticImageModelDefinition[] = [],
): NodeModelOption {
  const [first] = listNodeModelOptions(kind, managedImageModels, managedVideoModels, domesticImageModels);
  if (first) return first;
  const providerId = providerOrder[0]!;
  if (kind === 'video') return { providerId, modelId: '', label: '暂无已启用视频模型', modelKind: 'video' };
  // Without a managed model or a definition this option offers only the ratio 1:1 and the default
  // qualities.
  return createImageOption({ providerId, modelId: providerConfigs[providerId].defaultModel });
}

/** The node's model as one of the options, or what stands in for it. */
export function resolveNodeModelOption(node: WorkflowNode, options: readonly NodeModelOption[]): NodeModelOption {
  // A video node whose model is gone keeps its ids, and the label says what is wrong. An image
  // node is moved on to an available model instead.
  const { kind, providerId = 'tovira-cloud', modelId } = node;
  if (kind === 'video') {
    return (
      resolveInfiniteVideoModelOption(node, options) ?? {
        providerId,
        modelId: modelId ?? '',
        label: modelId ? '所选视频模型已禁用或移除' : '尚未选择视频模型',
        modelKind: 'video',
      }
    );
  }
  // `||` also replaces an empty model id, while the provider's default steps in only for
  // undefined. Both sides are compared as keys after the node's choice is normalized.
  const key = modelKey(normalizeSelectableImageModel({ providerId, modelId: modelId || 'gpt-image-2' }));
  return options.find((option) => modelKey(option) === key) ?? options[0] ?? getDefaultNodeModelOption(kind);
}

/** What an image node orders with: its own model and quality where they are still offered. */
export function resolveNodeImageChoice(
  node: WorkflowNode,
  options: readonly NodeModelOption[],
): Pick<NodeModelOption, 'providerId' | 'modelId'> & ReturnType<typeof qualityOptionToSettings> {
  // The quality is picked from the option that was found, not from the node's stored model, so the
  // two fit together after a fallback.
  const option = resolveNodeModelOption(node, options);
  const { providerId, modelId } = option;
  return { providerId, modelId, ...qualityOptionToSettings(option, nodeQualityOptionValue(node, option)) };
}

/** What changes when the user chooses another model: the settings that it does not offer follow. */
export function buildNodeModelPatch(
  value: string,
  options: readonly NodeModelOption[],
  node: WorkflowNode,
  managedVideoModels: readonly ManagedVideoModel[],
): Partial<WorkflowNode> | null {
  // Null means that nothing is to be changed: the key is not on offer, or no managed video model
  // belongs to it.
  const option = options.find((candidate) => modelKey(candidate) === value);
  if (!option) return null;
  const { providerId, modelId, modelKind } = option;
  if (modelKind === 'video') {
    const model = resolveInfiniteVideoModel(option, managedVideoModels);
    return model && createInfiniteVideoModelPatch(model, node);
  }
  const { aspectRatio, sizePresetId, quality } = node;
  // A node without a ratio counts as fitting, so the patch doesn't give it one.
  const isRatioOffered = !aspectRatio || option.aspectRatios?.includes(aspectRatio);
  // A size preset goes before the quality when the old choice is looked up. If the new model lacks
  // it, its default is taken: `size:a` on a model with only `standard` and `high`, and `standard`
  // as default, gives `standard`.
  return {
    providerId,
    modelId,
    ...(!isRatioOffered && { aspectRatio: fitAspectRatio(option, aspectRatio) }),
    ...qualityOptionToSettings(option, sizePresetId ? sizeOptionValue(sizePresetId) : quality),
  };
}

/**
 * Keeps a ratio that is offered. Otherwise `16:9` on a model with `1:1` and `3:4` and the default
 * `3:4` becomes `3:4`.
 */
export function fitAspectRatio({ aspectRatios, defaultAspectRatio }: NodeModelOption, ratio: string): string {
  return aspectRatios?.includes(ratio) ? ratio : defaultAspectRatio || aspectRatios?.[0] || '1:1';
}

function createImageOption(
  { providerId, modelId }: ImageModelRef,
  cloudModel?: ManagedImageModel,
  definition?: DomesticImageModelDefinition,
): NodeModelOption {
  // The managed model goes before the definition for the ratios, as it does for the label, the
  // default ratio and the qualities below.
  const model = cloudModel ?? definition;
  return {
    providerId,
    modelId,
    label: cloudModel?.displayName || definition?.name || imageModelDisplayName(providerId, modelId),
    modelKind: 'image',
    aspectRatios: model?.aspectRatios ?? ['1:1'],
    defaultAspectRatio: cloudModel?.defaultAspectRatio ?? definition?.aspectRatios[0] ?? '1:1',
    ...describeQualities(cloudModel, definition),
  };
}

function describeQualities(
  cloudModel?: ManagedImageModel,
  definition?: DomesticImageModelDefinition,
): Pick<NodeModelOption, 'qualityOptions' | 'defaultQualityOptionValue'> {
  if (cloudModel) {
    const { modelId, qualities, defaultQuality } = cloudModel;
    return {
      qualityOptions: qualities.map((quality) => ({ ...qualityOption(modelId, quality), quality })),
      defaultQualityOptionValue: defaultQuality,
    };
  }
  // Here the choice lies in the picture size: the presets all carry the quality `standard` and
  // differ by `sizePresetId`.
  if (definition) {
    return {
      qualityOptions: definition.sizePresets.map(({ id, label }) => ({
        value: sizeOptionValue(id),
        label,
        quality: 'standard',
        sizePresetId: id,
      })),
      defaultQualityOptionValue: sizeOptionValue(definition.defaultParams.sizePresetId),
    };
  }
  return { qualityOptions: defaultQualityOptions, defaultQualityOptionValue: 'standard' };
}

const findDefinition = (
  definitions: readonly DomesticImageModelDefinition[],
  { providerId, modelId }: ImageModelRef,
): DomesticImageModelDefinition | undefined =>
  definitions.find(({ provider, id }) => provider === providerId && id === modelId);
