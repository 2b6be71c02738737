/*
 * Follows one window through sizing, closing, crashes, a second start and quitting. The tests
 * share `app` and depend on their order: those that lose the window put a new one into
 * `app.window` for the next, and the last one quits the shell. Waits for an event are set up
 * before the step that causes it, since an event that has passed is not repeated. `readBrowserPid`
 * finds the process that some tests kill or look for.
 */
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { readlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Preventable } from '../../../platform/index.ts';
import { openTestShell, type TestShell } from './openTestShell.ts';

let app: TestShell;
const saved: string[] = [];

beforeAll(async () => {
  app = await openTestShell((shell) => {
    shell.handle('save', async (_sender, text) => {
      // The delay makes saving outlast the page that asked for it, so a shell that quits too early
      // leaves `saved` empty.
      await new Promise((resolve) => setTimeout(resolve, 50));
      saved.push(String(text));
    });
  });
});
afterAll(() => app.close());

/** The browser's lock on its profile is a link whose target ends with its process id. */
async function readBrowserPid(): Promise<number> {
  const target = await readlink(join(app.folder, 'page-profile/SingletonLock'));
  // Only the last part counts, as a host name may hold dashes itself: "my-host-1234" gives 1234.
  return Number(target.split('-').at(-1));
}

test('opens maximised, and is never smaller than its least size', async () => {
  const { window } = app;
  const { frame } = await window.opened;
  expect(window.contentSize.width).toBeGreaterThan(1320);
  await window.restore();
  // The window manager follows in its own time.
  await expect.poll(() => frame.getBounds()).toMatchObject({ width: 1320, height: 860 });
  await frame.setBounds({ width: 600, height: 500 });
  // The 600 × 500 asked for is raised to the least size in both directions.
  await expect.poll(() => frame.getBounds()).toMatchObject({ width: 1120, height: 720 });
  await frame.setState('minimized');
  await expect.poll(() => window.isMinimized()).toBe(true);
  await window.focus();
  await expect.poll(() => window.isMinimized()).toBe(false);
});

test('a listener can keep the window; a reload asks nobody', async () => {
  const { window, page } = app;
  let asked = 0;
  const keep = (event: Preventable) => {
    asked++;
    event.preventDefault();
  };
  window.on('close', keep);
  page.on('dialog', () => {}); // or the test library answers in the shell's place
  const loaded = once(window, 'finished-load'); // a page that nobody has touched until then closes unasked
  await page.reload();
  await loaded;
  expect(asked).toBe(0);
  await page.close({ runBeforeUnload: true }); // what the window's own button does
  await vi.waitUntil(() => asked === 1);
  // The shell's own way of closing asks the listener too, which makes the second question, and it
  // also gives in to a refusal.
  await window.close();
  expect(asked).toBe(2);
  expect(window.destroyed).toBe(false);
  // Without this the window could not be closed by the tests that follow.
  window.off('close', keep);
});

test('a crashed page can be loaded again', async () => {
  const gone = once(app.window, 'page-gone');
  // Not awaited, because the crash may take the answer with it; a failure of the command itself is
  // no matter here.
  app.devTools.send('Page.crash').catch(() => {});
  await gone;
  const loaded = once(app.window, 'finished-load');
  await app.window.reload();
  await loaded;
  expect(app.window.loading).toBe(false);
});

test('a second start shows the first instance', async () => {
  expect(await app.shell.requestSingleInstanceLock()).toBe(true);
  const shown = once(app.shell, 'second-instance');
  // A second shell from the same setup gets no lock, and its attempt is what tells the first one.
  expect(await app.createShell().requestSingleInstanceLock()).toBe(false);
  await shown;
});

test('a window whose browser died opens again, and closes when nobody revives it', async () => {
  const pid = await readBrowserPid();
  const socket = await readlink(join(app.folder, 'page-profile/SingletonSocket'));
  const loaded = once(app.window, 'finished-load');
  // Listens once only. The first kill is answered with a reload; after the second nobody answers,
  // and the window closes.
  app.window.once('page-gone', () => void app.window.reload());
  process.kill(pid, 'SIGKILL');
  await loaded;
  expect(app.window.destroyed).toBe(false);
  const nextPid = await readBrowserPid();
  expect(nextPid).not.toBe(pid);
  expect(existsSync(dirname(socket))).toBe(false); // among the system's temporary files

  const closed = Promise.all([once(app.window, 'closed'), once(app.shell, 'window-all-closed')]);
  process.kill(nextPid, 'SIGKILL');
  await closed;
  // The shell outlives its last window, so a new one can be opened for the next test.
  app.window = app.shell.createWindow({ preload: app.preload });
  await once(app.window, 'finished-load');
});

test('a window draws its own title bar again after the user removed the app from the browser', async () => {
  const { browser } = await app.window.opened;
  const closed = once(app.window, 'closed');
  await browser.send('PWA.uninstall', { manifestId: 'https://tovira.localhost/' });
  await closed;
  app.window = app.shell.createWindow({ preload: app.preload });
  await once(app.window, 'finished-load');
  // The title bar is judged by the display mode that the page itself reports.
  const { session } = (await app.window.opened).page;
  const expression = "matchMedia('(display-mode: window-controls-overlay)').matches";
  expect((await session.send('Runtime.evaluate', { expression })).result.value).toBe(true);
});

test('quitting waits for what the closing page still saves, and leaves nothing running', async () => {
  const pid = await readBrowserPid();
  // Pages that went away in earlier tests have saved too, so the list is emptied first.
  saved.length = 0;
  await app.shell.quit();
  expect(saved.map((text) => text.length)).toEqual([100_000]);
  // Signal 0 kills nothing and only asks whether the process exists; ESRCH means that it is gone.
  expect(() => process.kill(pid, 0)).toThrow('ESRCH');
});
