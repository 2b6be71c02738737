import { mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { fileExists } from '../../shared/node/fileExists.ts';
import { renameWhenFree } from '../../shared/node/whenFree.ts';

/** Within the folder of the installed app, so that files only have to be renamed. */
export function updateFolders(installFolder: string) {
  const all = join(installFolder, 'update');
  return { all, fresh: join(all, 'new'), replaced: join(all, 'old') };
}

/** Puts the downloaded version in the place of the installed one. When that fails, the installed one is back. */
export async function replaceInstalledFiles(installFolder: string, patience?: number): Promise<void> {
  const { fresh, replaced } = updateFolders(installFolder);
  const moves: [from: string, to: string][] = [];
  const move = async (from: string, to: string): Promise<void> => {
    await renameWhenFree(from, to, patience);
    moves.push([from, to]);
  };
  await mkdir(replaced, { recursive: true });
  try {
    // The app knows its version, so it comes last: one that a power cut leaves behind is offered the update again.
    const isApp = (name: string): number => Number(name === 'app');
    for (const name of (await readdir(fresh)).toSorted((one, other) => isApp(one) - isApp(other))) {
      const installed = join(installFolder, name);
      if (await fileExists(installed)) await move(installed, join(replaced, name));
      await move(join(fresh, name), installed);
    }
  } catch (error) {
    for (const [from, to] of moves.toReversed()) await renameWhenFree(to, from, patience);
    throw error;
  }
}
