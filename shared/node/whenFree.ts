import { rename, rm } from 'node:fs/promises';
import { delay } from './delay.ts';
import { isFileBusy } from './isFileBusy.ts';

/** Virus scanners and backups keep files busy for moments, and Windows does after their program has ended. */
export async function whenFree<Result>(act: () => Promise<Result>, patience: number): Promise<Result> {
  for (const deadline = Date.now() + patience; ; await delay(50)) {
    try {
      return await act();
    } catch (error) {
      if (!isFileBusy(error) || Date.now() >= deadline) throw error;
    }
  }
}

export const renameWhenFree = (from: string, to: string, patience = 30_000): Promise<void> =>
  whenFree(() => rename(from, to), patience);

/** Nothing is lost when a file stays, so nobody waits for it as long as for one that is written. */
export const removalPatience = 2000;

/** A missing file will do. */
export const removeWhenFree = (path: string): Promise<void> =>
  whenFree(() => rm(path, { force: true }), removalPatience);
