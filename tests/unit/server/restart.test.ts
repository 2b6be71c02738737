import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { build } from 'rolldown';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { request } from '../../doubles/startStandIn.ts';

const program = resolve('.cache', `standin-${process.pid}.mjs`); // its packages are found from here
let dataDir: string;
const children: ChildProcess[] = [];

beforeAll(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'tovira-standin-'));
  const output = { file: program, format: 'esm', codeSplitting: false } as const;
  await build({ input: 'server/main.ts', platform: 'node', external: ['sharp'], output });
});
afterAll(async () => {
  for (const child of children) child.kill('SIGKILL');
  await Promise.all([rm(program, { force: true }), rm(dataDir, { recursive: true, force: true })]);
});

async function start(pace: number): Promise<{ url: string; child: ChildProcess }> {
  const env = { ...process.env, PORT: '0', STANDIN_DATA: dataDir, STANDIN_PACE: String(pace) };
  const child = spawn(process.execPath, [program], { env, stdio: 'ignore' });
  children.push(child);
  let url: string | undefined;
  while (!url && child.exitCode === null) {
    await pause(10);
    const log = await readFile(join(dataDir, 'standin.log'), 'utf8').catch(() => '');
    url = /Listening on (\S+)/.exec(log)?.[1];
  }
  return { url: url ?? '', child };
}

test('a series under way when the server is killed is finished by the next run and paid once', async () => {
  const before = await start(0.1);
  const credentials = { username: 'seller', password: 'secret-1' };
  const { body: session } = await request(before.url, 'POST', '/api/auth/register', credentials);
  const headers = { authorization: `Bearer ${session.token}`, 'idempotency-key': 'series' };
  const form = new FormData();
  const order = {
    modelId: 'doubao-seedream-4',
    capability: 'text_to_image_batch',
    prompt: '一瓶香水',
    aspectRatio: '1:1',
    sizePresetId: '1k',
    outputFormat: 'jpeg',
    outputCount: 3,
  };
  form.set('request', JSON.stringify(order));
  const path = '/api/generation/image-jobs';
  const { id } = (await request(before.url, 'POST', path, form, headers)).body;
  const read = async (url: string) => (await request(url, 'GET', `${path}/${id}`, undefined, headers)).body;
  let job = await read(before.url);
  while (job.artifacts.length === 0) job = await read(before.url);
  expect(job.status).toBe('running');
  before.child.kill('SIGKILL');
  await once(before.child, 'exit');
  await rm(join(dataDir, 'standin.log'));

  const after = await start(0);
  const finished = await read(after.url);
  expect(finished).toMatchObject({ status: 'completed', chargedPoints: 12 });
  expect(finished.artifacts).toHaveLength(3);
  expect(finished.artifacts[0]).toEqual(job.artifacts[0]);
  const { wallet } = (await request(after.url, 'GET', '/api/wallet', undefined, headers)).body;
  expect(wallet).toMatchObject({ totalUsedPoints: 12, reservedPoints: 0 });

  after.child.kill('SIGTERM');
  expect(await once(after.child, 'exit')).toEqual([0, null]);
}, 30_000);
