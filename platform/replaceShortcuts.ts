import { copyFile, readdir, readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';

/**
 * On Windows the browser files an installed page as a program of its own. Started from there it would show nothing, and
 * the real app could not start beside it. What the user has pinned to the taskbar becomes the real app's shortcut, and so
 * does an entry of the start menu that has taken the place of the real one.
 */
export async function replaceShortcuts(
  appName: string,
  pageAppId: string,
  installFolder = dirname(process.execPath),
): Promise<void> {
  const { APPDATA = '', TOVIRA_DESKTOP: desktop = join(homedir(), 'Desktop') } = process.env;
  const startMenu = join(APPDATA, 'Microsoft/Windows/Start Menu/Programs');
  const taskbar = join(APPDATA, 'Microsoft/Internet Explorer/Quick Launch/User Pinned/TaskBar');
  const mark = Buffer.from(pageAppId, 'utf16le'); // as bytes: a search for text would only look at even places
  for (const folder of [startMenu, taskbar, desktop]) {
    const entries = await readdir(folder, { recursive: folder === startMenu, withFileTypes: true }).catch(() => []);
    for (const { name, parentPath } of entries) {
      if (!name.startsWith(appName) || !name.endsWith('.lnk')) continue;
      const path = join(parentPath, name);
      if (!(await readFile(path)).includes(mark)) continue;
      const isAppsPlace = folder === taskbar || path === join(startMenu, `${appName}.lnk`);
      if (!isAppsPlace) await rm(path);
      // The installer has left a shortcut beside the app; the portable program has none.
      else await copyFile(join(installFolder, `${appName}.lnk`), path).catch(() => rm(path));
    }
  }
}
