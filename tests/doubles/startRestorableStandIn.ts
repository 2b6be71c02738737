import { cp, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type StandIn, startStandIn } from './startStandIn.ts';

const databaseFiles = ['standin.sqlite', 'standin.sqlite-changes'];

/** A backend that can get its database of an earlier moment back, with its files or without, under the same address. */
export async function startRestorableStandIn() {
  const options = { dataDir: await mkdtemp(join(tmpdir(), 'tovira-backend-')), secret: 'the same after the restart' };
  const backup = await mkdtemp(join(tmpdir(), 'tovira-backup-'));
  let standIn = await startStandIn(options);
  const port = Number(new URL(standIn.url).port);
  let backedUp = databaseFiles;
  const copyData = async (from: string, to: string): Promise<void> => {
    for (const name of backedUp) {
      // Deleting first means that a file missing from the source is missing afterwards too, as the
      // failed copy is ignored. Restoring before any backup would therefore empty the database.
      await rm(join(to, name), { recursive: true, force: true });
      await cp(join(from, name), join(to, name), { recursive: true }).catch(() => undefined);
    }
  };
  return {
    getStandIn: (): StandIn => standIn,
    backUp: (hasFiles: boolean): Promise<void> => {
      // Remembered for restore: without files, the present 'files' folder stays untouched.
      backedUp = hasFiles ? [...databaseFiles, 'files'] : databaseFiles;
      return copyData(options.dataDir, backup);
    },
    /** Nobody reaches the backend in the meantime. */
    restore: async (meanwhile?: () => Promise<void>): Promise<void> => {
      // Closing keeps the data folder, whereas stop would delete it.
      await standIn.close();
      await meanwhile?.();
      await copyData(backup, options.dataDir);
      standIn = await startStandIn({ ...options, port });
    },
    stop: async (): Promise<void> => {
      await standIn.stop();
      await rm(backup, { recursive: true });
    },
  };
}
