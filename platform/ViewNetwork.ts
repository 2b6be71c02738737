import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { openLine } from './openLine.ts';
import { openProxyLine, readProxySettings } from './openProxyLine.ts';

export type LineOpener = (host: string, port: number) => Promise<Duplex>;

const patience = 10_000;

/** As the system's browsers do it. */
const openSystemLine: LineOpener = async (host, port) => {
  const settings = await readProxySettings().catch(() => '');
  const line = await openProxyLine(host, port, AbortSignal.timeout(patience), settings).catch(() => undefined);
  return line ?? openLine({ host, port, patience });
};

/**
 * The proxy through which the browser reaches a network, and nobody but the hosts that the page of an embedded view has
 * asked for: the browser calls its maker, whatever its switches say.
 */
export class ViewNetwork {
  readonly #open: LineOpener;
  readonly #targets = new Set<string>();
  #server: Server | undefined;

  constructor(open: LineOpener = openSystemLine) {
    this.#open = open;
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
    const line = await this.#open(hostname, Number(port || 443));
    line.on('error', () => socket.destroy()).on('close', () => socket.destroy());
    socket.on('error', () => line.destroy()).on('close', () => line.destroy());
    socket.write('HTTP/1.1 200 Connection established\r\n\r\n');
    socket.pipe(line).pipe(socket);
  }
}
