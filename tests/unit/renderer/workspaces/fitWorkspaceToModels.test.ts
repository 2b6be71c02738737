/*
 * Checks how the settings of the workspace are fitted to the models on offer. A test puts a change
 * over a fresh page state, fits it in several rounds and looks at the final state and, for
 * pictures, at the warnings of all rounds together. A good fit settles in the first round, so a
 * warning that comes twice shows that it did not.
 */
import { expect, test } from 'vitest';
import type { AppState } from '../../../../renderer/page/AppState.ts';
import { createAppState } from '../../../../renderer/page/createAppState.ts';
import { createDefaultSettingsPreferences } from '../../../../renderer/page/settingsPreferencesStore.ts';
import { fitWorkspaceToModels } from '../../../../renderer/workspaces/fitWorkspaceToModels.ts';
import type { ManagedImageModel, ManagedVideoModel } from '../../../../shared/records/models.ts';

const cloudModel = {
  providerId: 'tovira-cloud',
  modelId: 'gpt-image-2',
  qualities: ['standard', 'high'],
  defaultQuality: 'high',
  aspectRatios: ['1:1', '4:5'],
  defaultAspectRatio: '4:5',
  capabilities: ['image_to_image_single'],
} as ManagedImageModel;
const videoModel = {
  providerId: 'aliyun',
  modelId: 'new-video',
  enabled: true,
  serverManaged: true,
  aspectRatioMode: 'selectable',
  aspectRatios: ['9:16'],
  durations: [10, 5],
  resolutions: ['1080p'],
  audioMode: 'none',
} as unknown as ManagedVideoModel;

/** Fits again and again, as the page does, until nothing changes. */
function fit(change: Partial<AppState>) {
  const layout = { splitPercent: 40, resultHeight: 200 };
  const initial = createAppState({
    isSidebarCollapsed: false,
    galleryViewMode: 'works',
    preferences: createDefaultSettingsPreferences(),
    exportFormat: 'png',
    exportFolder: '',
    imageLayout: layout,
    videoLayout: layout,
    promptModel: null,
    startupModel: { providerId: 'tovira-cloud', modelId: 'gpt-image-2' },
    canvasAutoSave: { enabled: true, delayMs: 30_000 },
  });
  // The change comes last, so a test can put its own catalogue in place of the cloud model.
  let state: AppState = { ...initial, areImageCataloguesLoaded: true, managedImageModels: [cloudModel], ...change };
  const said: string[] = [];
  // The rounds are limited, so settings that flip to and fro end as repeated warnings and not as
  // an endless loop.
  for (let round = 0; round < 3; round++) {
    const { change: fitted, warnings } = fitWorkspaceToModels(state);
    state = { ...state, ...fitted };
    said.push(...warnings);
  }
  return { state, said };
}

test('what the chosen model does not offer is replaced, and told once', () => {
  // Three pictures lead to the batch form although the model lists just the single one, and that
  // brings no warning.
  const { state, said } = fit({ imageQuality: 'ultra', imageAspectRatio: '21:9', imageOutputCount: 3 });
  expect(state).toMatchObject({
    imageQuality: 'high',
    imageAspectRatio: '4:5',
    imageCapability: 'image_to_image_batch',
  });
  expect(said).toEqual(['当前模型不支持所选质量，已切换为高清。', '当前模型不支持 21:9，已切换为 4:5。']);
});

test('a model whose defaults are not on its own lists settles too', () => {
  const odd = { ...cloudModel, defaultQuality: 'ultra' as const, defaultAspectRatio: '16:9' };
  // The quality equals the default and stays, though the list lacks it. The ratio moves to 16:9
  // with one warning; if the lists alone decided, later rounds would warn again.
  const { state, said } = fit({ managedImageModels: [odd], imageAspectRatio: '21:9', imageQuality: 'ultra' });
  expect(state).toMatchObject({ imageQuality: 'ultra', imageAspectRatio: '16:9' });
  expect(said).toHaveLength(1);
});

test('the video settings follow the catalogue, and stay without one', () => {
  const initial = { videoModelId: 'happyhorse-1.1-i2v', videoAspectRatio: '16:9', videoDurationSeconds: 5 };
  expect(fit({}).state).toMatchObject(initial);
  // 8 seconds are not on offer and become 10, which is the first on the list and also the nearest.
  expect(fit({ managedVideoModels: [videoModel], videoDurationSeconds: 8 }).state).toMatchObject({
    videoModelId: 'new-video',
    videoAspectRatio: '9:16',
    videoDurationSeconds: 10,
    videoResolution: '1080p',
    videoAudio: false,
  });
});
