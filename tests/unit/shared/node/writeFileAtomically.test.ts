import files, { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { writeFileAtomically } from '../../../../shared/node/writeFileAtomically.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tovira-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test('a write that breaks off leaves the old file and no other', async () => {
  const path = join(folder, 'state.json');
  await writeFileAtomically(path, 'old', { durable: true });
  const broken = (async function* () {
    yield Buffer.from('half');
    throw new Error('the line went dead');
  })();
  await expect(writeFileAtomically(path, broken)).rejects.toThrow('the line went dead');
  expect(await readFile(path, 'utf8')).toBe('old');
  expect(await readdir(folder)).toEqual(['state.json']);
});

test('a file that another program holds for a moment is replaced once it is free', async () => {
  const path = join(folder, 'state.json');
  await writeFileAtomically(path, 'old');
  const rename = vi.spyOn(files, 'rename');
  try {
    const busy = ['EPERM', 'EBUSY', 'EACCES'];
    for (const code of busy) rename.mockRejectedValueOnce(Object.assign(new Error('held'), { code }));
    syncBuiltinESMExports();
    await writeFileAtomically(path, 'new');
    expect(rename).toHaveBeenCalledTimes(busy.length + 1);
    expect(await readFile(path, 'utf8')).toBe('new');

    rename.mockRejectedValueOnce(Object.assign(new Error('full'), { code: 'ENOSPC' }));
    await expect(writeFileAtomically(path, 'newer')).rejects.toThrow('full');
    expect(await readdir(folder)).toEqual(['state.json']);
  } finally {
    rename.mockRestore();
    syncBuiltinESMExports();
  }
});
