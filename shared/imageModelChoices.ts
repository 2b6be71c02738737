/*
 * Settles which image model a saved or listed choice stands for. A choice first has its model id
 * migrated by the rules of its provider, then has to pass the test for being selectable, and
 * otherwise gives way to the default cloud model. The list of offers goes the same way for
 * domestic models, while cloud models are picked from a fixed list by what the backend names. The
 * tables are built once while the module loads and are shared by all callers.
 */
import {
  DEFAULT_ALIYUN_IMAGE_MODEL_ID,
  DEFAULT_DOMESTIC_MODEL_ID,
  domesticImageModelDefinitions,
  getManagedDomesticImageModel,
} from './domesticImageModels.ts';
import { getOwnValue } from './getOwnValue.ts';
import { migrateLegacyAliyunModelId, migrateLegacyVolcanoModelId } from './legacyImageModelIds.ts';
import { modelPrices } from './modelPrices.ts';
import type { ManagedImageModel } from './records/models.ts';

// Whoever chooses a model also needs what is known of it.
export {
  ALIYUN_MANAGED_PROVIDER_ID,
  DEFAULT_ALIYUN_IMAGE_MODEL_ID,
  DOMESTIC_IMAGE_CAPABILITIES,
  DOMESTIC_PROVIDER_ID,
  domesticImageModelDefinitions,
  getDomesticImageModelById,
  getDomesticModelDefinition,
  isManagedDomesticImageModel,
} from './domesticImageModels.ts';
export {
  LEGACY_ALIYUN_MODEL_ID_MIGRATIONS,
  LEGACY_VOLCANO_MODEL_ID_MIGRATIONS,
  migrateLegacyAliyunModelId,
  migrateLegacyAliyunModelSelection,
  migrateLegacyVolcanoModelId,
  migrateLegacyVolcanoModelSelection,
} from './legacyImageModelIds.ts';

export type ProviderId = 'aliyun' | 'volcano' | 'tencent' | 'tovira-cloud';

export interface ProviderConfig {
  id: ProviderId;
  displayName: string;
  defaultModel: string;
  /** Empty where the backend alone lists them. */
  models: readonly string[];
}

export interface ImageModelRef {
  providerId: ProviderId;
  modelId: string;
}

/** A choice as it was saved, maybe by an older version. */
interface SavedModelRef {
  providerId: string;
  modelId: string;
}

export const DEFAULT_CLOUD_IMAGE_MODEL_ID = 'gemini-3.1-flash-image';
export const NANO_BANANA_PRO_MODEL_ID = 'gemini-3-pro-image';
export const LEGACY_NANO_BANANA_MODEL_ID = 'gemini-2.5-flash-image';

/** In the order in which they are offered. */
export const TOVIRA_CLOUD_IMAGE_MODEL_IDS = [
  'gpt-image-2',
  DEFAULT_CLOUD_IMAGE_MODEL_ID,
  NANO_BANANA_PRO_MODEL_ID,
] as const;

/**
 * Typed as a set of plain strings so that any saved id can be looked up, not just the ids known at
 * compile time.
 */
export const toviraCloudImageModelIds: ReadonlySet<string> = new Set(TOVIRA_CLOUD_IMAGE_MODEL_IDS);

export const toviraCloudImageModelDisplayNames: Readonly<
  Record<(typeof TOVIRA_CLOUD_IMAGE_MODEL_IDS)[number], string>
> = {
  'gpt-image-2': 'GPT Image 2',
  [DEFAULT_CLOUD_IMAGE_MODEL_ID]: 'Nano Banana 2',
  [NANO_BANANA_PRO_MODEL_ID]: 'Nano Banana Pro',
};

/**
 * The lookup runs once and does not follow chains, so each target has to be a present id and not
 * another key of this table.
 */
export const LEGACY_CLOUD_IMAGE_MODEL_ID_MIGRATIONS: Readonly<Record<string, string>> = {
  [LEGACY_NANO_BANANA_MODEL_ID]: NANO_BANANA_PRO_MODEL_ID,
};

/** Takes the place of every choice that is no longer possible. */
export const defaultCloudImageModel: Readonly<ImageModelRef> = {
  providerId: 'tovira-cloud',
  modelId: DEFAULT_CLOUD_IMAGE_MODEL_ID,
};

/**
 * listShippedModelIds runs here while the module is still loading. That works because function
 * declarations are hoisted, but the imported model definitions have to be initialised by then,
 * which an import cycle could prevent.
 */
export const providerConfigs: Readonly<Record<ProviderId, ProviderConfig>> = {
  aliyun: {
    id: 'aliyun',
    displayName: '阿里百炼',
    defaultModel: DEFAULT_ALIYUN_IMAGE_MODEL_ID,
    models: listShippedModelIds('aliyun'),
  },
  volcano: {
    id: 'volcano',
    displayName: '火山方舟',
    defaultModel: DEFAULT_DOMESTIC_MODEL_ID,
    models: listShippedModelIds('volcano'),
  },
  // No longer offered; older works still name it.
  tencent: {
    id: 'tencent',
    displayName: '腾讯混元',
    defaultModel: 'hunyuan-image-rapid',
    models: ['hunyuan-image-rapid', 'hunyuan-image'],
  },
  'tovira-cloud': {
    id: 'tovira-cloud',
    displayName: 'Tovira云端模型',
    defaultModel: DEFAULT_CLOUD_IMAGE_MODEL_ID,
    models: [],
  },
};

