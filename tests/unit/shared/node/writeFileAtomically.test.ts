import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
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
