import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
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

test('an instance that is asked to end has ended when the answer comes', async () => {
  await endRunningInstance(folder);
  expect(await claimInstance(folder, () => true)).toBe(true);
});
