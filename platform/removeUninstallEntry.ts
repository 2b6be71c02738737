import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const run = promisify(execFile);
const installedApps = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall';

/**
 * Windows lists a page that the browser has installed among the installed apps, under the real app's name. Who uninstalls
 * that one keeps the app.
 */
export async function removeUninstallEntry(pageAppId: string): Promise<void> {
  const { stdout } = await run('reg.exe', ['query', installedApps, '/s'], { windowsHide: true });
  for (const entry of stdout.split(/\r?\n(?=HKEY_)/)) {
    const [key = ''] = entry.split(/\r?\n/, 1);
    if (entry.includes(pageAppId)) await run('reg.exe', ['delete', key, '/f'], { windowsHide: true });
  }
}
