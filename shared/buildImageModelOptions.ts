/*
 * Builds the entries of the image model selector from two sources, the models the cloud reports
 * and the local definitions. Each selectable reference is looked up in both, and the definition's
 * texts win where both know the model. A current model that is not in the result is added at the
 * end, so that the selection still has an entry to show.
 */
import {
  DOMESTIC_IMAGE_CAPABILITIES,
  type DomesticImageModelDefinition,
  domesticImageModelDefinitions,
  type ImageGenerationCapability,
  type ImageModelLimits,
} from './domesticImageModels.ts';
import {
  getSelectableImageModelRefs,
  imageModelDisplayName,
  modelKey,
  normalizeSelectableImageModel,
} from './imageModelChoices.ts';
import type { ManagedImageModel } from './records/models.ts';

/** One entry of the image model selector. */
export interface ImageModelOption {
  /** The model's key. */
  id: string;
  name: string;
  /**
   * The same text as `name`.
   */
  displayName: string;
  providerId: string;
  modelId: string;
  serverManaged: boolean;
  description: string;
  recommendedScenes: string[];
  tags: string[];
  capabilities: ImageGenerationCapability[];
  /**
   * True unless the definition says otherwise or the current cloud model is no longer offered.
   */
  enabled: boolean;
  disabledReason?: string;
  recommended?: boolean;
  limits?: ImageModelLimits;
}

const cloudModelDescription = 'Tovira云端托管图片模型。';

/** Every model on offer, and the current one also when the cloud offers it no longer. */
export function buildImageModelOptions(
  currentProviderId: string,
  currentModelId: string,
  cloudModels: readonly ManagedImageModel[] = [],
  definitions: readonly DomesticImageModelDefinition[] = domesticImageModelDefinitions,
): ImageModelOption[] {
  const domesticRefs = definitions.map(({ provider, id }) => ({ providerId: provider, modelId: id }));
  const options = getSelectableImageModelRefs(cloudModels, domesticRefs).map(({ providerId, modelId }) =>
    createOption(
      providerId,
      modelId,
      cloudModels.find((model) => model.providerId === providerId && model.modelId === modelId),
      definitions.find((model) => model.provider === providerId && model.id === modelId),
    ),
  );
  const current = { providerId: currentProviderId, modelId: currentModelId };
  const currentKey = modelKey(current);
  // An empty id means that no model is chosen. A model that normalizing turns into another one is
  // not added either, since its old key is no longer a valid choice.
  const isMissing =
    currentModelId !== '' &&
    modelKey(normalizeSelectableImageModel(current)) === currentKey &&
    !options.some(({ id }) => id === currentKey);
  return isMissing ? [...options, createUnlistedOption(currentProviderId, currentModelId)] : options;
}

function createOption(
  providerId: string,
  modelId: string,
  cloudModel?: ManagedImageModel,
  definition?: DomesticImageModelDefinition,
): ImageModelOption {
  // The definition's name comes first, then the cloud's, then one derived from the ids.
  const name = definition?.name ?? cloudModel?.displayName ?? imageModelDisplayName(providerId, modelId);
  // Capabilities are copied for each option, but scenes and tags may be the definition's own
  // arrays: changing them here would change the definition too.
  return {
    id: modelKey({ providerId, modelId }),
    name,
    displayName: name,
    providerId,
    modelId,
    serverManaged: cloudModel !== undefined || definition?.serverManaged === true,
    description: definition?.description ?? (cloudModel ? cloudModelDescription : '现有图片生成模型。'),
    recommendedScenes: definition?.recommendedScenes ?? ['商品图生成'],
    tags: definition?.tags ?? [],
    capabilities: [...DOMESTIC_IMAGE_CAPABILITIES],
    enabled: definition?.enabled ?? true,
    disabledReason: definition?.disabledReason,
    recommended: definition?.recommended ?? false,
    limits: definition?.limits,
  };
}

function createUnlistedOption(providerId: string, modelId: string): ImageModelOption {
  // Neither source is passed on, so the name comes from the ids and the other texts are the
  // defaults.
  const option = { ...createOption(providerId, modelId), recommended: undefined };
  // Models of other providers stay enabled although unlisted; only the cloud's are shown as
  // unavailable, with the reason.
  if (providerId !== 'tovira-cloud') return option;
  return {
    ...option,
    serverManaged: true,
    description: cloudModelDescription,
    enabled: false,
    disabledReason: '该云端模型当前未开放，请稍后重试。',
  };
}
