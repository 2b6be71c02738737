import { realpath } from 'node:fs/promises';
import { isAbsolute, relative, resolve, sep } from 'node:path';

/** True for the folder itself and everything below it. Compares texts, follows no links. */
export function isPathInside(rootPath: string, candidatePath: string): boolean {
  const way = relative(resolve(rootPath), resolve(candidatePath));
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** True when `path` lies below `folder`; the folder itself does not count. */
export function isInsideFolder(folder: string, path: string): boolean {
  return isPathInside(folder, path) && resolve(folder) !== resolve(path);
}

/**
 * The real path of an existing file when it lies inside the folder after all links are followed, else null. Stricter
 * than the others: nothing whose name begins with two dots counts.
 */
export async function resolveInsideFolder(folder: string, path: string): Promise<string | null> {
  const [realFolder, realFile] = await Promise.all([realpath(folder), realpath(path)]).catch(() => [null, null]);
  if (!realFolder || !realFile || !isInsideFolder(realFolder, realFile)) return null;
  return relative(realFolder, realFile).startsWith('..') ? null : realFile;
}
