/*
 * Loads and saves the settings preferences as one JSON record. The default record serves as the
 * schema: normalizing walks its sections and fields, finds a rule by field name, and lets the rule
 * choose between the stored value and the default. Loading and saving both pass through this, so
 * unknown fields disappear and a damaged field costs only itself.
 */
import { clamp } from '../../shared/clamp.ts';
import { getOwnValue } from '../../shared/getOwnValue.ts';
import { isPlainObject } from '../../shared/isPlainObject.ts';
import { maxGenerationOutputCount } from '../../shared/maxGenerationOutputCount.ts';
import { getPageStorage } from '../utils/getPageStorage.ts';
import { imageQualityIds } from '../works/displayNames.ts';
import { keep } from './pageStorage.ts';
import type { SettingsPreferences } from './SettingsPreferences.ts';

export const settingsPreferencesKey = 'lensmora.settingsPreferences';

/**
 * Builds a new object at each call, so changing one result leaves the others alone. A field must
 * be listed here to survive normalizing.
 */
export function createDefaultSettingsPreferences(): SettingsPreferences {
  return {
    version: 2,
    generation: {
      defaultAspectRatio: '1:1',
      defaultQuality: 'standard',
      defaultSizePresetId: '',
      defaultOutputCount: 1,
      confirmBeforeGeneration: true,
      lowBalanceReminderEnabled: true,
      lowBalanceThresholdPoints: 1000,
      continuousGenerationReminderEnabled: true,
    },
    export: {
      namingPattern: 'source-template-date-sequence',
      collisionPolicy: 'append-sequence',
      autoExportAfterGeneration: false,
      openFolderAfterExport: true,
    },
    canvas: {
      reopenLastProject: true,
      rememberView: true,
      newPersonalGrid: true,
      newPersonalSnap: true,
      rememberPersonalPanelWidths: true,
      defaultTemplateId: 'blank',
      defaultMaxParallelNodes: 5,
      continueOnError: false,
      rememberInfinitePanelWidths: true,
    },
    notifications: {
      imageCompleted: true,
      videoCompleted: true,
      failureOrPartial: true,
      canvasQueueCompleted: true,
      watchFolderDiscovered: true,
      exportCompleted: true,
      exportFailed: true,
      foregroundBehavior: 'in-app',
      backgroundBehavior: 'system',
      showFileLocation: true,
    },
    updates: { autoCheckOnStartup: true, notifyWhenDownloaded: true },
  };
}

/**
 * Answers the value to use: the stored one, perhaps adjusted, or the fallback.
 */
type FieldRule = (value: unknown, fallback: unknown) => unknown;

const oneOf =
  (...allowed: string[]): FieldRule =>
  (value, fallback) =>
    typeof value === 'string' && allowed.includes(value) ? value : fallback;
/**
 * Numbers out of range are moved into it, other types are refused: with 1 to 5, 7 gives 5 and 2.4
 * gives 2, but the text `'3'` gives the fallback.
 */
const integer =
  (min: number, max: number): FieldRule =>
  (value, fallback) =>
    typeof value === 'number' && Number.isFinite(value) ? clamp(Math.round(value), min, max) : fallback;
/**
 * Ignores what was stored, so the field keeps its default.
 */
const fixed: FieldRule = (_value, fallback) => fallback;
const boolean: FieldRule = (value, fallback) => (typeof value === 'boolean' ? value : fallback);

const ratio: FieldRule = (value, fallback) => {
  // Without a match both sides become NaN and fail the check below. `' 016 : 9 '` is tidied to
  // `16:9`, `0:9` gives the fallback, and `32:18` is not reduced.
  const [, width, height] = (typeof value === 'string' && /^\s*(\d+)\s*:\s*(\d+)\s*$/.exec(value)) || [];
  const sides = [Number(width), Number(height)];
  return sides.every((side) => Number.isSafeInteger(side) && side > 0) ? sides.join(':') : fallback;
};

type Sections = Omit<SettingsPreferences, 'version'>;
type FieldWithRule<Section> = {
  /**
   * Drops the boolean fields and leaves the names of the rest. The record below is keyed by these
   * names, so a new field that is no switch does not compile until it has a rule.
   */
  [Field in keyof Section]: Section[Field] extends boolean ? never : Field;
}[keyof Section];

/** Every field that is no switch. */
const fieldRules: Record<{ [Name in keyof Sections]: FieldWithRule<Sections[Name]> }[keyof Sections], FieldRule> = {
  defaultAspectRatio: ratio,
  defaultQuality: oneOf(...imageQualityIds),
  // Checks type and length only, not whether such a preset exists.
  defaultSizePresetId: (value, fallback) => (typeof value === 'string' && value.length <= 64 ? value : fallback),
  defaultOutputCount: integer(1, maxGenerationOutputCount),
  lowBalanceThresholdPoints: integer(100, 1_000_000),
  namingPattern: oneOf('source-template-date-sequence', 'date-source-template-sequence'),
  collisionPolicy: oneOf('append-sequence', 'skip'),
  defaultTemplateId: oneOf('blank', 'quick-5', 'detail-9', 'marketing-11'),
  defaultMaxParallelNodes: integer(1, 5),
  foregroundBehavior: fixed,
  backgroundBehavior: fixed,
};

/** Reads whatever was stored: fields that fit stay, all others take their defaults. */
export function normalizeSettingsPreferences(value: unknown): SettingsPreferences {
  const defaults = createDefaultSettingsPreferences();
  // A record without a version is read like versions 1 and 2; any other version discards the whole
  // record.
  if (!isPlainObject(value) || ('version' in value && value['version'] !== 1 && value['version'] !== 2)) {
    return defaults;
  }
  const { version, ...sections } = defaults;
  const normalized = Object.entries(sections).map(([name, fields]) => {
    const stored = value[name];
    // A section that is missing or no plain object is read as empty, so its fields take their
    // defaults.
    const section = isPlainObject(stored) ? stored : {};
    // A field without a rule is treated as a switch: a stored `1` or `'true'` is no boolean and
    // gives the default.
    const read = Object.entries(fields).map(([field, fallback]) => [
      field,
      (getOwnValue(fieldRules, field) ?? boolean)(section[field], fallback),
    ]);
    return [name, Object.fromEntries(read)];
  });
  // The version comes from the defaults, so a version 1 record leaves here as version 2.
  return { version, ...Object.fromEntries(normalized) } as SettingsPreferences;
}

export function parseSettingsPreferences(text: string | null | undefined): SettingsPreferences {
  try {
    // Missing or empty text is read as `null`, which normalizes to the defaults.
    return normalizeSettingsPreferences(JSON.parse(text || 'null'));
  } catch {
    return createDefaultSettingsPreferences();
  }
}

export function loadSettingsPreferences(
  storage: Pick<Storage, 'getItem'> | null = getPageStorage(),
): SettingsPreferences {
  try {
    // Parsing handles its own errors; the catch here is for a storage that throws when read.
    return parseSettingsPreferences(storage?.getItem(settingsPreferencesKey));
  } catch {
    return createDefaultSettingsPreferences();
  }
}

export function saveSettingsPreferences(
  preferences: SettingsPreferences,
  storage: Pick<Storage, 'setItem'> | null = getPageStorage(),
): SettingsPreferences {
  // The normalized form is both written and returned, so the caller holds valid settings even when
  // `keep` finds no room.
  const normalized = normalizeSettingsPreferences(preferences);
  keep(settingsPreferencesKey, JSON.stringify(normalized), storage);
  return normalized;
}
