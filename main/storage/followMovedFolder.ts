import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFolder } from '../../shared/replaceFolder.ts';
import { fileExists } from '../../shared/node/fileExists.ts';
import { writeFileAtomically } from '../../shared/node/writeFileAtomically.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';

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
  database: Pick<AppDatabase, 'listPathsOutside' | 'moveFolder'>,
): Promise<void> {
  const followed = new Set<string>();
  for (;;) {
    const former = await findFormerFolder(userDataPath, database.listPathsOutside(userDataPath));
    if (!former || followed.has(former)) return;
    followed.add(former);
    for (const name of filesWithPaths) await moveTexts(join(userDataPath, name), former, userDataPath);
    await database.moveFolder(former, userDataPath);
  }
}

/** A file that is here, under the end of one of the paths, lay at its beginning. */
async function findFormerFolder(userDataPath: string, paths: readonly string[]): Promise<string | undefined> {
  for (const path of paths) {
    const parts = path.split(/[/\\]/);
    for (let length = 2; length < parts.length; length += 1) {
      const end = parts.slice(-length);
      if (await fileExists(join(userDataPath, ...end))) return path.slice(0, -end.join('/').length - 1);
    }
  }
  return undefined;
}

async function moveTexts(path: string, from: string, to: string): Promise<void> {
  const text = await readFile(path, 'utf8').catch(() => '');
  const moved = replaceFolder(text, from, to);
  if (moved !== text) await writeFileAtomically(path, moved, { mode: 0o600 });
}
