/*
 * Compares the settings of both pages with the catalogues and returns the fields to change
 * together with texts about it, without touching the state. The picture part collects its changes
 * step by step, while the video part returns its fields as one set. Applying the change should
 * leave settings that pass the same tests again, which is why a model's own fallbacks count as
 * offered.
 */
import type { AppState } from '../page/AppState.ts';
import { findImageModelFacts } from './deriveImageWorkspace.ts';
import { fitVideoRatio } from './deriveVideoWorkspace.ts';
import { qualityLabel } from '../works/displayNames.ts';
import {
  adaptCapabilityToModel,
  generationCapabilityOrder,
  maxGenerationOutputCount,
  resolveCapabilityForOutputCount,
} from '../works/generationModes.ts';
import { serverManagedVideoModels, snapVideoDuration } from '../works/workspaceValues.ts';

interface WorkspaceFit {
  /** What has to change, so that the chosen models can do what is set up. */
  change: Partial<AppState>;
  /**
   * Filled by changes of picture quality, ratio and mode. A changed size preset, output count or
   * video setting adds no text.
   */
  warnings: string[];
}

/** Brings the settings of both pages in line with the chosen models and what the catalogues say of them. */
export function fitWorkspaceToModels(state: AppState): WorkspaceFit {
  const change: Partial<AppState> = {};
  const warnings: string[] = [];
  // Taken from the state as it came in; the changes gathered below don't alter these facts.
  const model = findImageModelFacts(state, state.imageProviderId, state.imageModelId);
  const { cloudModel, domesticModel, isServerManaged, isCapabilityDriven } = model;

  // What the model falls back to counts as offered, also when its own list lacks it: else the page would never settle.
  const fitRatio = (offered: readonly string[], fallback: string): boolean => {
    // The result tells the caller whether the ratio was changed. With '4:5' set, ['1:1', '3:4']
    // offered and '1:1' as fallback, the ratio becomes '1:1' and the result is true.
    if ([...offered, fallback].includes(state.imageAspectRatio)) return false;
    change.imageAspectRatio = fallback;
    warnings.push(`当前模型不支持 ${state.imageAspectRatio}，已切换为 ${fallback}。`);
    return true;
  };
  // A cloud entry goes first; size presets are fitted only when there is none and the model is
  // server-managed.
  if (cloudModel) {
    if (![...cloudModel.qualities, cloudModel.defaultQuality].includes(state.imageQuality)) {
      change.imageQuality = cloudModel.defaultQuality;
      warnings.push(`当前模型不支持所选质量，已切换为${qualityLabel(cloudModel.defaultQuality)}。`);
    }
    fitRatio(cloudModel.aspectRatios, cloudModel.defaultAspectRatio);
  } else if (isServerManaged && domesticModel) {
    // The fallback is the first commerce ratio of the model, or '1:1' if it has none. The open
    // panel is closed only when the ratio really changed, so an ordinary pass doesn't shut it.
    if (fitRatio(domesticModel.aspectRatios, model.aspectRatios[0] ?? '1:1')) change.configPanel = null;
    if (!domesticModel.sizePresets.some(({ id }) => id === state.imageSizePresetId)) {
      change.imageSizePresetId = domesticModel.defaultParams.sizePresetId ?? '';
    }
  }

  if (isCapabilityDriven) {
    // The cloud entry's default goes before the domestic one, and both may be missing.
    const defaultCapability = cloudModel?.defaultCapability ?? domesticModel?.defaultParams.capability;
    const adaptation = adaptCapabilityToModel(state.imageCapability, {
      capabilities: generationCapabilityOrder,
      defaultParams: { capability: defaultCapability },
    });
    // When the adaptation names no mode, the one already set is kept and no warning is added.
    const capability = adaptation.capability ?? state.imageCapability;
    if (capability !== state.imageCapability) {
      change.imageCapability = capability;
      warnings.push(adaptation.message ?? '已切换到当前模型支持的生成模式。');
    }
    // The count is capped first, as the mode is then chosen to suit that count. This may replace
    // the mode set just above; if none is found, the adapted one stays. Before the catalogues are
    // loaded both steps wait.
    if (state.areImageCataloguesLoaded) {
      change.imageOutputCount = Math.min(maxGenerationOutputCount, state.imageOutputCount);
      change.imageCapability =
        resolveCapabilityForOutputCount(capability, change.imageOutputCount, generationCapabilityOrder) ?? capability;
    }
  } else if (state.configPanel === 'mode') {
    // A model without generation modes leaves nothing to choose in this panel.
    change.configPanel = null;
  }
  return { change: { ...change, ...fitVideoSettings(state) }, warnings };
}

/**
 * Returns the six video settings together, also those that stay the same. Without a server-managed
 * model it returns no fields, so what the user has set survives an empty catalogue.
 */
function fitVideoSettings(state: AppState): Partial<AppState> {
  const models = serverManagedVideoModels(state.managedVideoModels);
  // The chosen model is kept even when it is disabled; an enabled one is preferred only when the
  // choice isn't in the list.
  const model =
    models.find(({ providerId, modelId }) => providerId === state.videoProviderId && modelId === state.videoModelId) ??
    models.find(({ enabled }) => enabled) ??
    models[0];
  if (!model) return {};
  const offersResolution = model.resolutions.some((resolution) => resolution === state.videoResolution);
  // An unoffered resolution becomes the model's first: '1080p' with ['480p', '720p'] gives '480p'.
  // Audio keeps the user's choice only where it is selectable; otherwise it is true for
  // 'model_native' and false for the rest.
  return {
    videoProviderId: model.providerId,
    videoModelId: model.modelId,
    videoAspectRatio: fitVideoRatio(model, state.videoAspectRatio),
    videoDurationSeconds: snapVideoDuration(model, state.videoDurationSeconds),
    videoResolution: offersResolution ? state.videoResolution : (model.resolutions[0] ?? '720p'),
    videoAudio: model.audioMode === 'selectable' ? state.videoAudio : model.audioMode === 'model_native',
  };
}
