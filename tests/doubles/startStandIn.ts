/*
 * Starts the real server in-process with quick renderers, a movable clock and switchable faults,
 * and gives tests users who talk to it over HTTP. The clock, the faults and the request list are
 * shared between the server and the control object, so what a test sets there acts on the running
 * server. Users come from signUp or signIn, and their send adds the token to each call.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type RunningServer, type ServerOptions, startServer } from '../../server/startServer.ts';
import { createControl, type RequestLogEntry, type StandInControl } from './createControl.ts';
import { Faults } from './Faults.ts';
import { MovableClock } from './MovableClock.ts';
import { plainRenderers } from './plainRenderers.ts';

export interface StandInAnswer {
  status: number;
  headers: Headers;
  bytes: Buffer;
  /** The body as JSON; null for anything else. */
  // oxlint-disable-next-line typescript/no-explicit-any -- tests look into answers of every shape
  body: any;
}

export interface StandInUser {
  id: string;
  token: string;
  refreshToken: string;
  /** `body` is sent as JSON unless it is a form. */
  send: (method: string, path: string, body?: unknown, headers?: Record<string, string>) => Promise<StandInAnswer>;
}

export interface StandIn extends RunningServer {
  dataDir: string;
  control: StandInControl;
  signUp: (name: string) => Promise<StandInUser>;
  signIn: (name: string) => Promise<StandInUser>;
  stop: () => Promise<void>;
}

/** The stand-in backend in a folder of its own, which goes with it. Work ends at once, in plain small pictures. */
export async function startStandIn(options: Partial<ServerOptions> = {}): Promise<StandIn> {
  const dataDir = options.dataDir ?? (await mkdtemp(join(tmpdir(), 'tovira-standin-')));
  const clock = new MovableClock(options.clock ?? (() => new Date()));
  const faults = new Faults();
  const requests: RequestLogEntry[] = [];
  // The order of the spread matters: callers may replace pace and renderers, but not the clock,
  // faults or log below it. A caller's clock still counts, as the movable clock wraps it.
  const server = await startServer({
    pace: 0,
    renderers: plainRenderers,
    ...options,
    dataDir,
    clock: clock.now,
    interfere: faults.interfere,
    log: (call, status) => {
      const { method, path, userId } = call;
      // Control holds this same array, so entries must be pushed and the array never replaced.
      requests.push({ method, path, userId, idempotencyKey: call.header('idempotency-key'), status });
    },
  });
  const enter = async (action: string, username: string): Promise<StandInUser> => {
    // Both ways in share one password. A refused sign-in has no session to read, so this helper
    // throws; tests of refusals should call request directly.
    const { body } = await request(server.url, 'POST', `/api/auth/${action}`, { username, password: 'secret-1' });
    const { token, refreshToken, session } = body;
    // Headers given by the caller come last and can replace the authorization.
    const send: StandInUser['send'] = (method, path, content, headers) =>
      request(server.url, method, path, content, { authorization: `Bearer ${token}`, ...headers });
    return { id: session.userId, token, refreshToken, send };
  };
  return {
    ...server,
    dataDir,
    control: createControl({ services: server.services, faults, requests, clock }),
    signUp: (name) => enter('register', name),
    signIn: (name) => enter('login', name),
    // Deletes the data folder even when the caller supplied it. Use the server's own close to keep
    // the data for a restart.
    stop: async () => {
      await server.close();
      await rm(dataDir, { recursive: true, force: true });
    },
  };
}

export async function request(
  url: string,
  method: string,
  path: string,
  body?: unknown,
  headers: Record<string, string> = {},
): Promise<StandInAnswer> {
  const isForm = body instanceof FormData;
  const answer = await fetch(url + path, {
    method,
    headers: isForm || body === undefined ? headers : { 'content-type': 'application/json', ...headers },
    body: isForm || body === undefined ? body : JSON.stringify(body),
  });
  // A response body can be read only once, so the JSON is parsed from these bytes.
  const bytes = Buffer.from(await answer.arrayBuffer());
  // The match is exact: a content type with a charset added would leave body null.
  const isJson = answer.headers.get('content-type') === 'application/json';
  return {
    status: answer.status,
    headers: answer.headers,
    bytes,
    body: isJson ? JSON.parse(bytes.toString()) : null,
  };
}
