import { copyFile, readdir, readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';

/**
 * On Windows the browser files an installed page as a program of its own. Started from there it would show nothing, and
 * the real app could not start beside it. What the user has pinned to the taskbar becomes the real app's shortcut.
 */
export async function replaceShortcuts(appName: string, pageAppId: string): Promise<void> {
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
      if (folder !== taskbar) await rm(path);
      // The portable program has no shortcut.
      else await copyFile(join(startMenu, `${appName}.lnk`), path).catch(() => rm(path));
    }
  }
}
