/*
 * Checks how the address of the backend is taken from the environment, and that
 * LocalBackendService runs a backend process when a loopback default applies. For the latter a
 * test writes a small script as the backend, adds the needed settings one by one, and reads from
 * the script's answer what environment it received. Each test has a temporary folder of its own,
 * which also takes the file with the token secret.
 */
import { mkdir, mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { DEFAULT_BACKEND_URL, resolveBackendUrl } from '../../../../main/cloud/backendUrl.ts';
import { LocalBackendService } from '../../../../main/cloud/LocalBackendService.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tovira-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test.each([
  [{}, DEFAULT_BACKEND_URL],
  [{ LENSMORA_BACKEND_URL: ' http://a.example/x// ', VANTELO_BACKEND_URL: 'http://b.example' }, 'http://a.example/x'],
  [{ LENSMORA_BACKEND_URL: '  ', VANTELO_BACKEND_URL: 'http://b.example/' }, 'http://b.example'],
])('the environment %o names %s', (env, url) => {
  expect(resolveBackendUrl(env)).toBe(url);
  expect(new LocalBackendService(folder, { env }).getAdminUrl()).toBe(`${url}/admin`);
});

/** Answers "/health" with what it was given, so that a test sees the environment that it runs in. */
const backendScript = `
  import { createServer } from 'node:http';
  const { HOST, PORT, DATABASE_URL, TOKEN_SECRET, ADMIN_PASSWORD } = process.env;
  const answer = { ok: true, HOST, PORT, DATABASE_URL, TOKEN_SECRET, ADMIN_PASSWORD };
  createServer((_request, response) => response.end(JSON.stringify(answer))).listen(process.env.TEST_PORT, HOST);
`;

test('a loopback default is served by a backend of our own, once it has what it needs', async () => {
  const entry = join(folder, 'server/dist/index.mjs');
  await mkdir(join(entry, '..'), { recursive: true });
  await writeFile(entry, backendScript);
  const port = await findFreePort();
  // The host is in capitals, as is part of the MySQL scheme below: neither may depend on case.
  const builtInUrl = `http://LOCALHOST:${port}`;
  const start = async (env: NodeJS.ProcessEnv): Promise<LocalBackendService> => {
    // The first candidate does not exist, so the service has to move on to the second.
    const service = new LocalBackendService(folder, { env, builtInUrl, entryCandidates: [`${entry}.missing`, entry] });
    await service.start();
    return service;
  };
  const env: NodeJS.ProcessEnv = { TEST_PORT: String(port) };
  // An address from the environment starts nothing, even if it equals the default, so the missing
  // database raises no error.
  await start({ LENSMORA_BACKEND_URL: builtInUrl });
  await expect(start(env)).rejects.toThrow('本地后端需要 LENSMORA_LOCAL_DATABASE_URL 指向隔离的 MySQL 数据库。');
  env.LENSMORA_LOCAL_DATABASE_URL = ' MySQL://localhost/test ';
  await expect(start(env)).rejects.toThrow('LENSMORA_ADMIN_PASSWORD');
  env.LENSMORA_ADMIN_PASSWORD = 'pass';

  const service = await start(env);
  try {
    const secretPath = join(folder, 'local-backend-secret.json');
    const { tokenSecret } = JSON.parse(await readFile(secretPath, 'utf8')) as { tokenSecret: string };
    expect(tokenSecret).toMatch(/^[\da-f]{64}$/);
    expect((await stat(secretPath)).mode & 0o777).toBe(0o600);
    // The fetch is not repeated, so start must not resolve before the backend answers. PORT stays
    // 4317 while the script listens on TEST_PORT.
    expect(await (await fetch(`${builtInUrl}/health`)).json()).toEqual({
      ok: true,
      HOST: '127.0.0.1',
      PORT: '4317',
      DATABASE_URL: 'MySQL://localhost/test',
      TOKEN_SECRET: tokenSecret,
      ADMIN_PASSWORD: 'pass',
    });
  } finally {
    service.stop();
  }
});

async function findFreePort(): Promise<number> {
  const server = createServer();
  // Port 0 lets the system choose. The server is closed before the number is returned, or the
  // backend could not listen there.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as { port: number };
  await new Promise((resolve) => server.close(resolve));
  return port;
}
