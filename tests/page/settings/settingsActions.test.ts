import { afterEach, expect, test, vi } from 'vitest';
import { openTestPage } from '../../doubles/openTestPage.ts';

let close = (): void => {};
afterEach(() => close());

test('a default stays while the start-up model offers it', async () => {
  const opened = openTestPage();
  close = opened.close;
  const { store, settings } = opened.page;
  await vi.waitUntil(() => store.get().managedImageModels.length > 0);
  store.set({ startupModel: { providerId: 'tovira-cloud', modelId: 'gpt-image-2' } });

  settings.setDefaultQuality('ultra');
  settings.updateGenerationDefaults({ defaultAspectRatio: '21:9', lowBalanceReminderEnabled: false });
  expect(store.get().preferences.generation).toMatchObject({
    defaultQuality: 'ultra',
    defaultAspectRatio: '1:1', // the model makes no 21:9
    lowBalanceReminderEnabled: false,
  });
  settings.resetSettingsSection('generation');
  expect(store.get().preferences.generation).toMatchObject({
    defaultQuality: 'standard',
    lowBalanceReminderEnabled: true,
  });
});

test('what the canvases may no longer remember is forgotten at once, and nothing else', () => {
  const opened = openTestPage();
  close = opened.close;
  const views = ['a', 'b', 'c', 'd'].map((id) => `lensmora.personalCanvasView.${id}`);
  for (const key of [...views, 'lensmora.personalCanvasPanelWidths']) localStorage.setItem(key, '{}');
  opened.page.settings.updatePreferenceSection('canvas', { rememberView: false, newPersonalGrid: false });
  expect(Object.keys(localStorage).filter((key) => key.startsWith('lensmora.personalCanvas'))).toEqual([
    'lensmora.personalCanvasPanelWidths',
  ]);
  localStorage.clear();
});
