import { chmod, mkdtemp, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { FileStore } from '../../../server/storage/FileStore.ts';

test.skipIf(process.platform === 'win32')(
  'only their owner reads the files, also those of earlier versions',
  async () => {
    const folder = await mkdtemp(join(tmpdir(), 'tovira-files-'));
    await chmod(folder, 0o755);
    const files = new FileStore(folder);
    await writeFile(files.path('old'), 'old', { mode: 0o644 });
    await files.removeAllBut(['old']);
    await files.write('new', Buffer.from('new'));
    const rights = await Promise.all([folder, files.path('old'), files.path('new')].map((path) => stat(path)));
    expect(rights.map(({ mode }) => mode & 0o077)).toEqual([0, 0, 0]);
    await rm(folder, { recursive: true });
  },
);
