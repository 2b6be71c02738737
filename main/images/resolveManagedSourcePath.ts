import { join } from 'node:path';
import { resolveInsideFolder } from '../../shared/node/isInsideFolder.ts';

/** Folders of pictures that others can be derived from, below the user-data folder. */
export const sourceFolders = {
  imports: 'source-images',
  backgroundExtensions: join('derived-images', 'ratio-adaptations'),
  outpaints: join('derived-images', 'ai-outpaint'),
  /** Files from the user's other computers. */
  cloudCache: 'cloud-cache',
} as const;

/** The real path of a picture in one of these folders, else null. */
export async function resolveManagedSourcePath(
  userDataPath: string,
  folders: readonly string[],
  requestedPath: string,
): Promise<string | null> {
  for (const folder of folders) {
    const path = await resolveInsideFolder(join(userDataPath, folder), requestedPath);
    if (path) return path;
  }
  return null;
}
