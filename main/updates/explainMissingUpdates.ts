import { join } from 'node:path';
import { fileExists } from '../../shared/node/fileExists.ts';

/** Why this build can't renew itself; undefined when it can, or runs from its sources. */
export async function explainMissingUpdates(isPackaged: boolean, hasFeed: boolean): Promise<string | undefined> {
  if (process.platform === 'darwin') return 'Mac 测试版请从Tovira官网下载新版后手动安装。';
  if (!isPackaged) return undefined;
  const marker = join(import.meta.dirname, '../resources/tovira-portable.marker');
  const isPortableBuild = Boolean(process.env['PORTABLE_EXECUTABLE_FILE']) || (await fileExists(marker));
  if (isPortableBuild) return '便携版不支持应用内更新，请从Tovira官网下载新版本。';
  return hasFeed ? undefined : '当前安装版不支持应用内更新，请从Tovira官网下载新版本。';
}
