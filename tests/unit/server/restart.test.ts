/*
 * Kills a real server process in the middle of a paid job and checks that the next process
 * completes it. The server is bundled once, then forked twice on the same data folder, which is
 * all that the two runs share. The first run is started so that it can not get past the first
 * picture, which makes the moment of the kill certain.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { build } from 'rolldown';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { request } from '../../doubles/startStandIn.ts';

const program = resolve('.cache', `standin-${process.pid}.mjs`); // its packages are found from here
let dataDir: string;
let child: ChildProcess;

beforeAll(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'tovira-standin-'));
  const input = join(import.meta.dirname, 'standInProgram.ts');
  // One file without split chunks, so that cleaning up means removing a single path.
  const output = { file: program, format: 'esm', codeSplitting: false } as const;
  await build({ input, platform: 'node', external: ['sharp'], output });
});
afterAll(async () => {
  // The server has to be gone before its data folder is removed.
  child.kill('SIGKILL');
  await Promise.all([rm(program, { force: true }), rm(dataDir, { recursive: true, force: true })]);
});

/** Answers the address. A stuck server finishes the first picture of a series only. */
async function start(isStuck = false): Promise<string> {
  // Any second argument makes the program stuck, so a normal run must pass none at all.
  child = fork(program, [dataDir, ...(isStuck ? ['stuck'] : [])]);
  // The program sends its address once it has started, so nobody calls a server that is not
  // listening yet.
  const [url] = (await once(child, 'message')) as [string];
  return url;
}

test('a series under way when the server is killed is finished by the next run and paid once', async () => {
  let url = await start(true);
  const credentials = { username: 'seller', password: 'secret-1' };
  const { token } = (await request(url, 'POST', '/api/auth/register', credentials)).body;
  const headers = { authorization: `Bearer ${token}`, 'idempotency-key': 'series' };
  const form = new FormData();
  const size = { aspectRatio: '1:1', sizePresetId: '1k', outputFormat: 'jpeg', outputCount: 3 };
  const order = { modelId: 'doubao-seedream-4', capability: 'text_to_image_batch', prompt: '香水', ...size };
  form.set('request', JSON.stringify(order));
  const path = '/api/generation/image-jobs';
  const { id } = (await request(url, 'POST', path, form, headers)).body;
  const read = async () => (await request(url, 'GET', `${path}/${id}`, undefined, headers)).body;
  let job = await read();
  // Ends after the first picture; the other two never resolve in a stuck run, so the job is sure
  // to be running still.
  while (job.artifacts.length === 0) job = await read();
  expect(job.status).toBe('running');
  child.kill('SIGKILL');
  // Waits for the process to be gone, so that two servers do not meet on one folder.
  await once(child, 'exit');

  // The address is new, but the token and the job id of the first run are used again and must
  // still hold.
  url = await start();
  const finished = await read();
  // Three pictures at 4 points each; paying again for the first one would give 16.
  expect(finished).toMatchObject({ status: 'completed', chargedPoints: 12 });
  expect(finished.artifacts).toHaveLength(3);
  // The picture made before the kill is kept, not painted again.
  expect(finished.artifacts[0]).toEqual(job.artifacts[0]);
  const { wallet } = (await request(url, 'GET', '/api/wallet', undefined, headers)).body;
  expect(wallet).toMatchObject({ totalUsedPoints: 12, reservedPoints: 0 });
}, 30_000);
