import { randomUUID } from 'node:crypto';
import { mkdir, open, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { renameWhenFree } from './whenFree.ts';
import { syncDirectoryBestEffort } from './syncDirectoryBestEffort.ts';

export interface AtomicWriteOptions {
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
  const start = basename(path).slice(0, 50); // the whole name may be as long as the system allows
  const temporary = join(folder, `.${start}.${randomUUID()}.tmp`);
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
