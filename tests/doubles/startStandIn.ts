import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type RunningServer, type ServerOptions, startServer } from '../../server/startServer.ts';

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
  signUp: (name: string) => Promise<StandInUser>;
  stop: () => Promise<void>;
}

/** The stand-in backend in a folder of its own, which goes with it. Work ends at once. */
export async function startStandIn(options: Partial<ServerOptions> = {}): Promise<StandIn> {
  const dataDir = options.dataDir ?? (await mkdtemp(join(tmpdir(), 'tovira-standin-')));
  const server = await startServer({ pace: 0, ...options, dataDir });
  return {
    ...server,
    dataDir,
    signUp: async (username) => {
      const { body } = await request(server.url, 'POST', '/api/auth/register', { username, password: 'secret-1' });
      return signIn(server.url, body.token, body.refreshToken, body.session.userId);
    },
    stop: async () => {
      await server.close();
      await rm(dataDir, { recursive: true, force: true });
    },
  };
}

const signIn = (url: string, token: string, refreshToken: string, id: string): StandInUser => ({
  id,
  token,
  refreshToken,
  send: (method, path, body, headers) =>
    request(url, method, path, body, { authorization: `Bearer ${token}`, ...headers }),
});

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
  const bytes = Buffer.from(await answer.arrayBuffer());
  const isJson = answer.headers.get('content-type') === 'application/json';
  return {
    status: answer.status,
    headers: answer.headers,
    bytes,
    body: isJson ? JSON.parse(bytes.toString()) : null,
  };
}
