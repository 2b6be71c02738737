/*
 * Drives showFolderDialog with a scripted dialog, whose ask hands out one prepared step after
 * another and then null to end the conversation.
 */
import files from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { DialogHost } from '../../../platform/DialogHost.ts';
import { showFolderDialog } from '../../../platform/showFolderDialog.ts';

test('a new folder gets a name that Windows can open, and never lies elsewhere', async () => {
  const start = await files.mkdtemp(join(tmpdir(), 'tovira-folders-'));
  // Windows drops a dot or space at the end of a name, so both are cut from the first one. The
  // other two would lead out of the folder or deeper into it, and must create nothing.
  const steps = ['新品 2.0. ', '..', 'a/b'].map((create) => ({ create }));
  const ask = vi.fn<DialogHost['ask']>(async () => steps.shift() ?? null);
  await showFolderDialog({ ask, close: async () => {} } as unknown as DialogHost, '', start);
  expect(await files.readdir(start, { recursive: true })).toEqual(['新品 2.0']);
  await files.rm(start, { recursive: true });
});

test('a drive that never answers is asked once, however often the user tries', async () => {
  vi.useFakeTimers();
  const isDead = (folder: unknown) => String(folder).endsWith('dead');
  // Reading the dead folder gives a promise that never settles, while any other folder is simply
  // empty.
  const read = vi.spyOn(files, 'readdir').mockImplementation(async (folder) => {
    if (isDead(folder)) await new Promise(() => {});
    return [];
  });
  // Modules that import readdir by name see the spy only after this call. It is needed again after
  // mockRestore, or they would keep the spy.
  syncBuiltinESMExports();
  try {
    const steps = Array.from({ length: 5 }, () => ({ open: 'dead' }));
    const ask = vi.fn<DialogHost['ask']>(async () => steps.shift() ?? null);
    const dialog = { ask, close: async () => {} } as unknown as DialogHost;
    const chosen = showFolderDialog(dialog, '', '/');
    // A minute of simulated time lets the time limits of all five tries run out without real
    // waiting.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(await chosen).toBe('');
    expect(ask).toHaveBeenLastCalledWith({
      folderChooser: expect.objectContaining({ problem: '无法打开这个文件夹。' }),
    });
    // Later tries must not start another read, since each hanging one can occupy one of Node's few
    // file system threads.
    expect(read.mock.calls.filter(([folder]) => isDead(folder))).toHaveLength(1);
  } finally {
    read.mockRestore();
    syncBuiltinESMExports();
    vi.useRealTimers();
  }
});
