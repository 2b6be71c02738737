/*
 * Bundles the real server, starts it as a child process on a data directory that the test has
 * already claimed, and cuts the channel to it. The server has to end by itself.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { build } from 'rolldown';
import { expect, test } from 'vitest';
import { claimInstance } from '../../../platform/claimInstance.ts';

test('a server that waits for its data ends with whoever started it', async () => {
  const program = resolve('.cache', `server-${process.pid}.mjs`); // its packages are found from here
  const dataDir = await mkdtemp(join(tmpdir(), 'tovira-orphan-'));
  const output = { file: program, format: 'esm', codeSplitting: false } as const;
  await build({ input: 'server/main.ts', platform: 'node', external: ['sharp'], output });
  // Claimed before the fork, so the server finds its data taken. The promise resolves when the
  // callback is called.
  const asked = new Promise<void>((done) => {
    void claimInstance(dataDir, () => {
      done();
      return false;
    });
  });

  const server = fork(program, { env: { ...process.env, STANDIN_DATA: dataDir } });
  await asked;
  // Listens before disconnecting, so the exit can't be missed.
  const ended = once(server, 'exit');
  server.disconnect();
  // Code 0 and no signal: the process left on its own and wasn't killed.
  expect(await ended).toEqual([0, null]);
  await Promise.all([rm(program, { force: true }), rm(dataDir, { recursive: true, force: true })]);
}, 30_000);
