/*
 * Checks how stored settings are read and saved. A text that is unreadable as a whole gives the
 * defaults, while within a readable one each value is judged alone, so one bad value does not cost
 * the others.
 */
import { expect, test } from 'vitest';
import {
  createDefaultSettingsPreferences,
  parseSettingsPreferences,
  saveSettingsPreferences,
} from '../../../../renderer/page/settingsPreferencesStore.ts';

const defaults = createDefaultSettingsPreferences();

test.each(['', 'no JSON', 'null', '[1]', '{"version":3,"updates":{"autoCheckOnStartup":false}}', '{"version":"2"}'])(
  'the stored text %j reads as the defaults',
  (text) => expect(parseSettingsPreferences(text)).toEqual(defaults),
);

// The second object holds only what differs from the defaults, so an empty one means the value was
// refused. Numbers are rounded and brought into range: 12.6 becomes 10, 150.5 becomes 151.
test.each([
  [{ defaultOutputCount: 12.6 }, { defaultOutputCount: 10 }],
  [{ defaultOutputCount: '3', lowBalanceThresholdPoints: 50 }, { lowBalanceThresholdPoints: 100 }],
  [{ lowBalanceThresholdPoints: 150.5 }, { lowBalanceThresholdPoints: 151 }],
  [{ defaultAspectRatio: ' 16 : 09 ' }, { defaultAspectRatio: '16:9' }],
  [{ defaultAspectRatio: '16:9.5' }, {}],
  [{ defaultAspectRatio: '0:1', defaultSizePresetId: 'x'.repeat(65) }, {}],
  [{ defaultAspectRatio: '1：1', confirmBeforeGeneration: 'false' }, {}],
])('of %j stays what fits', (stored, read) => {
  // The canvas part is an array instead of an object and must fall back to its defaults without
  // harming the generation part.
  const preferences = parseSettingsPreferences(JSON.stringify({ version: 1, generation: stored, canvas: [] }));
  expect(preferences).toEqual({ ...defaults, generation: { ...defaults.generation, ...read } });
});

test('a change that finds no room in the storage still holds', () => {
  const full = {
    setItem() {
      throw new Error('full');
    },
  };
  const updates = { autoCheckOnStartup: false, notifyWhenDownloaded: false };
  // The error of the storage is swallowed, and the returned preferences carry the change for the
  // running page.
  expect(saveSettingsPreferences({ ...defaults, updates }, full).updates).toEqual(updates);
});
