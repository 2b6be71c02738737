import { type IncomingMessage, request as requestHttp } from 'node:http';
import { request as requestHttps } from 'node:https';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream as NodeReadableStream } from 'node:stream/web';
import { PlainAgent, SystemAgent } from '../../platform/index.ts';
import { getErrorMessage } from '../../shared/node/getErrorMessage.ts';
import { ObstacleError } from '../../shared/obstacles.ts';
import { timeLimits } from './timeLimits.ts';

export interface HttpRequestInit extends RequestInit {
  /** For how long nothing may move before the connection counts as dead, in milliseconds. */
  silenceLimitMs?: number;
  /** Hears whenever a part of the body leaves, and for how many milliseconds the last ones may then do so unseen. */
  onMove?: (unseenMs: number) => void;
}

/** The part of `fetch` that the app's calls use. */
export type HttpFetch = (url: string, init?: HttpRequestInit) => Promise<Response>;

/** So much of a body may have left the app and still wait in the buffers of the system, in bytes. */
const bufferSize = 8 * 1024 * 1024;
/** In bytes a millisecond. */
const slowestLine = 50;
const mostRedirects = 20;

/**
 * `fetch` for slow lines. The built-in one gives up after five minutes even while an upload is moving; this one only
 * when nothing moves any more.
 */
export const fetchPatiently: HttpFetch = createPatientFetch(timeLimits.silence);

const plainAgent = new PlainAgent();
/** Each is ended by its function. */
const openRequests = new Set<() => void>();

/** Ends all that waits for an answer: the app closes, and nobody is left to hear it. */
export function hangUp(): void {
  for (const hang of openRequests) hang();
}

export function createPatientFetch(usualSilenceLimitMs: number, httpsAgent = new SystemAgent()): HttpFetch {
  const send = async (url: string, init: HttpRequestInit = {}, redirects = 0): Promise<Response> => {
    const { method = 'GET', headers, body, signal, redirect, silenceLimitMs = usualSilenceLimitMs, onMove } = init;
    signal?.throwIfAborted();
    // Only a Response can tell the type and the size of any kind of body.
    const packed = new Response(body);
    const content = body instanceof Blob ? body : await packed.blob();
    const sent = new Headers(headers);
    const type = packed.headers.get('content-type');
    if (type && !sent.has('content-type')) sent.set('content-type', type);
    if (method !== 'GET') sent.set('content-length', String(content.size));

    /** Another host learns nothing of the sign-in. What speaks no HTTPS may be a device of the seller's own network. */
    const follow = async (location: string): Promise<Response> => {
      const next = new URL(location, url);
      if (url.startsWith('https:') && next.protocol !== 'https:') throw new Error('The redirect is not encrypted.');
      if (next.origin !== new URL(url).origin) sent.delete('authorization');
      return send(next.href, { ...init, headers: sent }, redirects + 1);
    };

    const unseenTime = Math.min(content.size, bufferSize) / slowestLine;
    const leave = async function* (pieces: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
      for await (const piece of pieces) {
        onMove?.(unseenTime);
        yield piece;
      }
    };

    return new Promise((resolve, reject) => {
      const fail = (cause: unknown): void =>
        reject(signal?.aborted ? signal.reason : new ObstacleError('line', getErrorMessage(cause), { cause }));
      const timeout = Math.min(timeLimits.connection, silenceLimitMs);
      const options = { method, headers: Object.fromEntries(sent), signal: signal ?? undefined, timeout };
      const outgoing = url.startsWith('https:')
        ? requestHttps(url, { ...options, agent: httpsAgent })
        : requestHttp(url, { ...options, agent: plainAgent });
      // A request without a connection tells nothing yet.
      const hang = (): void => {
        const reason = new Error('The app is closing.');
        outgoing.destroy(reason);
        fail(reason);
      };
      openRequests.add(hang);
      outgoing.on('close', () => openRequests.delete(hang));
      outgoing.on('error', fail);
      signal?.addEventListener('abort', fail);
      outgoing.on('close', () => signal?.removeEventListener('abort', fail));
      outgoing.on('timeout', () => outgoing.destroy(new Error('The connection timed out.')));
      outgoing.on('socket', (socket) => {
        const allowSilence = (): void => void socket.setTimeout(silenceLimitMs + unseenTime);
        if (socket.connecting) socket.once('connect', allowSilence);
        else allowSilence();
      });
      outgoing.on('response', (incoming) => {
        const { statusCode = 0, headers: answered } = incoming;
        const target = statusCode >= 300 && statusCode < 400 && answered.location;
        if (statusCode > 599) {
          outgoing.destroy(new Error(`No server answers with ${statusCode}.`)); // a web filter
        } else if (target && (redirect === 'error' || redirects === mostRedirects)) {
          outgoing.destroy(new Error('The answer is a redirect.'));
        } else if (target && method === 'GET') {
          incoming.resume();
          resolve(follow(target));
        } else resolve(createResponse(incoming));
      });
      // oxlint-disable-next-line typescript/no-unnecessary-type-assertion -- the compiler knows two kinds of stream
      pipeline(Readable.fromWeb(content.stream() as NodeReadableStream), leave, outgoing).catch(fail);
    });
  };
  return (url, init) => send(url, init);
}

function createResponse(incoming: IncomingMessage): Response {
  const { statusCode: status = 0, statusMessage: statusText, headersDistinct } = incoming;
  const headers = new Headers();
  for (const [name, values = []] of Object.entries(headersDistinct)) {
    for (const value of values) headers.append(name, value);
  }
  const hasNoBody = status === 204 || status === 205 || status === 304;
  if (hasNoBody) incoming.resume();
  return new Response(hasNoBody ? null : (Readable.toWeb(incoming) as ReadableStream), { status, statusText, headers });
}
