/*
 * Runs the auto-save on a fake clock that starts at 0, so `saves` holds the milliseconds at which
 * work was saved. `edit` marks the work unsaved and reports the change; `getPause` answers null
 * once `save` has cleared that mark.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createAutoSave, saveWhenUserLeaves } from '../../../renderer/page/createAutoSave.ts';
import { combineStops } from '../../../renderer/utils/combineStops.ts';

const minute = 60_000;
let pause: number;
let isUnsaved: boolean;
let saves: number[];
let autoSave: ReturnType<typeof createAutoSave>;
let stop: () => void;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], now: 0 });
  isUnsaved = false;
  saves = [];
  pause = minute / 2;
  autoSave = createAutoSave({
    getPause: () => (isUnsaved ? pause : null),
    save: () => {
      isUnsaved = false;
      saves.push(Date.now());
    },
  });
  stop = combineStops(autoSave.start(), saveWhenUserLeaves());
});
afterEach(() => {
  // Stopping comes before the real timers return, so a timer cancelled here still belongs to the
  // fake clock.
  stop();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

function edit(): void {
  isUnsaved = true;
  autoSave.noteChange();
}

test('work is saved once its user has paused', () => {
  edit();
  vi.advanceTimersByTime(pause - 1);
  edit();
  vi.advanceTimersByTime(pause - 1);
  expect(saves).toEqual([]);
  vi.advanceTimersByTime(10 * minute);
  // The second edit at 29,999 ms starts the 30,000 ms pause afresh, which gives one save at 59,999
  // and none in the ten minutes after.
  expect(saves).toEqual([2 * pause - 1]);
});

test('whoever works for an hour without a pause never has more than a minute unsaved', () => {
  for (let time = 0; time < 60 * minute; time += 1000) {
    edit();
    vi.advanceTimersByTime(1000);
  }
  expect(saves).toEqual(Array.from({ length: 60 }, (_, index) => (index + 1) * minute));
});

test('whoever types without a pause loses no more than some words', () => {
  pause = 180;
  for (let time = 0; time < 9000; time += 100) {
    edit();
    vi.advanceTimersByTime(100);
  }
  // Edits 100 ms apart never leave a 180 ms pause, yet 9 seconds of them bring ten saves, one per
  // 900 ms on average.
  expect(saves).toHaveLength(10);
});

test.each([
  ['turns to another window', () => window.dispatchEvent(new Event('blur'))],
  ['closes the window', () => window.dispatchEvent(new Event('pagehide'))],
  [
    'minimises the window',
    () => {
      vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
      document.dispatchEvent(new Event('visibilitychange'));
    },
  ],
])('unsaved work is saved at once when its user %s', (_name, leave) => {
  leave();
  edit();
  expect(saves).toEqual([]);
  // Leaving twice saves once, because the first save leaves nothing unsaved.
  leave();
  leave();
  expect(saves).toEqual([0]);
});
