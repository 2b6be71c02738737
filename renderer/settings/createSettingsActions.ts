/*
 * Carries choices made in the settings into the shared store and into what is kept on the
 * computer. Preferences go through `save`, whereas the start-up model, the export format and the
 * canvases' auto-save are stored apart from them. Generation defaults are fitted to the start-up
 * model found in the store, so a new model has to be put there before they are saved. Resetting a
 * section reuses the same functions with fresh defaults, except for the cloud cache, whose limit
 * goes over the bridge.
 */
import type { ImageModelOption } from '../../shared/buildImageModelOptions.ts';
import type { ImageExportFormat } from '../../shared/records/generation.ts';
import type { StorageStatus } from '../../shared/records/library.ts';
import type { PageCore } from '../page/createPageCore.ts';
import {
  type CanvasAutoSaveSettings,
  clampAutoSaveDelay,
  defaultCanvasAutoSave,
  panelWidthStorageKeys,
  storeCanvasAutoSave,
  storeExportFormat,
  storeStartupModel,
} from '../page/pageStorage.ts';
import { canvasLayoutResetEvent } from '../personal-canvas/editor/createPanelLayout.ts';
import { isImageQuality } from '../works/displayNames.ts';
import { clampOutputCount } from '../works/workspaceValues.ts';
import type { SettingsPreferences } from '../page/SettingsPreferences.ts';
import { gigabyte } from './formatBytes.ts';
import { forgetCanvasTraces } from './forgetCanvasTraces.ts';
import type { ResettableTabId } from './SettingsPageProps.ts';
import { createDefaultSettingsPreferences, saveSettingsPreferences } from '../page/settingsPreferencesStore.ts';
import { findStartupModel, listStartupModels } from './startupModel.ts';

type Section = Exclude<keyof SettingsPreferences, 'version'>;
type GenerationDefaults = SettingsPreferences['generation'];

/**
 * The notice in `resetCloudCacheLimit` spells this out as 10 GB, so the two have to change
 * together.
 */
const defaultCloudCacheLimit = 10 * gigabyte;
const resetNotices = {
  notifications: '通知设置已恢复默认值。',
  updates: '更新偏好已恢复默认值，当前下载与安装状态保持不变。',
};

