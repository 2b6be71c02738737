/*
 * Checks that replacing a file leaves either the old content or the new, never a half, and that
 * short locks by other programs are waited out. The tests work in a fresh folder and put spies on
 * Node's file functions. Each such change needs `syncBuiltinESMExports`, both after spying and
 * after restoring.
 */
import type { PathLike } from 'node:fs';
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

/** What earlier tests of this process have left at work writes elsewhere. */
const isOwn = (path: PathLike): boolean => String(path).startsWith(folder);

/** Refuses what the test does to its files, once for each code. */
function refuse(name: 'rename' | 'rm', codes: string[]) {
  // Taken before the spy is in place; read later, it would be the mock calling itself.
  const act = files[name] as (...args: unknown[]) => Promise<void>;
  return vi.spyOn(files, name).mockImplementation(async (path: PathLike, ...rest: unknown[]) => {
    // The path is checked first, so that calls from elsewhere use up no code. Once the list is
    // empty, calls go through to the real function.
    const code = isOwn(path) && codes.shift();
    if (code) throw Object.assign(new Error(code), { code });
    await act(path, ...rest);
  });
}

test('a write that breaks off leaves the old file and no other', async () => {
  const path = join(folder, 'state.json');
  await writeFileAtomically(path, 'old');
  // Fails after the first piece, when part of the new content has already been handed over.
  const broken = (async function* () {
    yield Buffer.from('half');
    throw new Error('the line went dead');
  })();
  await expect(writeFileAtomically(path, broken)).rejects.toThrow('the line went dead');
  expect(await readFile(path, 'utf8')).toBe('old');
  expect(await readdir(folder)).toEqual(['state.json']);
});

test('the content is on the disk before it gets its name, or a power cut would leave an empty file', async () => {
  const steps: string[] = [];
  const { open, rename } = files;
  const spies = [
    vi.spyOn(files, 'open').mockImplementation(async (path, ...rest) => {
      const file = await open(path, ...rest);
      // Notes the sync instead of carrying it out, since the order is what matters here.
      if (isOwn(path)) vi.spyOn(file, 'sync').mockImplementation(async () => void steps.push('sync'));
      return file;
    }),
    vi.spyOn(files, 'rename').mockImplementation(async (from, to) => {
      if (isOwn(from)) steps.push('rename');
      await rename(from, to);
    }),
  ];
  // Named imports of the built-in module keep the real functions until this copies the spies over
  // to them.
  syncBuiltinESMExports();
  try {
    await writeFileAtomically(join(folder, 'state.json'), 'new');
    // The second sync follows the rename, so that the new name reaches the disk as well as the
    // content.
    expect(steps).toEqual(['sync', 'rename', 'sync']);
  } finally {
    for (const spy of spies) spy.mockRestore();
    syncBuiltinESMExports();
  }
});

test('a file that another program holds for a moment is replaced or removed once it is free', async () => {
  const path = join(folder, 'state.json');
  // `map` builds a separate list for each spy, as each uses up its own.
  const [renames, removals] = [1, 2].map(() => ['EPERM', 'EBUSY', 'EACCES']) as [string[], string[]];
  const spies = [refuse('rename', renames), refuse('rm', removals)];
  syncBuiltinESMExports();
  try {
    await writeFileAtomically(path, 'new');
    expect(await readFile(path, 'utf8')).toBe('new');
    await removeWhenFree(path);
    expect(await readdir(folder)).toEqual([]);
    // Empty lists prove that all three refusals took place and that the fourth try got through.
    expect([...renames, ...removals]).toEqual([]);

    // The spy still reads this same list. A full disk does not pass by waiting, so the error must
    // come out at once and the temporary file must go.
    renames.push('ENOSPC');
    await expect(writeFileAtomically(path, 'newer')).rejects.toThrow('ENOSPC');
    expect(await readdir(folder)).toEqual([]);
  } finally {
    // Without restoring and copying back, later tests would still meet the spies.
    for (const spy of spies) spy.mockRestore();
    syncBuiltinESMExports();
  }
});
