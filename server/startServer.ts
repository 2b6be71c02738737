import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdir } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { accountRoutes, signInRoutes } from './accounts/accountRoutes.ts';
import { Accounts } from './accounts/Accounts.ts';
import { Sessions } from './accounts/Sessions.ts';
import { Catalogue } from './catalogue/Catalogue.ts';
import { catalogueRoutes } from './catalogue/catalogueRoutes.ts';
import { type Clock, MovableClock } from './Clock.ts';
import { createControl } from './control/createControl.ts';
import { Faults } from './control/Faults.ts';
import type { StandInControl } from './control/StandInControl.ts';
import { Credits } from './credits/Credits.ts';
import { walletRoutes } from './credits/walletRoutes.ts';
import { createRequestListener, type RequestLogEntry } from './http/createRequestListener.ts';
import { listRoutes } from './http/routes.ts';
import { createJobDrawing } from './jobs/createJobDrawing.ts';
import { JobRunner } from './jobs/JobRunner.ts';
import { jobRoutes } from './jobs/jobRoutes.ts';
import { Jobs } from './jobs/Jobs.ts';
import type { Renderers } from './render/contract.ts';
import { plainRenderers } from './plainRenderers.ts';
import type { Services } from './Services.ts';
import { Assets } from './storage/Assets.ts';
import { createSigner } from './storage/createSigner.ts';
import { Database } from './storage/Database.ts';
import { fileRoutes } from './storage/fileRoutes.ts';
import { FileStore } from './storage/FileStore.ts';

export interface ServerOptions {
  /** Holds everything that the server keeps. */
  dataDir: string;
  /** A free one when absent. */
  port?: number;
  /** Key of all tokens and addresses; without one they end with this run. */
  secret?: string;
  /** 1 works at the pace of real models, 0 finishes work before the request for it is answered. */
  pace?: number;
  clock?: Clock;
  renderers?: Partial<Renderers>;
  log?: (entry: RequestLogEntry) => void;
  report?: (error: unknown) => void;
}

export interface RunningServer {
  url: string;
  control: StandInControl;
  /** Ends when every answered change is on disk. */
  close: () => Promise<void>;
}

/** The stand-in for the vendor's backend, on this computer only. */
export async function startServer(options: ServerOptions): Promise<RunningServer> {
  const { dataDir, port = 0, secret = randomBytes(32).toString('hex'), pace = 1 } = options;
  const { clock: realClock = () => new Date(), log = () => undefined, report = console.error } = options;
  const movableClock = new MovableClock(realClock);
  const clock = movableClock.now;

  await mkdir(dataDir, { recursive: true });
  const database = await Database.open(join(dataDir, 'standin.sqlite'));
  const files = new FileStore(join(dataDir, 'files'));
  let url = '';
  const assets = new Assets(database, files, createSigner(secret, 'files'), clock, () => url);
  const credits = new Credits(database, clock);
  const sessions = new Sessions(database, createSigner(secret, 'tokens'), clock);
  const jobs = new Jobs(database, credits, clock);
  const renderers = { ...plainRenderers, ...options.renderers };
  const draw = createJobDrawing(assets, files, renderers);
  const runner = new JobRunner({ jobs, files, draw, pace, report });
  const services: Services = {
    clock,
    database,
    files,
    assets,
    accounts: new Accounts(database, sessions, credits, clock),
    credits,
    catalogue: new Catalogue(),
    jobs,
    runner,
    renderers,
    switches: { cosEnabled: true, libraryEnabled: true },
  };

  const faults = new Faults();
  const requests: RequestLogEntry[] = [];
  const control = createControl({ services, sessions, faults, requests, clock: movableClock });
  const listener = createRequestListener({
    routes: [
      ...listRoutes({ 'GET /health': () => ({ ok: true, service: 'tovira-standin' }) }, false),
      ...listRoutes({ ...signInRoutes(services), ...fileRoutes(services) }, false),
      ...listRoutes(
        {
          ...accountRoutes(services),
          ...catalogueRoutes(services),
          ...jobRoutes(services),
          ...walletRoutes(services),
        },
        true,
      ),
    ],
    authenticate: (token) => sessions.authenticate(token),
    saved: () => database.saved(),
    takeFault: (method, path, userId) => faults.take(method, path, userId),
    log: (entry) => {
      requests.push(entry);
      log(entry);
    },
    report,
  });

  // A reused connection that closes at the wrong moment would cost a video order its only attempt.
  const server = createServer({ keepAliveTimeout: 120_000 }, (request, response) => void listener(request, response));
  server.listen(port, '127.0.0.1');
  await once(server, 'listening');
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  runner.resume();

  const close = async (): Promise<void> => {
    server.close();
    server.closeAllConnections();
    await runner.close();
    await database.saved();
  };
  return { url, control, close };
}
