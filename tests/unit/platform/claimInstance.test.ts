/*
 * Checks that a data folder can be claimed by one holder at a time. Before each test,
 * endingInstance.ts is bundled and started as a child process that claims the folder, writes to
 * its output once it has it, and writes again when another claim asks. The tests use that output
 * to know how far the child is, then kill it or ask it to end and claim the folder themselves.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { chown, mkdir, mkdtemp, readdir, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { build } from 'rolldown';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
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
  // The first output comes after the child's claim has resolved. Without this wait the test could
  // get to the folder first.
  await once(first.stdout!, 'data');
});
afterEach(async () => {
  first.kill('SIGKILL');
  await rm(folder, { recursive: true, force: true });
});

test('a start while the app is ending waits for its end instead of giving up', async () => {
  // The listener has to be in place before the claim starts, or the child's answer could be
  // missed.
  const asked = once(first.stdout!, 'data');
  const claim = claimInstance(folder, () => true);
  await asked;
  // The child has been asked and returned false, so the claim has to go on waiting until this kill
  // frees the folder.
  first.kill('SIGKILL');
  expect(await claim).toBe(true);
  expect(await claimInstance(folder, () => true)).toBe(false);
});

// The long name has 200 characters, more than the roughly one hundred bytes that a Unix socket
// address can hold, yet the socket must still appear in the data folder.
describe.skipIf(process.platform === 'win32').each([
  ['short', 'data'],
  ['long', 'data'.repeat(50)],
])('with a %s path to the data', (_length, name) => {
  test('an instance is found, and only its owner reaches it and the data', async () => {
    const userData = join(folder, name);
    // The folder starts out readable for others, so the 0o700 found below can only come from the
    // claim.
    await mkdir(userData, { mode: 0o755 });
    expect(await claimInstance(userData, () => true)).toBe(true);
    expect(await claimInstance(userData, () => true)).toBe(false);
    expect(await readdir(userData)).toEqual(['instance-1.sock']);
    expect((await stat(userData)).mode & 0o777).toBe(0o700);
  });

  // Only root can make what another user would have made.
  test.skipIf(process.getuid?.() !== 0)('no other user keeps the app from starting', async () => {
    const userData = join(folder, `${name}-wanted`);
    const digits = createHash('sha256').update(userData).digest('hex').slice(0, 24);
    // The name ends in the first 24 hex digits of the SHA-256 of the data path. A folder of that
    // name, owned by user 1234, is already there when the claim begins.
    const trap = `/tmp/tovira-0-${digits}`;
    await mkdir(trap);
    await chown(trap, 1234, 1234);
    try {
      expect(await claimInstance(userData, () => true)).toBe(true);
      expect(await claimInstance(userData, () => true)).toBe(false);
    } finally {
      await rm(trap, { recursive: true });
    }
  });
});

test('an instance that is asked to end has ended when the answer comes', async () => {
  // The child exits through the third argument it gave to claimInstance, so the claim right after
  // this must find the folder free.
  await endRunningInstance(folder);
  expect(await claimInstance(folder, () => true)).toBe(true);
});
