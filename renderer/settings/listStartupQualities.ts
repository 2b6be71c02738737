/*
 * Prepares the choice of a default quality, taking the options from the start-up model and the
 * chosen value from the preferences.
 */
import type { AppState } from '../app-shell/AppState.ts';
import { findImageModelFacts } from '../workspaces/deriveImageWorkspace.ts';
import { qualityOption } from '../workspaces/displayNames.ts';

interface StartupQualities {
  options: { value: string; label: string }[];
  value: string;
  label: string;
}

/** The qualities of the start-up model, or its sizes where it has those instead, with the chosen one. */
export function listStartupQualities(state: AppState): StartupQualities {
  const { startupModel, preferences } = state;
  const { providerId, modelId } = startupModel;
  const { cloudModel, domesticModel } = findImageModelFacts(state, providerId, modelId);
  const { defaultQuality, defaultSizePresetId } = preferences.generation;
  // A model with neither kind of facts gets the three qualities listed here.
  const options = domesticModel
    ? domesticModel.sizePresets.map(({ id, label }) => ({ value: id, label }))
    : (cloudModel?.qualities ?? (['standard', 'high', 'ultra'] as const)).map((quality) =>
        qualityOption(modelId, quality),
      );
  const wanted = domesticModel ? defaultSizePresetId : defaultQuality;
  // A stored value that the model doesn't offer shows as the first option, and nothing is written
  // back. With no options at all, the stored value serves as its own label.
  const chosen = options.find(({ value }) => value === wanted) ?? options[0];
  return { options, value: chosen?.value ?? wanted, label: chosen?.label ?? wanted };
}
