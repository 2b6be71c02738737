import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { adminRoutes } from './admin/adminRoutes.ts';
import type { Clock } from './Clock.ts';
import { createServices, type Services } from './createServices.ts';
import { createRequestListener, type ListenerOptions } from './http/createRequestListener.ts';
import { listRoutes } from './http/routes.ts';
import { openRoutes, signedInRoutes } from './endpoints.ts';
import { modelRenderers } from './drawing/modelRenderers.ts';
import type { Renderers } from './render/contract.ts';
import { createSigner } from './storage/createSigner.ts';
import { removeLeftovers } from './storage/removeLeftovers.ts';

export interface ServerOptions {
  /** Holds everything that the server keeps. */
  dataDir: string;
  /** A free one when absent. */
  port?: number;
  /** The key of all tokens and addresses; without one they end with this run. */
  secret?: string;
  /** 1 works at the pace of real models; with 0 work is done before the request for it is answered. */
  pace?: number;
  clock?: Clock;
  /** Opens the administration pages. */
  adminPassword?: string;
  /** What draws and writes in place of the AI models. */
  renderers?: Renderers;
  interfere?: ListenerOptions['interfere'];
  log?: ListenerOptions['log'];
  report?: (error: unknown) => void;
}

export interface RunningServer {
  url: string;
  services: Services;
  /** Ends when every answered change is on disk. */
  close: () => Promise<void>;
}

/** The stand-in for the vendor's backend, on this computer only. */
export async function startServer(options: ServerOptions): Promise<RunningServer> {
  const { dataDir, port = 0, secret = randomBytes(32).toString('hex'), pace = 1 } = options;
  const { clock = () => new Date(), adminPassword, interfere } = options;
  const { log = () => undefined, report = console.error } = options;

  let url = '';
  const services = await createServices({
    dataDir,
    secret,
    pace,
    clock,
    renderers: options.renderers ?? modelRenderers,
    report,
    getBaseUrl: () => url,
  });
  const { database, files, sessions, runner } = services;
  await removeLeftovers(database, files, clock);

  const administration = adminPassword ? adminRoutes(services, adminPassword, createSigner(secret, 'admin')) : {};
  const listener = createRequestListener({
    routes: [
      ...listRoutes({ ...openRoutes(services), ...administration }, false),
      ...listRoutes(signedInRoutes(services), true),
    ],
    authenticate: (token) => sessions.authenticate(token),
    saved: () => database.saved(),
    interfere,
    log,
    report,
  });

  const patience = {
    // A reused connection that closes at the wrong moment would cost a video order its only attempt.
    keepAliveTimeout: 120_000,
    // A large video takes longer than the usual five minutes on a slow line.
    requestTimeout: 0,
  };
  const server = createServer(patience, (request, response) => {
    response.setHeader('date', clock().toUTCString());
    void listener(request, response);
  });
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
  return { url, services, close };
}
