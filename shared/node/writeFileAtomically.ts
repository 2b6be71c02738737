import { randomUUID } from 'node:crypto';
import { mkdir, open, readdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { renameWhenFree } from './whenFree.ts';
import { syncDirectoryBestEffort } from './syncDirectoryBestEffort.ts';

interface AtomicWriteOptions {
  /** Permissions of the new file; 0o600 for everything that only its owner may read. */
  mode?: number;
}

/** Replaces a file as a whole: readers, a crash and a power cut find either the old content or the new one. */
export async function writeFileAtomically(
  path: string,
  data: string | Uint8Array | AsyncIterable<Uint8Array>,
  { mode }: AtomicWriteOptions = {},
): Promise<void> {
  const folder = dirname(path);
  await mkdir(folder, { recursive: true });
  const temporary = join(folder, `${temporaryNameStart(path)}${randomUUID()}.tmp`);
  try {
    const file = await open(temporary, 'wx', mode);
    try {
      await file.writeFile(data as Uint8Array); // The type declarations leave out streams.
      await file.sync();
    } finally {
      await file.close();
    }
    await renameWhenFree(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
  await syncDirectoryBestEffort(folder);
}

/** The whole name may be as long as the system allows. */
const temporaryNameStart = (path: string): string => `.${basename(path).slice(0, 50)}.`;

/** For a file that nobody is writing: what killed processes have left beside it goes. */
export async function removeUnfinishedWrites(path: string): Promise<void> {
  const folder = dirname(path);
  const names = await readdir(folder).catch(() => []);
  const leftovers = names.filter((name) => name.startsWith(temporaryNameStart(path)) && name.endsWith('.tmp'));
  await Promise.all(leftovers.map((name) => rm(join(folder, name), { force: true }).catch(() => undefined)));
}
