/*
 * Works out what the settings show for the model that the app starts with: the model's facts, the
 * list to pick from, and its qualities or sizes with one chosen. All of it is derived afresh from
 * the AppState passed in, and nothing is stored or changed here. The provider and model ids in
 * state.startupModel decide which facts are found, and those facts decide whether the second
 * choice is about sizes or qualities.
 */
import { buildImageModelOptions, type ImageModelOption } from '../../shared/buildImageModelOptions.ts';
import type { AppState } from '../page/AppState.ts';
import { findImageModelFacts, type ImageModelFacts } from '../workspaces/deriveImageWorkspace.ts';
import { imageQualityIds, qualityOption } from '../works/displayNames.ts';

// What the settings offer for the next start of the app.

export const findStartupModel = (state: AppState): ImageModelFacts =>
  findImageModelFacts(state, state.startupModel.providerId, state.startupModel.modelId);

export function listStartupModels(state: AppState): ImageModelOption[] {
  const { startupModel, managedImageModels, domesticImageModels } = state;
  return buildImageModelOptions(startupModel.providerId, startupModel.modelId, managedImageModels, domesticImageModels);
}

interface StartupQualities {
  options: { value: string; label: string }[];
  value: string;
  label: string;
}

/** The qualities of the start-up model, or its sizes where it has those instead, with the chosen one. */
export function listStartupQualities(state: AppState): StartupQualities {
  const { startupModel, preferences } = state;
  // A domestic model takes precedence in both choices below, so the options and the wanted value
  // come from the same kind.
  const { cloudModel, domesticModel } = findStartupModel(state);
  const { defaultQuality, defaultSizePresetId } = preferences.generation;
  // The general list of qualities stands in only when there is no cloud model or it names no
  // qualities; an empty list of its own is kept.
  const options = domesticModel
    ? domesticModel.sizePresets.map(({ id, label }) => ({ value: id, label }))
    : (cloudModel?.qualities ?? imageQualityIds).map((quality) => qualityOption(startupModel.modelId, quality));
  const wanted = domesticModel ? defaultSizePresetId : defaultQuality;
  // The saved preference may belong to another model. With 'high' wanted and only 'low' and
  // 'medium' offered, 'low' is shown, while the preference itself stays as it was.
  const chosen = options.find(({ value }) => value === wanted) ?? options[0];
  // Without any option there is nothing to fall back on, so the wanted id serves as both value and
  // label.
  return { options, value: chosen?.value ?? wanted, label: chosen?.label ?? wanted };
}
