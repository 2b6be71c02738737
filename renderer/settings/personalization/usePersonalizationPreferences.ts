import { useEffect, useLayoutEffect, useState } from 'react';
import { applyPersonalization } from './applyPersonalization.ts';
import {
  defaultPersonalizationPreferences,
  isSamePersonalization,
  type PersonalizationPreferences,
} from './PersonalizationPreferences.ts';
import {
  avatarStorageKey,
  deviceStorageKey,
  loadPersonalizationPreferences,
  personalizationChangeEvent,
  savePersonalizationPreferences,
} from './personalizationStore.ts';

export interface PersonalizationBinding {
  preferences: PersonalizationPreferences;
  update: (patch: Partial<PersonalizationPreferences>) => void;
  reset: () => void;
  /** Why the last change was not kept; empty when it was. */
  error: string;
}

/** The system draws the window's buttons on the page's title bar, in the colour that the document names. */
function colourWindowButtons(): void {
  let meta = document.querySelector<HTMLMetaElement>('meta[name="theme-color"]');
  if (!meta) {
    meta = document.createElement('meta');
    meta.name = 'theme-color';
    document.head.append(meta);
  }
  meta.content = getComputedStyle(document.documentElement).getPropertyValue('--personalization-sidebar');
}

/** The look of the page for the signed-in account, or for a guest. The root holds it once; it also applies it. */
export function usePersonalizationPreferences(accountId?: string | null): PersonalizationBinding {
  const [state, setState] = useState(() => ({
    accountId,
    preferences: loadPersonalizationPreferences(accountId),
    error: '',
  }));
  let current = state;
  if (state.accountId !== accountId) {
    current = { accountId, preferences: loadPersonalizationPreferences(accountId), error: '' };
    setState(current);
  }
  const { preferences, error } = current;

  useEffect(() => {
    const reload = () => {
      const stored = loadPersonalizationPreferences(accountId);
      setState((known) =>
        known.accountId !== accountId || isSamePersonalization(known.preferences, stored)
          ? known
          : { ...known, preferences: stored },
      );
    };
    const reloadWhenConcerned = ({ key }: StorageEvent) => {
      if (key === null || key === deviceStorageKey || key === avatarStorageKey(accountId)) reload();
    };
    window.addEventListener(personalizationChangeEvent, reload);
    window.addEventListener('storage', reloadWhenConcerned);
    return () => {
      window.removeEventListener(personalizationChangeEvent, reload);
      window.removeEventListener('storage', reloadWhenConcerned);
    };
  }, [accountId]);

  useLayoutEffect(() => {
    const dark = matchMedia('(prefers-color-scheme: dark)');
    const still = matchMedia('(prefers-reduced-motion: reduce)');
    const apply = () => {
      applyPersonalization(preferences, dark.matches, still.matches);
      colourWindowButtons();
    };
    apply();
    dark.addEventListener('change', apply);
    still.addEventListener('change', apply);
    return () => {
      dark.removeEventListener('change', apply);
      still.removeEventListener('change', apply);
    };
  }, [preferences]);

  /** Lays the change over what is stored, so that a change made meanwhile elsewhere is not lost. */
  const update = (patch: Partial<PersonalizationPreferences>) => {
    let failure = '';
    try {
      savePersonalizationPreferences({ ...loadPersonalizationPreferences(accountId), ...patch }, accountId);
    } catch {
      failure = '设置未保存，请检查本机存储空间，或移除自定义图片后重试。';
    }
    const stored = loadPersonalizationPreferences(accountId);
    setState((known) => {
      if (known.accountId !== accountId) return known;
      // After a failure the look is applied again: a slider has already shown what is not kept.
      const isKept = !failure && isSamePersonalization(known.preferences, stored);
      return { accountId, preferences: isKept ? known.preferences : stored, error: failure };
    });
  };
  return { preferences, update, reset: () => update(defaultPersonalizationPreferences), error };
}
