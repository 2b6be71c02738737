import files, { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { removeWhenFree } from '../../../../shared/node/whenFree.ts';
import { writeFileAtomically } from '../../../../shared/node/writeFileAtomically.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tovira-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test('a write that breaks off leaves the old file and no other', async () => {
  const path = join(folder, 'state.json');
  await writeFileAtomically(path, 'old');
  const broken = (async function* () {
    yield Buffer.from('half');
    throw new Error('the line went dead');
  })();
  await expect(writeFileAtomically(path, broken)).rejects.toThrow('the line went dead');
  expect(await readFile(path, 'utf8')).toBe('old');
  expect(await readdir(folder)).toEqual(['state.json']);
});

test('the content is on the disk before it gets its name, or a power cut would leave an empty file', async () => {
  const file = await files.open(join(folder, 'any'), 'w');
  await file.close();
  const steps: string[] = [];
  const rename = vi.spyOn(files, 'rename').mockImplementation(async () => void steps.push('rename'));
  const sync = vi
    .spyOn(Object.getPrototypeOf(file) as typeof file, 'sync')
    .mockImplementation(async () => void steps.push('sync'));
  syncBuiltinESMExports();
  try {
    await writeFileAtomically(join(folder, 'state.json'), 'new');
    expect(steps).toEqual(['sync', 'rename', 'sync']);
  } finally {
    rename.mockRestore();
    sync.mockRestore();
    syncBuiltinESMExports();
  }
});

test('a file that another program holds for a moment is replaced or removed once it is free', async () => {
  const path = join(folder, 'state.json');
  const spies = [vi.spyOn(files, 'rename'), vi.spyOn(files, 'rm')] as const;
  const [rename] = spies;
  try {
    const busy = ['EPERM', 'EBUSY', 'EACCES'];
    for (const spy of spies) {
      for (const code of busy) spy.mockRejectedValueOnce(Object.assign(new Error('held'), { code }));
    }
    syncBuiltinESMExports();
    await writeFileAtomically(path, 'new');
    expect(await readFile(path, 'utf8')).toBe('new');
    await removeWhenFree(path);
    expect(await readdir(folder)).toEqual([]);
    for (const spy of spies) expect(spy).toHaveBeenCalledTimes(busy.length + 1);

    rename.mockRejectedValueOnce(Object.assign(new Error('full'), { code: 'ENOSPC' }));
    await expect(writeFileAtomically(path, 'newer')).rejects.toThrow('full');
    expect(await readdir(folder)).toEqual([]);
  } finally {
    for (const spy of spies) spy.mockRestore();
    syncBuiltinESMExports();
  }
});
