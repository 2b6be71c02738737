import { rename } from 'node:fs/promises';
import { delay } from './delay.ts';
import { isFileBusy } from './isFileBusy.ts';

/** Virus scanners and backups keep files busy for moments, and Windows does after their program has ended. */
export async function renameWhenFree(from: string, to: string, patience = 30_000): Promise<void> {
  for (const deadline = Date.now() + patience; ; await delay(50)) {
    try {
      return await rename(from, to);
    } catch (error) {
      if (!isFileBusy(error) || Date.now() >= deadline) throw error;
    }
  }
}
