import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { readOrCreateSecret } from './readOrCreateSecret.ts';
import { startServer } from './startServer.ts';

// Started by `npm start` or by the app's own launcher, both without a terminal: what happens goes to a file.
const { env } = process;
const host = env.HOST ?? '127.0.0.1';
if (!['127.0.0.1', 'localhost', '::1'].includes(host)) {
  console.error(`The stand-in backend serves this computer only, not ${host}.`);
  process.exit(1);
}

const dataDir = resolve(env.STANDIN_DATA ?? '.data/backend');
mkdirSync(dataDir, { recursive: true });
const logPath = join(dataDir, 'standin.log');
writeFileSync(logPath, '');
const writeLog = (line: string): void => appendFileSync(logPath, `${new Date().toISOString()} ${line}\n`);

const server = await startServer({
  dataDir,
  port: Number(env.PORT ?? 4317),
  control: env.STANDIN_CONTROL,
  adminPassword: env.ADMIN_PASSWORD,
  pace: Number(env.STANDIN_PACE ?? 1),
  secret: env.TOKEN_SECRET ?? (await readOrCreateSecret(dataDir)),
  log: ({ method, path, status, milliseconds }) => writeLog(`${method} ${path} ${status} ${milliseconds} ms`),
  report: (error) => {
    console.error(error);
    writeLog(error instanceof Error ? (error.stack ?? error.message) : String(error));
  },
});
writeLog(`Listening on ${server.url}`);

for (const signal of ['SIGTERM', 'SIGINT'] as const) {
  process.once(signal, () => void server.close().then(() => process.exit()));
}
