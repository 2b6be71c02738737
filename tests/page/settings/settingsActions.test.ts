/*
 * Drives the settings actions of a whole test page without rendering the settings, then compares
 * the store, localStorage, window events and bridge calls. Each test opens its own page and hands
 * its close function to the shared clean-up. Several checks follow an action without waiting, so
 * they also require that its effect is immediate.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { readCanvasAutoSave } from '../../../renderer/page/pageStorage.ts';
import { openTestPage } from '../../doubles/openTestPage.ts';

/**
 * Does nothing until a test has opened a page, so the clean-up also works if opening fails.
 */
let close = (): void => {};
afterEach(() => close());

test('a default stays while the start-up model offers it', async () => {
  const opened = openTestPage();
  close = opened.close;
  const { store, settings } = opened.page;
  // The models arrive asynchronously, and the start-up model chosen next has to be among them for
  // its limits to apply.
  await vi.waitUntil(() => store.get().managedImageModels.length > 0);
  store.set({ startupModel: { providerId: 'tovira-cloud', modelId: 'gpt-image-2' } });

  settings.setDefaultQuality('ultra');
  // The patch is judged field by field: the refused ratio does not keep the reminder from being
  // switched off.
  settings.updateGenerationDefaults({ defaultAspectRatio: '21:9', lowBalanceReminderEnabled: false });
  expect(store.get().preferences.generation).toMatchObject({
    defaultQuality: 'ultra',
    defaultAspectRatio: '1:1', // the model makes no 21:9
    lowBalanceReminderEnabled: false,
  });
  void settings.resetSettingsSection('generation');
  expect(store.get().preferences.generation).toMatchObject({
    defaultQuality: 'standard',
    lowBalanceReminderEnabled: true,
  });
});

test('what the canvases may no longer remember is forgotten at once, and nothing else', () => {
  const opened = openTestPage();
  close = opened.close;
  const views = ['personalCanvasView.a', 'personalCanvasView.b', 'infiniteCanvasView.c', 'infiniteCanvasView.d'];
  // The panel widths share the prefix of the personal views but are no view, so they show that the
  // clean-up does not go by prefix alone.
  for (const key of [...views, 'personalCanvasPanelWidths']) localStorage.setItem(`lensmora.${key}`, '{}');
  opened.page.settings.updatePreferenceSection('canvas', { rememberView: false, newPersonalGrid: false });
  expect(Object.keys(localStorage).filter((key) => /^lensmora\..*Canvas/.test(key))).toEqual([
    'lensmora.personalCanvasPanelWidths',
  ]);
  localStorage.clear();
});

test('the canvases save as often as is wanted, and a reset gives them their defaults back', () => {
  const opened = openTestPage();
  close = opened.close;
  const { settings, store } = opened.page;
  settings.setCanvasAutoSave({ delayMs: 3000 });
  // A patch without a delay keeps the one before, which had been raised from 3000 to 5000.
  settings.setCanvasAutoSave({ enabled: false });
  expect(store.get().canvasAutoSave).toEqual({ enabled: false, delayMs: 5000 });
  expect(readCanvasAutoSave()).toEqual(store.get().canvasAutoSave);
  // Zero is not raised to the nearest allowed delay, 5000, but gives 30 seconds.
  settings.setCanvasAutoSave({ delayMs: 0 });
  expect(store.get().canvasAutoSave.delayMs).toBe(30_000);

  const resets: unknown[] = [];
  const listen = (event: Event): void => void resets.push((event as CustomEvent).detail);
  addEventListener('lensmora:reset-canvas-layout', listen);
  localStorage.setItem('lensmora.personalCanvasPanelWidths', '{}');
  settings.updatePreferenceSection('canvas', { defaultTemplateId: 'quick-5' });
  // The reset is not awaited, yet the listener is removed right after it, so the event has to be
  // sent synchronously.
  void settings.resetSettingsSection('canvas');
  removeEventListener('lensmora:reset-canvas-layout', listen);
  expect(resets).toEqual(['all']);
  expect(localStorage.getItem('lensmora.personalCanvasPanelWidths')).toBeNull();
  expect(store.get().canvasAutoSave.enabled).toBe(true);
  expect(store.get().preferences.canvas.defaultTemplateId).toBe('blank');
});

test('a reset of the storage settings changes the cache limit alone, and passes a failure on', async () => {
  // Functions instead of ready promises: the rejection comes into being only when the bridge is
  // called, so it is never left unhandled.
  const outcomes = [() => Promise.reject(new Error('offline')), async () => ({ cloudCacheLimitBytes: 10_737_418_240 })];
  const opened = openTestPage({ setCloudCacheLimit: () => outcomes.shift()!() as never });
  close = opened.close;
  const { store, settings } = opened.page;
  const known = store.get().preferences;
  await expect(settings.resetSettingsSection('storage')).rejects.toThrow('offline');
  expect(await settings.resetSettingsSection('storage')).toEqual({
    storageStatus: { cloudCacheLimitBytes: 10_737_418_240 },
  });
  // The limit sent is 10 × 1024³ bytes.
  expect(opened.bridge.calls.findLast(([name]) => name === 'setCloudCacheLimit')?.[1]).toBe(10_737_418_240);
  // toBe compares identity, so even an equal copy of the preferences would fail.
  expect(store.get().preferences).toBe(known);
});
