/*
 * Checks that stored personalization values of any listed shape become a complete record, and that
 * saving splits the record in two: the look under one key for the device, the avatar under a key
 * for the account. Loading puts both parts together again. The tests pass in a storage kept in
 * memory, which can refuse writes to chosen keys.
 */
import { expect, test } from 'vitest';
import {
  defaultPersonalizationPreferences,
  normalizePersonalization,
} from '../../../../renderer/settings/personalization/PersonalizationPreferences.ts';
import {
  avatarStorageKey,
  deviceStorageKey,
  loadPersonalizationPreferences,
  savePersonalizationPreferences,
} from '../../../../renderer/settings/personalization/personalizationStore.ts';

const jpeg = `data:image/jpeg;base64,${Buffer.from([0xff, 0xd8, 0xff, 0xe0, 0, 0]).toString('base64')}`;

/**
 * Stands in for the browser's storage and gives null for a missing key as that does. A refused
 * write throws before the map is touched, so the earlier text stays.
 */
function createStorage(entries: Record<string, string> = {}, isFull: (key: string) => boolean = () => false) {
  const texts = new Map(Object.entries(entries));
  return {
    texts,
    getItem: (key: string) => texts.get(key) ?? null,
    removeItem: (key: string) => void texts.delete(key),
    setItem(key: string, text: string) {
      if (isFull(key)) throw new Error('full');
      texts.set(key, text);
    },
  };
}

// The third column names only the fields that differ from the defaults. An opacity of 0.5 is cut
// to 0.35, whereas the blur of -3 ends at its default. Numbers and booleans given as text are not
// converted, and a picture with text behind it is dropped whole.
test.each([
  ['nothing', null, {}],
  ['a list', ['dark'], {}],
  ['numbers out of range', { backgroundOpacity: 0.5, backgroundBlur: -3 }, { backgroundOpacity: 0.35 }],
  ['numbers as text', { backgroundOpacity: '0.2', reduceMotion: 'true' }, {}],
  ['a custom background without its picture', { background: 'custom', avatar: 'custom' }, {}],
  ['a kept picture', { background: 'aurora', backgroundImage: jpeg }, { background: 'aurora', backgroundImage: jpeg }],
  ['a picture of another format', { background: 'custom', backgroundImage: jpeg.replace('jpeg', 'png') }, {}],
  ['text behind a picture', { background: 'custom', backgroundImage: `${jpeg}")` }, {}],
])('%s becomes a complete record', (_name, value, expected) => {
  expect(normalizePersonalization(value)).toEqual({ ...defaultPersonalizationPreferences, ...expected });
});

test('two accounts on one computer share the look but not the avatar', () => {
  const storage = createStorage();
  const look = { ...defaultPersonalizationPreferences, theme: 'dark' as const };
  savePersonalizationPreferences({ ...look, avatar: 'sun' }, 'a/1', storage);
  savePersonalizationPreferences({ ...look, avatar: 'leaf' }, 'b', storage);
  expect(loadPersonalizationPreferences('a/1', storage)).toMatchObject({ theme: 'dark', avatar: 'sun' });
  expect(loadPersonalizationPreferences('b', storage)).toMatchObject({ theme: 'dark', avatar: 'leaf' });
  // Without an account the shared look still loads, with the default avatar.
  expect(loadPersonalizationPreferences(null, storage)).toMatchObject({ theme: 'dark', avatar: 'robot' });
  // The account id is percent-encoded in the key, so the slash in a/1 becomes %2F.
  expect([...storage.texts.keys()]).toContain('tovira.avatar.v1.account:a%2F1');
});

// The space before the closing brace matters: the old text has to come back exactly, not parsed
// and written anew. In the second case nothing was stored, so the device key must be gone
// afterwards.
test.each<Record<string, string>>([{ [deviceStorageKey]: '{"theme":"dark" }' }, {}])(
  'a save that finds no room for the avatar leaves the look as it was: %j',
  (before) => {
    const storage = createStorage(before, (key) => key === avatarStorageKey('a'));
    expect(() => savePersonalizationPreferences(defaultPersonalizationPreferences, 'a', storage)).toThrow('full');
    expect(Object.fromEntries(storage.texts)).toEqual(before);
  },
);
