import { appendFileSync, existsSync, mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { claimInstance } from '../platform/claimInstance.ts';
import { renameWhenFree } from '../shared/node/whenFree.ts';
import { answerDrawingRequests } from './drawing/answerDrawingRequests.ts';
import { createProcessRenderers } from './drawing/createProcessRenderers.ts';
import { modelRenderers } from './drawing/modelRenderers.ts';
import { readOrCreateSecret } from './readOrCreateSecret.ts';
import { startServer } from './startServer.ts';
import { sha256 } from './storage/FileStore.ts';

const drawingArgument = 'draw';

if (process.argv[2] === drawingArgument) answerDrawingRequests(modelRenderers);
else await serve();

/** Started by `npm start` or by the app's own launcher, both without a terminal: what happens goes to a file. */
async function serve(): Promise<void> {
  const { env } = process;
  let close = (): Promise<void> => Promise.resolve();
  const end = (): void => void close().finally(() => process.exit());
  for (const signal of ['SIGTERM', 'SIGINT'] as const) process.once(signal, end);
  process.once('disconnect', end); // a parent that was killed can't end its children
  if ('connected' in process && !process.connected) end(); // it was killed before this program had loaded
  const host = env.HOST ?? '127.0.0.1';
  if (!['127.0.0.1', 'localhost', '::1'].includes(host)) {
    console.error(`The stand-in backend serves this computer only, not ${host}.`);
    process.exit(1);
  }
  // The app's launcher names a database by its address. None is opened, but each address gets data of its own.
  const databaseName = env.DATABASE_URL?.startsWith('mysql://') ? sha256(env.DATABASE_URL).slice(0, 16) : '';
  const usualFolder = fileURLToPath(new URL('../../.data/backend', import.meta.url)); // beside dist/, wherever it is run
  const dataDir = resolve(env.STANDIN_DATA ?? usualFolder, databaseName);
  // Waits for an earlier run to end, however long it is busy: two would overwrite each other's data.
  let isAlone = false;
  while (!isAlone) isAlone = await claimInstance(dataDir, () => false);
  const writeLog = await openLog(dataDir);
  if (databaseName) writeLog(`Data for the given database address is kept in ${dataDir}`);

  const server = await startServer({
    dataDir,
    port: Number(env.PORT ?? 4317),
    pace: Number(env.STANDIN_PACE ?? 1),
    adminPassword: env.ADMIN_PASSWORD,
    secret: env.TOKEN_SECRET ?? (await readOrCreateSecret(dataDir)),
    renderers: createProcessRenderers([fileURLToPath(import.meta.url), drawingArgument]),
    log: ({ method, path }, status, milliseconds) => writeLog(`${method} ${path} ${status} ${milliseconds} ms`),
    report: (error) => {
      console.error(error);
      writeLog(error instanceof Error ? (error.stack ?? error.message) : String(error));
    },
  });
  close = server.close;
  writeLog(`Listening on ${server.url}`);
  process.send?.(server.url); // whoever started it as a child waits for this
}

/** The log of the run before stays beside the new one. */
async function openLog(folder: string): Promise<(line: string) => void> {
  mkdirSync(folder, { recursive: true });
  const path = join(folder, 'standin.log');
  if (existsSync(path)) await renameWhenFree(path, join(folder, 'standin.previous.log'));
  return (line) => {
    try {
      appendFileSync(path, `${new Date().toISOString()} ${line}\n`);
    } catch {
      // On a full disk the requests are still answered.
    }
  };
}
