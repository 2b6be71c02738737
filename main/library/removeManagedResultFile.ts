import * as fileSystem from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { hasErrorCode } from '../../shared/node/hasErrorCode.ts';
import { isPathInside } from '../../shared/node/isInsideFolder.ts';
import { removalPatience, whenFree } from '../../shared/node/whenFree.ts';

type FileOperations = Pick<typeof fileSystem, 'lstat' | 'realpath' | 'unlink'>;

/** The library, the sign-in and the tasks lie beside the works. */
const appData = /\.(?:sqlite[^.]*|jsonl?)$/i;

/**
 * Deletes a file only when it really lies inside the managed folder: true when it is gone afterwards, false when it is
 * not the folder's to delete, or the app's own data. Of a link only the link itself is removed.
 */
export async function removeManagedResultFile(
  filePath: string,
  managedRoot: string,
  files: FileOperations = fileSystem,
): Promise<boolean> {
  const path = resolve(filePath);
  const root = resolve(managedRoot);
  // The folder itself counts, so that an attempt on it fails instead of passing for a foreign file.
  if (!isPathInside(root, path)) return false;
  try {
    const entry = await files.lstat(path);
    if (entry.isFile() && appData.test(path)) return false;
    if (!isPathInside(await files.realpath(root), await followLinks(path, files))) return false;
    await whenFree(() => files.unlink(path), removalPatience);
    return true;
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return true;
    throw new Error('电脑本地文件删除失败，回收站记录已保留，请关闭占用文件的程序后重试。', { cause: error });
  }
}

/** A link that leads nowhere stands for its own place. */
async function followLinks(path: string, { realpath }: FileOperations): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) throw error;
    return join(await realpath(dirname(path)), basename(path));
  }
}
