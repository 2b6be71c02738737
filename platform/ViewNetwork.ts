import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import type { Duplex } from 'node:stream';
import { openProxyLine, readProxySettings } from './openProxyLine.ts';

/** Opens a line to a host. */
export type OpenLine = (host: string, port: number) => Promise<Duplex>;

const proxyPatience = 10_000;

/** As the system's browsers do it. */
const openSystemLine: OpenLine = async (host, port) => {
  const settings = await readProxySettings().catch(() => '');
  const line = await openProxyLine(host, port, AbortSignal.timeout(proxyPatience), settings).catch(() => undefined);
  return line ?? connect({ host, port });
};

/**
 * The proxy through which the browser reaches a network, and nobody but the hosts that the page of an embedded view has
 * asked for: the browser calls its maker, whatever its switches say.
 */
export class ViewNetwork {
  readonly #openLine: OpenLine;
  readonly #targets = new Set<string>();
  #server: Server | undefined;

  constructor(openLine: OpenLine = openSystemLine) {
    this.#openLine = openLine;
  }

  /** As "127.0.0.1:8080". */
  async getAddress(): Promise<string> {
    if (!this.#server) {
      this.#server = createServer((request) => request.destroy());
      this.#server.on('connect', (request, socket) => {
        this.#connect(request, socket).catch(() => socket.destroy());
      });
      this.#server.listen(0, '127.0.0.1').unref();
    }
    if (!this.#server.listening) await once(this.#server, 'listening');
    return `127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  /** Lets requests for this address through. */
  allow(url: URL): void {
    this.#targets.add(`${url.hostname}:${url.port || 443}`);
  }

  /** For when the view has gone. */
  forget(): void {
    this.#targets.clear();
  }

  async #connect({ url: target = '' }: IncomingMessage, socket: Duplex): Promise<void> {
    if (!this.#targets.has(target)) return void socket.end('HTTP/1.1 403 Forbidden\r\n\r\n');
    const { hostname, port } = new URL(`https://${target}`);
    const line = await this.#openLine(hostname, Number(port || 443));
    line.on('error', () => socket.destroy()).on('close', () => socket.destroy());
    socket.on('error', () => line.destroy()).on('close', () => line.destroy());
    socket.write('HTTP/1.1 200 Connection established\r\n\r\n');
    socket.pipe(line).pipe(socket);
  }
}
