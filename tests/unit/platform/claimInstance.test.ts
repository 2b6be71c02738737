import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readdir, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { build } from 'rolldown';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { claimInstance, endRunningInstance } from '../../../platform/claimInstance.ts';

let folder: string;
let first: ChildProcess;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tovira-instance-'));
  const program = join(folder, 'endingInstance.mjs');
  await build({
    input: resolve(import.meta.dirname, 'endingInstance.ts'),
    platform: 'node',
    output: { file: program, format: 'esm' },
  });
  first = spawn(process.execPath, [program, folder], { stdio: ['pipe', 'pipe', 'inherit'] });
  await once(first.stdout!, 'data');
});
afterEach(async () => {
  first.kill('SIGKILL');
  await rm(folder, { recursive: true, force: true });
});

test('a start while the app is ending waits for its end instead of giving up', async () => {
  const asked = once(first.stdout!, 'data');
  const claim = claimInstance(folder, () => true);
  await asked;
  first.kill('SIGKILL');
  expect(await claim).toBe(true);
  expect(await claimInstance(folder, () => true)).toBe(false);
});

test.skipIf(process.platform === 'win32')(
  'only its owner reaches an instance, whatever the path to its data',
  async () => {
    const listElsewhere = async () => (await readdir('/tmp')).filter((name) => /^tovira-\d+-/.test(name));
    const before = new Set(await listElsewhere());
    for (const name of ['data', 'data'.repeat(50)]) {
      const userData = join(folder, name);
      expect(await claimInstance(userData, () => true)).toBe(true);
      expect(await claimInstance(userData, () => true)).toBe(false);
    }
    const elsewhere = (await listElsewhere()).filter((name) => !before.has(name)).map((name) => join('/tmp', name));
    for (const place of [join(folder, 'data'), ...elsewhere]) {
      expect(await readdir(place)).toEqual(['instance-1.sock']);
      expect((await stat(place)).mode & 0o077).toBe(0);
    }
    for (const place of elsewhere) await rm(place, { recursive: true });
  },
);

test('an instance that is asked to end has ended when the answer comes', async () => {
  await endRunningInstance(folder);
  expect(await claimInstance(folder, () => true)).toBe(true);
});
