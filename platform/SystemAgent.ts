import { once } from 'node:events';
import type { RequestOptions } from 'node:http';
import { Agent, type AgentOptions } from 'node:https';
import type { Duplex } from 'node:stream';
import { openProxyLine, readProxySettings } from './openProxyLine.ts';

type OnConnection = (error: null, line: Duplex) => void;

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

  constructor({ readSettings = readProxySettings, proxyPatience = 10_000, ...options }: SystemAgentOptions = {}) {
    super({ keepAlive: true, scheduling: 'lifo', timeout: 5000, ...options }); // as Node's own agent
    this.#readSettings = readSettings;
    this.#proxyPatience = proxyPatience;
  }

  override createConnection(options: RequestOptions, callback?: OnConnection): undefined {
    void this.#connect(options, callback);
  }

  async #connect(options: RequestOptions, callback?: OnConnection): Promise<void> {
    const line = await this.#connectThroughProxy(options).catch(() => undefined); // nothing was sent yet
    callback?.(null, line ?? super.createConnection(options)!);
  }

  async #connectThroughProxy(options: RequestOptions): Promise<Duplex | undefined> {
    const signal = AbortSignal.timeout(this.#proxyPatience);
    const socket = await openProxyLine(options.host!, options.port!, signal, await this.#readSettings());
    if (!socket) return undefined;
    try {
      const throughProxy: RequestOptions & { socket: Duplex } = { ...options, socket };
      const line = super.createConnection(throughProxy)!;
      await once(line, 'secureConnect', { signal });
      return line;
    } catch (error) {
      socket.destroy();
      throw error;
    }
  }
}
