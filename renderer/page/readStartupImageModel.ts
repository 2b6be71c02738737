/*
 * Compares the stored provider and model with what can still be selected, and writes a replacement
 * back when the two differ. A notice for the user is stored only if the migration asks for one.
 */
import {
  migrateLegacyAliyunModelSelection,
  migrateLegacyVolcanoModelSelection,
} from '../../shared/legacyImageModelIds.ts';
import { type ImageModelRef, normalizeSelectableImageModel } from '../../shared/imageModelChoices.ts';
import { readStoredModelId, readStoredProviderId, storeMigrationNotice, storeStartupModel } from './pageStorage.ts';

const migrations = { volcano: migrateLegacyVolcanoModelSelection, aliyun: migrateLegacyAliyunModelSelection };

/** The image model that the page starts with. A choice that exists no longer is replaced, here and in the storage. */
export function readStartupImageModel(): ImageModelRef {
  const providerId = readStoredProviderId();
  const modelId = readStoredModelId(providerId);
  // Asked about the id as stored, not the normalized one. Other providers have no migration, so
  // their models are replaced without a notice.
  const migration = providerId === 'volcano' || providerId === 'aliyun' ? migrations[providerId](modelId) : undefined;
  const model = normalizeSelectableImageModel({ providerId, modelId });
  // An unchanged choice leaves before anything is written.
  if (model.providerId === providerId && model.modelId === modelId) return model;
  storeStartupModel(model.providerId, model.modelId);
  if (migration?.shouldNotify) storeMigrationNotice(migration.reason || '原豆包模型已升级，已为你切换到推荐豆包模型。');
  return model;
}
