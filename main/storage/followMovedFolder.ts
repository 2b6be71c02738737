import { readdir, readFile } from 'node:fs/promises';
import { basename, join, sep } from 'node:path';
import { replaceFolder } from '../../shared/replaceFolder.ts';
import { fileExists } from '../../shared/node/fileExists.ts';
import { writeFileAtomically } from '../../shared/node/writeFileAtomically.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import { isOwnFile } from '../files/ownFiles.ts';

/** What names files beside the library. */
const filesWithPaths = [
  'file-digests.jsonl',
  'work-sizes.json',
  join('ai-ratio-adaptation', 'tasks.json'),
  join('canvas-ai-edit', 'tasks.json'),
];

/**
 * The data folder may have been moved since the last start: to another drive, or with its user's name. All that names its
 * files follows, the library last: by its paths the former place is known. Before anybody reads any of it.
 */
export async function followMovedFolder(
  userDataPath: string,
  database: Pick<AppDatabase, 'listPathsOutside' | 'changeTexts'>,
): Promise<void> {
  const entries = await readdir(userDataPath, { withFileTypes: true });
  const folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => sep + name);
  const followed = new Set<string>();
  for (;;) {
    const former = await findFormerFolder(userDataPath, database.listPathsOutside(userDataPath));
    if (former === undefined || followed.has(former)) return;
    followed.add(former);
    // A stranger may have named the place. What else the user keeps or watches there stays as it is.
    const follow = (text: string): string =>
      folders.reduce((moved, folder) => replaceFolder(moved, former + folder, userDataPath + folder), text);
    for (const name of filesWithPaths) await changeFile(join(userDataPath, name), follow);
    await database.changeTexts(basename(former), follow);
  }
}

/** A work that is here, under the end of one of the paths, lay at its beginning. */
async function findFormerFolder(userDataPath: string, paths: readonly string[]): Promise<string | undefined> {
  for (const path of paths) {
    const parts = path.split(/[/\\]/);
    for (let length = 2; length < parts.length; length += 1) {
      const end = parts.slice(-length);
      const place = join(userDataPath, ...end);
      const isHere = (await fileExists(place)) && (await isOwnFile(userDataPath, place));
      if (isHere) return path.slice(0, -end.join('/').length - 1);
    }
  }
  return undefined;
}

async function changeFile(path: string, change: (text: string) => string): Promise<void> {
  const text = await readFile(path, 'utf8').catch(() => '');
  const changed = change(text);
  if (changed !== text) await writeFileAtomically(path, changed, { mode: 0o600 });
}
