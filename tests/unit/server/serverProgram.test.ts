/*
 * Runs the bundled server as a child process and checks how it ends and what it survives. Each
 * test makes a data folder, starts the server on it and finally cuts the channel between parent
 * and child, upon which the server must exit by itself. The folders are collected and removed
 * after the last test.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { build } from 'rolldown';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { claimInstance } from '../../../platform/claimInstance.ts';

const program = resolve('.cache', `server-${process.pid}.mjs`); // its packages are found from here
const folders: string[] = [];

beforeAll(async () => {
  const output = { file: program, format: 'esm', codeSplitting: false } as const;
  await build({ input: 'server/main.ts', platform: 'node', external: ['sharp'], output });
});
afterAll(() => Promise.all([program, ...folders].map((path) => rm(path, { force: true, recursive: true }))));

async function createFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'tovira-server-'));
  folders.push(folder);
  return folder;
}

/**
 * Port 0 lets the system pick a free one, so runs side by side do not collide; the address comes
 * back as a message.
 */
const start = (dataDir: string): ChildProcess =>
  fork(program, { env: { ...process.env, STANDIN_DATA: dataDir, PORT: '0' } });

/** As its parent's end does. Answers the exit code and signal. */
function end(server: ChildProcess): Promise<unknown[]> {
  // Listens before disconnecting, so that the exit can not be missed.
  const ended = once(server, 'exit');
  server.disconnect();
  return ended;
}

test('a server that waits for its data ends with whoever started it', async () => {
  const dataDir = await createFolder();
  // The test holds the folder itself. The callback runs when the server asks for it, and by
  // answering false the test keeps it, so the server is left waiting.
  const asked = new Promise<void>((done) => {
    void claimInstance(dataDir, () => {
      done();
      return false;
    });
  });
  const server = start(dataDir);
  await asked;
  // Code 0 and no signal: the server left by itself and was not killed.
  expect(await end(server)).toEqual([0, null]);
});

test('a log that can not be written and a leftover that can not be removed stop no server', async () => {
  const dataDir = await createFolder();
  await mkdir(join(dataDir, 'files/held'), { recursive: true });
  const server = start(dataDir);
  const [url] = (await once(server, 'message')) as [string];
  await rm(join(dataDir, 'standin.log'));
  // A folder in the place of the log makes every write to it fail.
  await mkdir(join(dataDir, 'standin.log'));
  // The second request shows that the server outlived the first one.
  for (let request = 0; request < 2; request++) expect((await fetch(`${url}/health`)).status).toBe(200);
  expect(await end(server)).toEqual([0, null]);
});
