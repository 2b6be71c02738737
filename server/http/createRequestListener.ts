import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { Call } from './Call.ts';
import { HttpError, notFound } from './HttpError.ts';
import { Reply } from './Reply.ts';
import { matchPath, type Route } from './routes.ts';

export interface ListenerOptions {
  routes: Route[];
  authenticate: (accessToken: string) => string | undefined;
  /** Completes when nothing that an answer tells can be lost any more. */
  saved: () => Promise<void>;
  interfere?: Interference;
  /** The status is 0 without an answer. */
  log: (call: Call, status: number, milliseconds: number) => void;
  report: (error: unknown) => void;
}

/** "cut" ends the connection without an answer. */
type Outcome = Reply | 'cut';

/** Stands between a request and its answer, which `work` makes: tests let things go wrong there. */
export type Interference = (call: Call, response: ServerResponse, work: () => Promise<Reply>) => Promise<Outcome>;

/** The road of every request: who may ask, the endpoint, the write to disk, the answer. */
export function createRequestListener(options: ListenerOptions) {
  const answer = async (call: Call, response: ServerResponse): Promise<Outcome> => {
    requireOwnPage(call);
    const route = findRoute(options.routes, call);
    if (route.needsUser) call.userId = authenticate(call, options.authenticate);
    const work = async (): Promise<Reply> => {
      const result = await route.handle(call);
      await options.saved();
      return result instanceof Reply ? result : Reply.json(result);
    };
    return options.interfere ? options.interfere(call, response, work) : work();
  };

  const refuse = (call: Call, error: unknown): Outcome => {
    if (error instanceof HttpError) {
      const { headers, members } = error.details;
      if (error.cause) options.report(error.cause);
      return Reply.json({ message: error.message, ...members }, error.status, headers);
    }
    options.report(error);
    // Any refusal of a refresh signs the user out, while a lost connection leaves the session alone.
    if (call.path === '/api/auth/refresh') return 'cut';
    return Reply.json({ message: '云端服务暂时不可用，请稍后重试。' }, 500);
  };

  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const started = performance.now();
    const call = new Call(request);
    const outcome = await answer(call, response).catch((error: unknown) =>
      response.destroyed ? 'cut' : refuse(call, error),
    );
    options.log(call, outcome === 'cut' ? 0 : outcome.status, Math.round(performance.now() - started));
    if (outcome === 'cut') response.destroy();
    // Whoever hangs up while the answer is on its way has no use for an error.
    else await send(call, response, outcome).catch(() => response.destroy());
  };
}

/** Pages of the web can reach this computer's ports too, under names of their own. */
function requireOwnPage(call: Call): void {
  const host = call.header('host');
  const isLoopback = /^(127\.0\.0\.1|localhost|\[::1\])(:\d+)?$/.test(host);
  const { origin } = call.request.headers;
  const isForeign = origin !== undefined && origin !== `http://${host}`;
  if (!isLoopback || isForeign) throw new HttpError(403, '不接受来自其他网页的请求。');
}

function findRoute(routes: Route[], call: Call): Route {
  for (const route of routes) {
    const parts = route.method === call.method ? matchPath(route.pattern, call.path) : null;
    if (parts) {
      call.parts = parts;
      return route;
    }
  }
  throw notFound();
}

function authenticate(call: Call, findUser: ListenerOptions['authenticate']): string {
  const [, token = ''] = /^Bearer (.+)$/.exec(call.header('authorization')) ?? [];
  const userId = findUser(token);
  if (!userId) throw new HttpError(401, '登录已过期，请重新登录。');
  return userId;
}

async function send(call: Call, response: ServerResponse, { status, headers, body }: Reply): Promise<void> {
  await call.skipRest();
  const length = typeof body === 'string' ? (await stat(body)).size : body.length;
  const start = status === 200 ? findStart(call, headers, length) : 0;
  const range = start > 0 && { 'content-range': `bytes ${start}-${length - 1}/${length}` };
  const type = { 'content-length': length - start, 'cache-control': 'no-store', ...headers, ...range };
  response.writeHead(range ? 206 : status, type);
  if (typeof body === 'string') await pipeline(createReadStream(body, { start }), response);
  else response.end(body);
}

/** Where the client, which has the beginning of this very file, wants to go on. */
function findStart(call: Call, { etag }: Record<string, string>, length: number): number {
  const start = Number(/^bytes=(\d+)-$/.exec(call.header('range'))?.[1]);
  return etag && call.header('if-range') === etag && start < length ? start : 0;
}
