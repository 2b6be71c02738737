import { combineStops } from '../utils/combineStops.ts';

/** Someone who never pauses must not lose more than this, and less where a short pause is enough: such saves cost little. */
const longestUnsaved = 60_000;
const longestWaitInPauses = 5;

interface UnsavedWork {
  /** For how long the user must have paused, in milliseconds; null while there is nothing that may be saved by itself. */
  getPause: () => number | null;
  save: () => unknown;
}

/** What each screen does when the user turns away. */
const departures = new Set<() => void>();

/** Lets everything unsaved be saved whenever the user turns away from the window, for as long as the page lives. */
export function saveWhenUserLeaves(): () => void {
  const saveAll = (): void => departures.forEach((save) => save());
  const saveHidden = (): void => {
    if (document.hidden) saveAll();
  };
  const ends = ['blur', 'beforeunload', 'pagehide'] as const;
  for (const end of ends) window.addEventListener(end, saveAll);
  document.addEventListener('visibilitychange', saveHidden);
  return combineStops(
    () => ends.forEach((end) => window.removeEventListener(end, saveAll)),
    () => document.removeEventListener('visibilitychange', saveHidden),
  );
}

/**
 * When work is saved by itself: once the user has paused, but never later than a minute after the first change, and at
 * once when they turn away from the window. They may be about to shut the computer down, which ends a page without a word.
 */
export function createAutoSave({ getPause, save }: UnsavedWork) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let unsavedSince: number | null = null;

  /** What is unsaved from now on is newer than a save that has just begun. */
  function cancel(): void {
    clearTimeout(timer);
    timer = undefined;
    unsavedSince = null;
  }

  function saveNow(): void {
    cancel();
    void save();
  }

  /** Every change begins the wait anew. */
  function noteChange(): void {
    const pause = getPause();
    if (pause === null) return cancel();
    unsavedSince ??= Date.now();
    const longestWait = Math.max(pause, Math.min(longestUnsaved, longestWaitInPauses * pause));
    const left = unsavedSince + longestWait - Date.now();
    clearTimeout(timer);
    timer = setTimeout(saveNow, Math.min(pause, Math.max(0, left)));
  }

  function start(): () => void {
    const saveWaiting = (): void => {
      if (timer !== undefined) saveNow();
    };
    departures.add(saveWaiting);
    return combineStops(cancel, () => departures.delete(saveWaiting));
  }

  return { noteChange, cancel, start };
}
