import { createHash } from 'node:crypto';
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { hasErrorCode } from '../shared/node/hasErrorCode.ts';
import { firstPlacement } from './windowPlacement.ts';

interface Preferences {
  browser?: { app_window_placement?: Record<string, object> };
}

const firstPreferences: Preferences & Record<string, object | boolean> = {
  intl: { accept_languages: 'zh-CN,zh', selected_languages: 'zh-CN,zh' },
  translate: { enabled: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  signin: { allowed: false, allowed_on_next_startup: false },
};

const refusals = ['EROFS', 'EACCES', 'EPERM'];

const sha256 = (data: string | Buffer) => createHash('sha256').update(data).digest();

/** The browser's id of the app that is installed from the origin's root. */
export function getAppId(origin: string): string {
  const digits = sha256(sha256(`${origin}/`))
    .toString('hex')
    .slice(0, 32);
  return digits.replace(/./g, (digit) => String.fromCharCode(97 + Number.parseInt(digit, 16)));
}

function readPreferences(file: string): Preferences {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as Preferences;
  } catch {
    return firstPreferences; // the first start, or a file that the browser would throw away too
  }
}

/** What the browser should find there; it gets along without, as on a full disk. */
function writeIfPossible(file: string, text: string, mode = 0o600): void {
  try {
    writeFileSync(`${file}.new`, text, { mode });
    renameSync(`${file}.new`, file);
  } catch (error) {
    console.warn('[browser] Its profile could not be prepared.', error);
  }
}

/** The folder itself or, where nobody may write, an empty one that lasts as long as the app runs. */
export function findWritableProfile(profileFolder: string): string {
  try {
    mkdirSync(profileFolder, { recursive: true });
    writeFileSync(join(profileFolder, 'is-writable'), '');
    return profileFolder;
  } catch (error) {
    if (!refusals.some((code) => hasErrorCode(error, code))) return profileFolder;
    const folder = mkdtempSync(join(tmpdir(), 'tovira-profile-'));
    process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
    return folder;
  }
}

/** A browser that was killed leaves the folder of its socket among the system's temporary files. */
export function removeSocketFolder(profileFolder: string, browserPid = 0): void {
  try {
    const isItsOwn = readlinkSync(join(profileFolder, 'SingletonLock')).endsWith(`-${browserPid}`);
    const socket = readlinkSync(join(profileFolder, 'SingletonSocket'));
    if (!isItsOwn) return;
    for (const name of ['SingletonSocket', 'SingletonCookie']) rmSync(join(dirname(socket), name), { force: true });
    rmdirSync(dirname(socket)); // never more than what the browser has put there
  } catch {
    // It has ended in order, and the links are gone.
  }
}

/** Sets up the browser's profile before each start. */
export function prepareProfile(profileFolder: string, origin: string): void {
  const file = join(profileFolder, 'Default', 'Preferences');
  mkdirSync(join(profileFolder, 'Default'), { recursive: true });
  const preferences = readPreferences(file);
  const browser = { ...preferences.browser, app_window_placement: { [`_crx_${getAppId(origin)}`]: firstPlacement } };
  writeIfPossible(file, JSON.stringify({ ...preferences, browser }));
}

/** A PATH on which the two programs do nothing that a browser on Linux files an installed app's menu entries with. */
export function hideMenuPrograms(profileFolder: string, path = ''): string {
  const folder = join(profileFolder, 'no-menu-entries');
  mkdirSync(folder, { recursive: true });
  for (const name of ['xdg-desktop-menu', 'xdg-icon-resource']) {
    writeIfPossible(join(folder, name), '#!/bin/sh\n', 0o755);
  }
  return folder + delimiter + path;
}
