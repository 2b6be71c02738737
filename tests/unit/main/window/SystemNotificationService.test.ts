/*
 * Checks when SystemNotificationService shows a notification and what a click on it does.
 * createDesktop fakes the window and the system; show resolves to true only if the notification
 * was really shown, and desktop.shown keeps the click handlers, so that a test can click later.
 */
import { expect, test } from 'vitest';
import { SystemNotificationService } from '../../../../main/window/SystemNotificationService.ts';

function createDesktop() {
  const window = {
    destroyed: false,
    isMinimized: () => true,
    isFocused: () => false,
    log: [] as string[],
    restore: () => void window.log.push('restore'),
    focus: () => void window.log.push('focus'),
  };
  const desktop = {
    window: window as typeof window | null,
    isBroken: false,
    shown: [] as { title: string; click: () => void }[],
  };
  // The window and isBroken are read at each call, so a test can take the window away or make the
  // system refuse midway.
  const service = new SystemNotificationService({
    getWindow: () => desktop.window,
    isSupported: () => true,
    createNotification: ({ title }) => ({
      on: (_event, click) => desktop.shown.push({ title, click }),
      show: () => {
        if (desktop.isBroken) throw new Error('The system refuses.');
      },
    }),
  });
  const show = (id: string) => service.show({ id, title: `标题 ${id}`, body: '' });
  return { window, desktop, show };
}

test('tells of each thing once, and not of what the user was looking at', async () => {
  const { window, desktop, show } = createDesktop();
  // All three start before one has ended, so the id must be taken at once. ' a ' is trimmed to 'a'
  // and is a repeat; a blank id is refused.
  expect(await Promise.all([show('a'), show(' a '), show(' ')])).toEqual([true, false, false]);
  window.isMinimized = () => false;
  expect(await show('b')).toBe(true);
  window.isFocused = () => true;
  // What the user has in front of them counts as told: 'seen' is remembered without being shown,
  // and is not shown later either.
  expect(await show('seen')).toBe(false);
  window.isFocused = () => false;
  expect(await show('seen')).toBe(false);
  expect(desktop.shown.map(({ title }) => title)).toEqual(['标题 a', '标题 b']);
});

test('what could not be shown can be shown later', async () => {
  const { window, desktop, show } = createDesktop();
  // No window, a destroyed one and a refusing system each leave the id free, so the fourth try
  // with the same id succeeds.
  desktop.window = null;
  expect(await show('a')).toBe(false);
  desktop.window = { ...window, destroyed: true };
  expect(await show('a')).toBe(false);
  desktop.window = window;
  desktop.isBroken = true;
  expect(await show('a')).toBe(false);
  desktop.isBroken = false;
  expect(await show('a')).toBe(true);
});

test('a click brings the window back', async () => {
  const { window, desktop, show } = createDesktop();
  await show('a');
  desktop.shown[0]?.click();
  await expect.poll(() => window.log).toEqual(['restore', 'focus']);
  // Without a window a click does nothing, so the log keeps its two entries.
  desktop.window = null;
  desktop.shown[0]?.click();
  expect(window.log).toHaveLength(2);
});
