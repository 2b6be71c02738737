import { randomBytes, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { pipeline } from 'node:stream/promises';

/** Answers the requests for a private scheme. */
export type SchemeHandler = (request: Request) => Promise<Response>;

/** Bytes that nobody fetches belong to a page that has gone. */
const keptFor = 120_000;

/**
 * Carries what is too large for the DevTools pipe: the byte arrays of messages and the files of private schemes.
 * It listens on 127.0.0.1 and hangs up on everybody who doesn't know the key.
 */
export class LoopbackServer {
  readonly schemes = new Map<string, SchemeHandler>();
  readonly #origin: string;
  readonly #key = randomBytes(32).toString('hex');
  readonly #stored = new Map<string, Uint8Array>();
  #server: Server | undefined;

  constructor(origin: string) {
    this.#origin = origin;
  }

  /** The address under which everything lies; it ends with the key. */
  async getAddress(): Promise<string> {
    if (!this.#server) {
      this.#server = createServer((request, response) => {
        this.#answer(request, response).catch(() => response.destroy());
      });
      this.#server.keepAliveTimeout = 0; // a connection that closes just now would lose a request
      this.#server.listen(0, '127.0.0.1').unref();
    }
    if (!this.#server.listening) await once(this.#server, 'listening');
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}/${this.#key}/`;
  }

  /** Keeps the bytes until the page fetches them. */
  put(bytes: Uint8Array): string {
    const id = randomUUID().replaceAll('-', '');
    this.#store(id, bytes);
    return id;
  }

  take(id: string): Uint8Array | undefined {
    const bytes = this.#stored.get(id);
    this.#stored.delete(id);
    return bytes;
  }

  close(): void {
    this.#server?.close();
    this.#server?.closeAllConnections();
  }

  #store(id: string, bytes: Uint8Array): void {
    this.#stored.set(id, bytes);
    setTimeout(() => this.#stored.delete(id), keptFor).unref();
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const [, key, id = '', name = '', ...rest] = (request.url ?? '').split('/');
    if (key !== this.#key || (request.headers.origin ?? this.#origin) !== this.#origin) {
      request.socket.destroy();
      return;
    }
    const scheme = id === 'scheme' ? this.schemes.get(name) : undefined;
    if (scheme) {
      await this.#stream(await scheme(createSchemeRequest(request, `${name}://${rest.join('/')}`)), response);
      return;
    }
    const headers = { 'Access-Control-Allow-Origin': this.#origin, 'Cache-Control': 'no-store' };
    if (request.method === 'POST') {
      this.#store(id, await readBody(request));
      response.writeHead(204, headers).end();
    } else {
      const bytes = this.take(id);
      response.writeHead(bytes ? 200 : 404, headers).end(bytes);
    }
  }

  async #stream(answer: Response, response: ServerResponse): Promise<void> {
    response.writeHead(answer.status, Object.fromEntries(answer.headers));
    if (answer.body) await pipeline(answer.body, response);
    else response.end();
  }
}

function createSchemeRequest({ method, headers }: IncomingMessage, url: string): Request {
  return new Request(url, { method: method ?? 'GET', headers: headers.range ? { Range: headers.range } : {} });
}

async function readBody(request: IncomingMessage): Promise<Uint8Array> {
  const bytes = new Uint8Array(Number(request.headers['content-length'] ?? 0));
  let length = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    bytes.set(chunk, length);
    length += chunk.length;
  }
  return bytes;
}
