import { open } from 'node:fs/promises';

/** Makes the renames in a folder outlast a power cut. Never fails: some systems and disks cannot flush a folder. */
export async function syncDirectoryBestEffort(folder: string): Promise<void> {
  const handle = await open(folder, 'r').catch(() => undefined);
  await handle?.sync().catch(() => undefined);
  await handle?.close().catch(() => undefined);
}
