import { rename } from 'node:fs/promises';
import { delay } from './delay.ts';
import { hasErrorCode } from './hasErrorCode.ts';

/** What Windows says of a file that another program holds open. */
const busyCodes = ['EPERM', 'EBUSY', 'EACCES'];

/** Virus scanners and backups keep files busy for moments, and Windows does after their program has ended. */
export async function renameWhenFree(from: string, to: string, patience = 30_000): Promise<void> {
  for (const deadline = Date.now() + patience; ; await delay(50)) {
    try {
      return await rename(from, to);
    } catch (error) {
      const isBusy = busyCodes.some((code) => hasErrorCode(error, code));
      if (!isBusy || Date.now() >= deadline) throw error;
    }
  }
}