/** Changes the settings; every change is kept at once. */
export function createSettingsActions({ store, bridge, notices: { showToast } }: PageCore) {
  // Replaces whole sections, as the spread goes only one level deep: a caller that alters one
  // field has to pass the section's other fields too. The store takes what
  // `saveSettingsPreferences` returns, not the object built here.
  const save = (change: Partial<SettingsPreferences>): void =>
    store.set(({ preferences }) => ({ preferences: saveSettingsPreferences({ ...preferences, ...change }) }));

  function updatePreferenceSection<Name extends Section>(name: Name, patch: Partial<SettingsPreferences[Name]>): void {
    save({ [name]: { ...store.get().preferences[name], ...patch } });
    if (name !== 'canvas') return;
    // Checking `name` doesn't narrow the type of `patch`, so the cast states what the line above
    // has established.
    const canvasPatch = patch as Partial<SettingsPreferences['canvas']>;
    forgetCanvasTraces(canvasPatch);
    // Compared with `false` because a patch that doesn't mention this setting has `undefined` here
    // and must leave the open projects alone.
    if (canvasPatch.reopenLastProject === false)
      store.set({ activeCanvasProjects: { personal: null, infinite: null } });
  }

  /** Keeps what the start-up model offers, and takes its first choice for the rest. */
  function fitToStartupModel(defaults: GenerationDefaults): GenerationDefaults {
    const { cloudModel, domesticModel, aspectRatios } = findStartupModel(store.get());
    const { defaultAspectRatio: ratio, defaultQuality: quality, defaultSizePresetId: sizeId } = defaults;
    // A ratio that the model lacks gives way to the model's first one, and to 1:1 if it lists
    // none.
    const fitted = {
      ...defaults,
      defaultOutputCount: clampOutputCount(defaults.defaultOutputCount),
      defaultAspectRatio: aspectRatios.includes(ratio) ? ratio : (aspectRatios[0] ?? '1:1'),
    };
    // Cloud models go by quality, so the size is emptied even if the patch has just set one.
    if (cloudModel) {
      const isOffered = cloudModel.qualities.includes(quality);
      const defaultQuality = isOffered ? quality : (cloudModel.qualities[0] ?? 'standard');
      return { ...fitted, defaultQuality, defaultSizePresetId: '' };
    }
    // Here the quality stays as it was and only the size is fitted: the stored one if offered,
    // else the first preset, else the model's own default, else none.
    if (domesticModel) {
      const { sizePresets, defaultParams } = domesticModel;
      const isOffered = sizePresets.some(({ id }) => id === sizeId);
      return {
        ...fitted,
        defaultSizePresetId: isOffered ? sizeId : (sizePresets[0]?.id ?? defaultParams.sizePresetId ?? ''),
      };
    }
    return fitted;
  }

  // An empty patch is of use too: it fits the stored defaults to a model that has just changed.
  const updateGenerationDefaults = (patch: Partial<GenerationDefaults>): void =>
    save({ generation: fitToStartupModel({ ...store.get().preferences.generation, ...patch }) });

  /** A quality for the vendor's cloud models, a size for all others. */
  function setDefaultQuality(value: string): void {
    // The size is not checked here, since `fitToStartupModel` replaces one that the model doesn't
    // offer. For other models, a value that is no quality is ignored.
    if (findStartupModel(store.get()).domesticModel) updateGenerationDefaults({ defaultSizePresetId: value });
    else if (isImageQuality(value)) updateGenerationDefaults({ defaultQuality: value });
  }

  // Leaves the generation defaults as they are; both callers fit them afterwards.
  function chooseStartupModel({ providerId, modelId }: Pick<ImageModelOption, 'providerId' | 'modelId'>): void {
    store.set({ startupModel: { providerId, modelId } });
    storeStartupModel(providerId, modelId);
  }

  function setStartupModel(option: ImageModelOption): void {
    if (!option.enabled) return showToast(option.disabledReason || '该模型暂未开放。', 'warn');
    chooseStartupModel(option);
    updateGenerationDefaults({});
    showToast('启动默认模型已保存，将在下次打开软件时生效。', 'success');
  }

  function setExportFormat(exportFormat: ImageExportFormat): void {
    storeExportFormat(exportFormat);
    store.set({ exportFormat });
  }

  function setCanvasAutoSave(patch: Partial<CanvasAutoSaveSettings>): void {
    const { enabled, delayMs } = { ...store.get().canvasAutoSave, ...patch };
    // `delayMs` is clamped after merging, so a patch that only flips `enabled` also brings a
    // stored delay into range.
    const canvasAutoSave = { enabled, delayMs: clampAutoSaveDelay(delayMs) };
    storeCanvasAutoSave(canvasAutoSave);
    store.set({ canvasAutoSave });
  }

  /** An open canvas answers at once. */
  function resetCanvasLayout(canvas: 'personal' | 'infinite' | 'all'): void {
    // Each test names the other canvas, so that `all` passes both, while `personal` removes only
    // the first key.
    if (canvas !== 'infinite') localStorage.removeItem(panelWidthStorageKeys.personal);
    if (canvas !== 'personal') localStorage.removeItem(panelWidthStorageKeys.infinite);
    // Listeners run during this call, so the widths have to be gone before it: one that reads them
    // again finds none.
    window.dispatchEvent(new CustomEvent(canvasLayoutResetEvent, { detail: canvas }));
    showToast(canvas === 'all' ? '画布布局已重置。' : '当前画布布局已重置。', 'success');
  }

  function resetCanvasDefaults(): void {
    save({ canvas: createDefaultSettingsPreferences().canvas });
    setCanvasAutoSave(defaultCanvasAutoSave);
    resetCanvasLayout('all');
  }

  function resetGenerationDefaults(): void {
    const defaults = createDefaultSettingsPreferences();
    // With no enabled model the start-up model stays as it is, and the defaults are fitted to that
    // one.
    const first = listStartupModels(store.get()).find(({ enabled }) => enabled);
    if (first) chooseStartupModel(first);
    // Looks the model up again because the line above may have replaced it. Without a cloud model
    // the quality is `standard`.
    const defaultQuality = findStartupModel(store.get()).cloudModel?.qualities[0] ?? 'standard';
    save({ export: defaults.export, generation: fitToStartupModel({ ...defaults.generation, defaultQuality }) });
    setExportFormat('png');
    showToast('生成与导出默认值已恢复，将在下次打开软件时使用；导出目录保持不变。', 'success');
  }

  /** The limit belongs to the account, and the cached files stay. */
  async function resetCloudCacheLimit(): Promise<{ storageStatus: StorageStatus }> {
    // Turns an empty folder into `undefined`, so the bridge gets either a real folder or none.
    const exportFolder = store.get().exportFolder || undefined;
    const storageStatus = await bridge.setCloudCacheLimit(defaultCloudCacheLimit, exportFolder);
    showToast('云缓存上限已恢复为 10 GB，现有文件未被清理。', 'success');
    return { storageStatus };
  }

  async function resetSettingsSection(section: ResettableTabId): Promise<{ storageStatus: StorageStatus } | void> {
    if (section === 'storage') return resetCloudCacheLimit();
    if (section === 'generation') return resetGenerationDefaults();
    if (section === 'canvas') return resetCanvasDefaults();
    // The sections with work of their own have returned by now; those left need only their
    // defaults and have a text in `resetNotices`.
    save({ [section]: createDefaultSettingsPreferences()[section] });
    showToast(resetNotices[section], 'success');
  }

  return {
    updatePreferenceSection,
    updateGenerationDefaults,
    setDefaultQuality,
    setStartupModel,
    setExportFormat,
    setCanvasAutoSave,
    resetCanvasLayout,
    resetSettingsSection,
  };
}
