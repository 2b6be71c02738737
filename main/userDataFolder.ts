import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

function getApplicationDataFolder(): string {
  const { APPDATA, XDG_CONFIG_HOME } = process.env;
  if (process.platform === 'win32') return APPDATA ?? join(homedir(), 'AppData', 'Roaming');
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  return XDG_CONFIG_HOME || join(homedir(), '.config');
}

/**
 * Where everything that the user has made is kept. The name of the installed app's folder never changes: users would
 * lose sight of their works.
 */
export function getUserDataFolder(
  isPackaged: boolean,
  developmentFolder = process.env['LENSMORA_DEV_USER_DATA'],
): string {
  if (isPackaged) return join(getApplicationDataFolder(), 'Lensmora');
  return developmentFolder?.trim() ? resolve(developmentFolder.trim()) : join(getApplicationDataFolder(), 'Tovira');
}
