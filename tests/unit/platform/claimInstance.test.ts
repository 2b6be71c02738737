import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { build } from 'rolldown';
import { expect, test } from 'vitest';
import { claimInstance } from '../../../platform/claimInstance.ts';

test('a start while the app is ending waits for its end instead of giving up', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'tovira-instance-'));
  const program = join(folder, 'endingInstance.mjs');
  await build({
    input: resolve(import.meta.dirname, 'endingInstance.ts'),
    platform: 'node',
    output: { file: program, format: 'esm' },
  });
  const first = spawn(process.execPath, [program, folder], { stdio: ['pipe', 'pipe', 'inherit'] });
  await once(first.stdout, 'data');
  const asked = once(first.stdout, 'data');
  const claim = claimInstance(folder, () => true);
  await asked;
  first.kill('SIGKILL');
  expect(await claim).toBe(true);
  expect(await claimInstance(folder, () => true)).toBe(false);
  await rm(folder, { recursive: true, force: true });
});
