/*
 * Turns saved image model ids into ones that can still be used, and reports whether the id changed
 * and whether the user should hear of it. Each provider has its own path, which first keeps ids
 * that are still valid and then consults a table of replacements. The two shortest functions
 * return just the id, for callers that have no use for the report.
 */
import {
  ALIYUN_MANAGED_PROVIDER_ID,
  DEFAULT_ALIYUN_IMAGE_MODEL_ID,
  DEFAULT_DOMESTIC_MODEL_ID,
  getDomesticImageModelById,
  getManagedDomesticImageModel,
} from './domesticImageModels.ts';
import { getOwnValue } from './getOwnValue.ts';

export interface ModelIdMigrationResult {
  modelId: string;
  changed: boolean;
  /** The new model differs so much that the user is to be told. */
  shouldNotify: boolean;
  reason?: string;
}

export const LEGACY_ALIYUN_MODEL_ID_MIGRATIONS: Readonly<Record<string, string>> = {
  'qwen-image': DEFAULT_ALIYUN_IMAGE_MODEL_ID,
  'qwen-image-edit': DEFAULT_ALIYUN_IMAGE_MODEL_ID,
};

export const LEGACY_VOLCANO_MODEL_ID_MIGRATIONS: Readonly<Record<string, string>> = {
  'doubao-seedream-5-0-260128': 'doubao-seedream-5-lite',
  'doubao-seedream-5-0': 'doubao-seedream-5-lite',
  'doubao-seedream-4-0-250828': 'doubao-seedream-4',
  'doubao-seedream-4-0': 'doubao-seedream-4',
  'doubao-seedream-3-0-t2i-250415': 'doubao-seedream-5-lite',
};

/** Saved ids whose model is gone, not only renamed. */
export const LEGACY_UNAVAILABLE_VOLCANO_MODEL_IDS: ReadonlySet<string> = new Set(['doubao-seedream-3-0-t2i-250415']);

export function migrateLegacyAliyunModelSelection(savedId: string): ModelIdMigrationResult {
  const modelId = getOwnValue(LEGACY_ALIYUN_MODEL_ID_MIGRATIONS, savedId);
  // A managed model wins over the table: should the provider list 'qwen-image' again, that saved
  // id stays as it is.
  if (!modelId || getManagedDomesticImageModel(ALIYUN_MANAGED_PROVIDER_ID, savedId)) return keep(savedId);
  return replace(modelId, true, '旧版本地千问图片模型已升级为Tovira云端托管的 Qwen Image 2.0 Pro。');
}

export function migrateLegacyVolcanoModelSelection(savedId: string): ModelIdMigrationResult {
  // Comes before the table and the pattern, as current ids contain 'doubao' too and would
  // otherwise be replaced by the default.
  if (getDomesticImageModelById(savedId)) return keep(savedId);
  const modelId = getOwnValue(LEGACY_VOLCANO_MODEL_ID_MIGRATIONS, savedId);
  if (modelId) {
    // So '…-3-0-t2i-250415' notifies, while 'doubao-seedream-4-0' silently becomes
    // 'doubao-seedream-4'.
    return LEGACY_UNAVAILABLE_VOLCANO_MODEL_IDS.has(savedId)
      ? replace(modelId, true, '旧版豆包模型已不可用，已切换为 Doubao Seedream 5.0 Lite。')
      : replace(modelId, false, '已将旧版豆包模型 ID 更新为稳定 ID。');
  }
  // Ids without either word, in whatever case, belong to other providers and pass through
  // untouched.
  return /doubao|seedream/i.test(savedId)
    ? replace(DEFAULT_DOMESTIC_MODEL_ID, true, '无法识别已保存的旧版豆包模型，已切换为 Doubao Seedream 5.0 Lite。')
    : keep(savedId);
}

export function migrateLegacyAliyunModelId(savedId: string): string {
  return migrateLegacyAliyunModelSelection(savedId).modelId;
}

export function migrateLegacyVolcanoModelId(savedId: string): string {
  return migrateLegacyVolcanoModelSelection(savedId).modelId;
}

function keep(modelId: string): ModelIdMigrationResult {
  return { modelId, changed: false, shouldNotify: false };
}

function replace(modelId: string, shouldNotify: boolean, reason: string): ModelIdMigrationResult {
  return { modelId, changed: true, shouldNotify, reason };
}
