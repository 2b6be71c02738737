import { createReadStream } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { setTimeout as pause } from 'node:timers/promises';
import type { FaultAction } from '../control/Faults.ts';
import { Call } from './Call.ts';
import { HttpError, notFound } from './HttpError.ts';
import { Reply } from './Reply.ts';
import { matchPath, type Route } from './routes.ts';
import { spoilReply } from './spoilReply.ts';

export interface RequestLogEntry {
  method: string;
  path: string;
  userId: string;
  idempotencyKey: string;
  /** 0 for a connection that was cut. */
  status: number;
  milliseconds: number;
}

export interface ListenerOptions {
  routes: Route[];
  authenticate: (accessToken: string) => string | undefined;
  /** Completes when nothing that an answer tells can be lost any more. */
  saved: () => Promise<void>;
  takeFault: (method: string, path: string, userId: string) => FaultAction;
  log: (entry: RequestLogEntry) => void;
  report: (error: unknown) => void;
}

/** The road of every request: who may ask, the endpoint, the write to disk, the answer. */
export function createRequestListener(options: ListenerOptions) {
  const answer = async (call: Call, response: ServerResponse): Promise<void> => {
    requireOwnPage(call);
    const route = findRoute(options.routes, call);
    if (route.needsUser) call.userId = authenticate(call, options.authenticate);
    const fault = options.takeFault(call.method, call.path, call.userId);
    if (fault.hang) return;
    if (fault.drop === 'before') return void response.destroy();
    if (fault.status) return send(response, Reply.json(fault.body ?? {}, fault.status, fault.headers));

    const result = await route.handle(call);
    await options.saved();
    const reply = result instanceof Reply ? result : Reply.json(result);
    if (fault.delayMs) await pause(fault.delayMs);
    if (fault.drop === 'after') return void response.destroy();
    await call.skipRest();
    await send(response, fault.patch || fault.bytes ? await spoilReply(reply, fault) : reply, fault.drop === 'middle');
  };

  const refuse = async (call: Call, response: ServerResponse, error: unknown): Promise<void> => {
    if (error instanceof HttpError) {
      const { headers, members } = error.details;
      if (error.cause) options.report(error.cause);
      await call.skipRest();
      return send(response, Reply.json({ message: error.message, ...members }, error.status, headers));
    }
    options.report(error);
    // Any refusal of a refresh signs the user out, while a lost connection leaves the session alone.
    if (response.headersSent || call.path === '/api/auth/refresh') return void response.destroy();
    await send(response, Reply.json({ message: '云端服务暂时不可用，请稍后重试。' }, 500));
  };

  return async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const started = performance.now();
    const call = new Call(request);
    response.once('close', () => {
      options.log({
        method: call.method,
        path: call.path,
        userId: call.userId,
        idempotencyKey: call.header('idempotency-key'),
        status: response.writableFinished ? response.statusCode : 0,
        milliseconds: Math.round(performance.now() - started),
      });
    });
    try {
      await answer(call, response);
    } catch (error) {
      await refuse(call, response, error).catch(() => response.destroy());
    }
  };
}

/** Pages of the web can reach this computer's ports too, under names of their own. */
function requireOwnPage(call: Call): void {
  const host = call.header('host');
  const isLoopback = /^(127\.0\.0\.1|localhost|\[::1\])(:\d+)?$/.test(host);
  const origin = call.request.headers.origin;
  const isForeign = origin !== undefined && origin !== `http://${host}`;
  if (!isLoopback || isForeign) throw new HttpError(403, '不接受来自其他网页的请求。');
}

function findRoute(routes: Route[], call: Call): Route {
  for (const route of routes) {
    const parts = route.method === call.method ? matchPath(route.segments, call.path) : null;
    if (parts) {
      call.parts = parts.map(decodePart);
      return route;
    }
  }
  throw notFound();
}

function decodePart(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    throw notFound();
  }
}

function authenticate(call: Call, findUser: ListenerOptions['authenticate']): string {
  const [, token = ''] = /^Bearer (.+)$/.exec(call.header('authorization')) ?? [];
  const userId = findUser(token);
  if (!userId) throw new HttpError(401, '登录已过期，请重新登录。');
  return userId;
}

async function send(response: ServerResponse, { status, headers, body }: Reply, isCut = false): Promise<void> {
  const length = typeof body === 'string' ? (await stat(body)).size : body.length;
  response.writeHead(status, { ...headers, 'content-length': length, 'cache-control': 'no-store' });
  if (isCut) {
    const bytes = typeof body === 'string' ? await readFile(body) : body;
    response.write(bytes.subarray(0, length / 2), () => response.destroy());
  } else if (typeof body === 'string') {
    await pipeline(createReadStream(body), response);
  } else {
    response.end(body);
  }
}
