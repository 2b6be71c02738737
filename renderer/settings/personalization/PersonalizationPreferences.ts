/*
 * Defines the appearance settings, their allowed values and defaults, and turns any unknown value
 * into a complete, valid set. What the store reads and what it is about to write both pass through
 * normalizePersonalization, so one damaged field falls back by itself and the others survive. The
 * comparison at the end lets callers keep the object they hold when nothing has changed.
 */
import { clamp } from '../../../shared/clamp.ts';
import { isPlainObject } from '../../../shared/isPlainObject.ts';
import type { AccountAvatarPreset } from '../../../shared/records/account.ts';
import { validatePersonalizationImage } from './personalizationImage.ts';

/**
 * These lists serve twice: Choice derives the types from them, and normalizePersonalization checks
 * stored values against them at run time.
 */
const choices = {
  theme: ['light', 'dark', 'system'],
  skin: ['amber', 'ocean', 'forest', 'violet'],
  background: ['none', 'aurora', 'dunes', 'custom'],
  density: ['comfortable', 'compact'],
  corners: ['rounded', 'soft'],
  avatar: ['robot', 'sun', 'leaf', 'orbit', 'custom'],
} as const;
type Choice<Field extends keyof typeof choices> = (typeof choices)[Field][number];

/** How the page looks. It never touches the user's pictures. */
export interface PersonalizationPreferences {
  theme: Choice<'theme'>;
  skin: Choice<'skin'>;
  background: Choice<'background'>;
  /** A data URL. Kept while another background is chosen. */
  backgroundImage: string;
  backgroundOpacity: number;
  /** In pixels. */
  backgroundBlur: number;
  density: Choice<'density'>;
  corners: Choice<'corners'>;
  reduceMotion: boolean;
  /** Belongs to the account; everything else belongs to this computer. */
  avatar: AccountAvatarPreset;
  avatarImage: string;
}

export const defaultPersonalizationPreferences: Readonly<PersonalizationPreferences> = Object.freeze({
  theme: 'light',
  skin: 'amber',
  background: 'none',
  backgroundImage: '',
  backgroundOpacity: 0.14,
  backgroundBlur: 0,
  density: 'comfortable',
  corners: 'rounded',
  reduceMotion: false,
  avatar: 'robot',
  avatarImage: '',
});

/** Takes what is valid of any value and the defaults for the rest. */
export function normalizePersonalization(value: unknown): PersonalizationPreferences {
  // Anything but a plain object, null for example, counts as having no fields and gives the full
  // defaults.
  const record = isPlainObject(value) ? value : {};
  const choose = <Field extends keyof typeof choices>(field: Field) =>
    (choices[field] as readonly unknown[]).includes(record[field])
      ? (record[field] as Choice<Field>)
      : (defaultPersonalizationPreferences[field] as Choice<Field>);
  // A number out of range moves to the nearer end, while anything else gives the default: an
  // opacity of 0.9 becomes 0.35, but NaN or the text "0.2" becomes 0.14.
  const bound = (field: 'backgroundOpacity' | 'backgroundBlur', max: number) => {
    const number = record[field];
    if (typeof number !== 'number' || !Number.isFinite(number)) return defaultPersonalizationPreferences[field];
    return clamp(number, 0, max);
  };
  const backgroundImage = validatePersonalizationImage(record['backgroundImage'], 'background');
  const avatarImage = validatePersonalizationImage(record['avatarImage'], 'avatar');
  // A custom choice counts only with a valid picture beside it, so both pictures are checked
  // before the fallbacks below are decided.
  const background = choose('background');
  const avatar = choose('avatar');
  return {
    theme: choose('theme'),
    skin: choose('skin'),
    background: background === 'custom' && !backgroundImage ? 'none' : background,
    backgroundImage,
    backgroundOpacity: bound('backgroundOpacity', 0.35),
    backgroundBlur: bound('backgroundBlur', 20),
    density: choose('density'),
    corners: choose('corners'),
    reduceMotion: record['reduceMotion'] === true,
    avatar: avatar === 'custom' && !avatarImage ? 'robot' : avatar,
    avatarImage,
  };
}

export function isSamePersonalization(one: PersonalizationPreferences, other: PersonalizationPreferences): boolean {
  // The keys come from the defaults, so a new setting is compared as soon as it has a default.
  const fields = Object.keys(defaultPersonalizationPreferences) as (keyof PersonalizationPreferences)[];
  return fields.every((field) => one[field] === other[field]);
}