export const localProviderOrder: readonly ProviderId[] = ['aliyun', 'volcano', 'tencent'];
export const providerOrder: readonly ProviderId[] = [...localProviderOrder, 'tovira-cloud'];

/** Models that were withdrawn, by their key. */
export const removedImageModelValues: ReadonlySet<string> = new Set([
  'tencent:hunyuan-image-rapid',
  'tencent:hunyuan-image',
]);

/** Identifies a model wherever one text has to. */
export function modelKey({ providerId, modelId }: SavedModelRef): string {
  // For example 'tencent' and 'hunyuan-image' give 'tencent:hunyuan-image'. The entries of
  // removedImageModelValues are written out in this form, so a change of the format has to reach
  // them too.
  return `${providerId}:${modelId}`;
}

export function isSelectableImageModel(providerId: string, modelId: string): boolean {
  // Cloud ids have to be on the list, whereas for other providers just the withdrawn keys are
  // refused. An id that no table here knows, even one of an unknown provider, therefore counts as
  // selectable.
  return providerId === 'tovira-cloud'
    ? toviraCloudImageModelIds.has(modelId)
    : !removedImageModelValues.has(modelKey({ providerId, modelId }));
}

export function migrateLegacyToviraCloudModelId(modelId: string): string {
  return getOwnValue(LEGACY_CLOUD_IMAGE_MODEL_ID_MIGRATIONS, modelId) ?? modelId;
}

export function getToviraCloudImageModelDisplayName(modelId: string): string | null {
  // The id is migrated first, so 'gemini-2.5-flash-image' is shown as 'Nano Banana Pro'. Null
  // means that the id is unknown even after that.
  return getOwnValue(toviraCloudImageModelDisplayNames, migrateLegacyToviraCloudModelId(modelId)) ?? null;
}

/** Names any image model, also one that is no longer offered. */
export function imageModelDisplayName(providerId: string, modelId: string): string {
  // The first source that knows the model wins. The price list can still name models that the
  // first two lack, and the bare id comes last so that there is something to show.
  return (
    getManagedDomesticImageModel(providerId, modelId)?.name ??
    (providerId === 'tovira-cloud' ? getToviraCloudImageModelDisplayName(modelId) : null) ??
    modelPrices.find((price) => price.providerId === providerId && price.modelId === modelId)?.displayName ??
    modelId
  );
}

/** The saved choice under its present model id, with all its other fields, or else the default cloud model. */
export function normalizeSelectableImageModel<Selection extends SavedModelRef>(
  selection: Selection,
): Selection | ImageModelRef {
  // Migration has to come before the test: 'gemini-2.5-flash-image' is not on the cloud list and
  // would be replaced by the default, but as 'gemini-3-pro-image' it passes and the user's choice
  // survives.
  const modelId = migrateModelId(selection);
  // The default is copied, so a caller that changes the result does not change the shared object.
  // None of the selection's other fields go along in that case.
  return isSelectableImageModel(selection.providerId, modelId)
    ? { ...selection, modelId }
    : { ...defaultCloudImageModel };
}

/** What can be offered: the cloud models that the backend lists, in our order, then the server-managed ones. */
export function getSelectableImageModelRefs(
  cloudModels: readonly Pick<ManagedImageModel, 'providerId' | 'modelId'>[],
  domesticModels: readonly SavedModelRef[] = [],
): ImageModelRef[] {
  // Ids are migrated here as well, so a backend that still lists an old id gets its successor
  // offered.
  const listedIds = new Set(
    cloudModels
      .filter(({ providerId }) => providerId === 'tovira-cloud')
      .map(({ modelId }) => migrateLegacyToviraCloudModelId(modelId)),
  );
  // Filtering the constant instead of the backend's list is what keeps our order: a backend that
  // lists 'gemini-3-pro-image' before 'gpt-image-2' still yields 'gpt-image-2' first. Ids that the
  // constant lacks drop out.
  const cloudRefs = TOVIRA_CLOUD_IMAGE_MODEL_IDS.filter((id) => listedIds.has(id)).map((modelId): ImageModelRef => ({
    providerId: 'tovira-cloud',
    modelId,
  }));
  // No withdrawn key belongs to these two providers, so the fallback does not occur here. With
  // such a key in removedImageModelValues, this step would yield the default cloud model in its
  // place.
  const domesticRefs = domesticModels.filter(isDomesticRef).map(normalizeSelectableImageModel);
  // Two old ids can migrate to the same model. The map then keeps the place of the first and the
  // object of the last.
  return [...new Map([...cloudRefs, ...domesticRefs].map((ref) => [modelKey(ref), ref])).values()];
}

function migrateModelId({ providerId, modelId }: SavedModelRef): string {
  switch (providerId) {
    case 'aliyun':
      return migrateLegacyAliyunModelId(modelId);
    case 'volcano':
      return migrateLegacyVolcanoModelId(modelId);
    case 'tovira-cloud':
      return migrateLegacyToviraCloudModelId(modelId);
    // Tencent and unknown providers have no migrations, so their ids stay as saved.
    default:
      return modelId;
  }
}

/**
 * Narrower than its type suggests: cloud and Tencent choices are refused although they too can be
 * an ImageModelRef.
 */
function isDomesticRef(ref: SavedModelRef): ref is ImageModelRef {
  return ref.providerId === 'aliyun' || ref.providerId === 'volcano';
}

function listShippedModelIds(provider: ProviderId): string[] {
  return domesticImageModelDefinitions.filter((model) => model.provider === provider).map(({ id }) => id);
}
