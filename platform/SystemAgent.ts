import { once } from 'node:events';
import { Agent as HttpAgent, type RequestOptions } from 'node:http';
import { Agent, type AgentOptions } from 'node:https';
import type { Duplex } from 'node:stream';
import { openLine } from './openLine.ts';
import { openProxyLine, readProxySettings } from './openProxyLine.ts';

type OnConnection = (error: Error | null, line: Duplex) => void;

/** In milliseconds. */
const patience = 10_000;
/** As Node's own agents. */
const usualOptions = { keepAlive: true, scheduling: 'lifo', timeout: 5000 } as const;

const openDirectLine = ({ host, port, lookup }: RequestOptions): Promise<Duplex> =>
  openLine({ host: host!, port: Number(port), patience, lookup });

async function handOver(connection: Promise<Duplex>, callback: OnConnection = () => {}): Promise<void> {
  try {
    callback(null, await connection);
  } catch (error) {
    callback(error as Error, undefined as never);
  }
}

/** For what is not encrypted, and so on this computer or near it. */
export class PlainAgent extends HttpAgent {
  constructor() {
    super(usualOptions);
  }

  override createConnection(options: RequestOptions, callback?: OnConnection): undefined {
    void handOver(openDirectLine(options), callback);
  }
}

export interface SystemAgentOptions extends AgentOptions {
  readSettings?: () => Promise<string>;
  /** How long a proxy may take to lead to a host, in milliseconds. */
  proxyPatience?: number;
}

/**
 * Makes HTTPS connections as the system's browsers do, through the proxy that is set at that moment. One that was left
 * behind and leads nowhere is passed by.
 */
export class SystemAgent extends Agent {
  readonly #readSettings: () => Promise<string>;
  readonly #proxyPatience: number;

  constructor({ readSettings = readProxySettings, proxyPatience = patience, ...options }: SystemAgentOptions = {}) {
    super({ ...usualOptions, ...options });
    this.#readSettings = readSettings;
    this.#proxyPatience = proxyPatience;
  }

  override createConnection(options: RequestOptions, callback?: OnConnection): undefined {
    void handOver(this.#connect(options), callback);
  }

  async #connect(options: RequestOptions): Promise<Duplex> {
    const line = await this.#connectThroughProxy(options).catch(() => undefined); // nothing was sent yet
    return line ?? this.#encrypt(options, await openDirectLine(options));
  }

  #encrypt(options: RequestOptions, socket: Duplex): Duplex {
    const throughSocket: RequestOptions & { socket: Duplex } = { ...options, socket };
    return super.createConnection(throughSocket)!;
  }

  async #connectThroughProxy(options: RequestOptions): Promise<Duplex | undefined> {
    const signal = AbortSignal.timeout(this.#proxyPatience);
    const socket = await openProxyLine(options.host!, options.port!, signal, await this.#readSettings());
    if (!socket) return undefined;
    try {
      const line = this.#encrypt(options, socket);
      await once(line, 'secureConnect', { signal });
      return line;
    } catch (error) {
      socket.destroy();
      throw error;
    }
  }
}
