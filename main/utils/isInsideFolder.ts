import { realpath } from 'node:fs/promises';
import { isAbsolute, relative, resolve, sep } from 'node:path';

/** True when `path` lies below `folder`; the folder itself does not count. Compares texts, follows no links. */
export function isInsideFolder(folder: string, path: string): boolean {
  const way = relative(resolve(folder), resolve(path));
  return way !== '' && way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** The real path of an existing file when it lies inside the folder after all links are followed, else null. */
export async function resolveInsideFolder(folder: string, path: string): Promise<string | null> {
  const [realFolder, realFile] = await Promise.all([realpath(folder), realpath(path)]).catch(() => [null, null]);
  return realFolder && realFile && isInsideFolder(realFolder, realFile) ? realFile : null;
}
