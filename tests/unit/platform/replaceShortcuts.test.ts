/*
 * Lays out shortcut files in a temporary home, runs replaceShortcuts on it once and compares which
 * files are left and what they contain. The files aren't real shortcuts: they are filler bytes
 * followed by a command line in UTF-16.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { replaceShortcuts } from '../../../platform/replaceShortcuts.ts';

const pageAppId = 'abcdefghijklmnopabcdefghijklmnop';
const startMenu = 'AppData/Microsoft/Windows/Start Menu/Programs';
const taskbar = 'AppData/Microsoft/Internet Explorer/Quick Launch/User Pinned/TaskBar';

let home: string;
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'tovira-shortcuts-'));
  // The Start menu and taskbar are looked up below APPDATA, so without these stubs the test would
  // work on the real folders of whoever runs it.
  vi.stubEnv('APPDATA', join(home, 'AppData'));
  vi.stubEnv('TOVIRA_DESKTOP', join(home, 'Desktop'));
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(home, { recursive: true, force: true });
});

/** What stands before the command line can have any length. */
const createShortcut = (commandLine: string, length: number): Buffer =>
  Buffer.concat([Buffer.alloc(length, 'L'), Buffer.from(commandLine, 'utf16le')]);

test("the browser's own shortcuts go or lead to the app, and nobody else's do", async () => {
  const real = createShortcut('C:\\Tovira\\Tovira.exe', 76);
  await writeFile(join(home, 'Tovira.lnk'), real);
  // UTF-16 takes two bytes a character, so the text starts at an even offset after 76 bytes and at
  // an odd one after 77. Decoding the file from its first byte alone would miss the second.
  const fromBrowser = [76, 77].map((length) =>
    createShortcut(`--profile-directory=Default --app-id=${pageAppId}`, length),
  );
  const entries: Record<string, Buffer> = {
    [`${startMenu}/Tovira.lnk`]: fromBrowser[0]!,
    [`${startMenu}/Tovira (1).lnk`]: fromBrowser[0]!,
    [`${startMenu}/Chrome/Tovira.lnk`]: fromBrowser[1]!,
    [`${taskbar}/Tovira.lnk`]: fromBrowser[1]!,
    'Desktop/Tovira.lnk': fromBrowser[1]!,
    'Desktop/Tovira导出.lnk': createShortcut('C:\\Users\\me\\Documents\\Tovira导出', 77),
  };
  for (const [path, bytes] of Object.entries(entries)) {
    await mkdir(dirname(join(home, path)), { recursive: true });
    await writeFile(join(home, path), bytes);
  }

  await replaceShortcuts('Tovira', pageAppId, home);

  // Of seven files four stay. The copy named "(1)", the one in the Chrome folder and the browser's
  // one on the desktop go, while the export shortcut stays because it carries no app id.
  const left = (await readdir(home, { recursive: true })).filter((path) => path.endsWith('.lnk'));
  expect(left.toSorted()).toEqual(
    ['Tovira.lnk', `${startMenu}/Tovira.lnk`, `${taskbar}/Tovira.lnk`, 'Desktop/Tovira导出.lnk'].toSorted(),
  );
  // The names alone can't tell a replaced file from an untouched one, so the bytes are compared
  // with the real shortcut.
  for (const folder of [startMenu, taskbar]) expect(await readFile(join(home, folder, 'Tovira.lnk'))).toEqual(real);
});
