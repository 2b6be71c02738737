import { isPlainObject } from '../../../shared/isPlainObject.ts';
import { getPageStorage } from '../../utils/getPageStorage.ts';
import { normalizePersonalization, type PersonalizationPreferences } from './PersonalizationPreferences.ts';

type TextStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

/** Holds the look of this computer; every account has its own avatar beside it. */
export const deviceStorageKey = 'tovira.personalization.v1';
/** Sent to the window after every save. */
export const personalizationChangeEvent = 'tovira-personalization-change';
const maxStoredLength = 2_100_000;

export function avatarStorageKey(accountId?: string | null): string {
  return `tovira.avatar.v1.${accountId ? `account:${encodeURIComponent(accountId)}` : 'guest'}`;
}

export function loadPersonalizationPreferences(
  accountId?: string | null,
  storage: TextStorage | null = getPageStorage(),
): PersonalizationPreferences {
  const { avatar, avatarImage } = readObject(storage, avatarStorageKey(accountId));
  return normalizePersonalization({ ...readObject(storage, deviceStorageKey), avatar, avatarImage });
}

/** Fails when the storage is full or can't be reached; what was stored is then as before. */
export function savePersonalizationPreferences(
  preferences: PersonalizationPreferences,
  accountId?: string | null,
  storage: TextStorage | null = getPageStorage(),
): PersonalizationPreferences {
  if (!storage) throw new Error('Web storage cannot be reached.');
  const saved = normalizePersonalization(preferences);
  const { avatar, avatarImage, ...look } = saved;
  const storedLook = storage.getItem(deviceStorageKey);
  write(storage, deviceStorageKey, look);
  try {
    write(storage, avatarStorageKey(accountId), { avatar, avatarImage });
  } catch (error) {
    restore(storage, deviceStorageKey, storedLook);
    throw error;
  }
  globalThis.window?.dispatchEvent(new Event(personalizationChangeEvent));
  return saved;
}

function readObject(storage: TextStorage | null, key: string): Record<string, unknown> {
  try {
    const text = storage?.getItem(key) ?? '';
    const value: unknown = text.length > maxStoredLength ? null : JSON.parse(text);
    return isPlainObject(value) ? value : {};
  } catch {
    return {};
  }
}

/** Leaves a text alone that is already right: a background picture is long. */
function write(storage: TextStorage, key: string, value: object): void {
  const text = JSON.stringify(value);
  if (storage.getItem(key) !== text) storage.setItem(key, text);
}

function restore(storage: TextStorage, key: string, text: string | null): void {
  try {
    if (text === null) storage.removeItem(key);
    else if (storage.getItem(key) !== text) storage.setItem(key, text);
  } catch {
    // The failure that made this necessary is the one to report.
  }
}
