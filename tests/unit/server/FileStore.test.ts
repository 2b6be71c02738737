/*
 * Checks that the file store gives group and others no rights, either on its folder or on a file
 * in it.
 */
import { mkdtemp, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { FileStore } from '../../../server/storage/FileStore.ts';

test.skipIf(process.platform === 'win32')('only their owner reads the files', async () => {
  const parent = await mkdtemp(join(tmpdir(), 'tovira-files-'));
  const folder = join(parent, 'files');
  const files = new FileStore(folder);
  await files.removeAllBut([]);
  await files.write('new', Buffer.from('new'));
  const rights = await Promise.all([folder, files.path('new')].map((path) => stat(path)));
  // The mask keeps the bits of group and others: 0o600 leaves 0, while 0o644 would leave 0o044.
  expect(rights.map(({ mode }) => mode & 0o077)).toEqual([0, 0]);
  await rm(parent, { recursive: true });
});
