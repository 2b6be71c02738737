/*
 * Translates the settings into data attributes and CSS variables on the root element. The system's
 * wishes come in as arguments, so the caller has to call again when they change. Repeated calls
 * overwrite the same names, including the variables that a slider has set as a preview.
 */
import { validatePersonalizationImage } from './personalizationImage.ts';
import type { PersonalizationPreferences } from './PersonalizationPreferences.ts';

const moods = {
  none: 'none',
  aurora:
    'radial-gradient(ellipse at 10% 15%, #8fbfc0, transparent 60%), ' +
    'radial-gradient(ellipse at 85% 80%, #b69acc, transparent 60%)',
  dunes:
    'radial-gradient(ellipse at 0% 100%, #ca9160, transparent 65%), ' +
    'linear-gradient(135deg, #edcb9b, #e9d9c4 55%, #bd9c82)',
};

/** Gives the whole page its look, by attributes and variables of the root element that the styles read. */
export function applyPersonalization(
  preferences: PersonalizationPreferences,
  systemPrefersDark = false,
  systemPrefersReducedMotion = false,
): void {
  // Without a document there is nothing to style, and the call does nothing.
  const root = globalThis.document?.documentElement;
  if (!root) return;
  const { theme, skin, density, corners, reduceMotion, background } = preferences;
  const shownTheme = theme === 'system' ? (systemPrefersDark ? 'dark' : 'light') : theme;
  // Checked again before it goes into url("…"): an accepted data URL can hold no quotation mark
  // that would end the text early.
  const picture = validatePersonalizationImage(preferences.backgroundImage, 'background');

  const attributes = {
    theme: shownTheme,
    skin,
    density,
    corners,
    reduceMotion: String(reduceMotion || systemPrefersReducedMotion),
  };
  // Dataset names turn into attributes, so reduceMotion is read in styles as data-reduce-motion
  // with the text "true" or "false".
  Object.assign(root.dataset, attributes);
  const styles = {
    'color-scheme': shownTheme,
    '--personalization-background-image':
      background === 'custom' ? (picture ? `url("${picture}")` : 'none') : moods[background],
    '--personalization-background-opacity': String(preferences.backgroundOpacity),
    '--personalization-background-blur': `${preferences.backgroundBlur}px`,
  };
  for (const [name, value] of Object.entries(styles)) root.style.setProperty(name, value);
}
