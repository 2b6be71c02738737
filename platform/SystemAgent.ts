import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import { Agent, type AgentOptions, type RequestOptions } from 'node:https';
import type { Duplex } from 'node:stream';
import { promisify } from 'node:util';
import { chooseProxy } from './chooseProxy.ts';

const run = promisify(execFile);
const settingsKey = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';

async function readWindowsSettings(): Promise<string> {
  if (process.platform !== 'win32') return '';
  return (await run('reg.exe', ['query', settingsKey], { windowsHide: true, timeout: 2000 })).stdout;
}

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
  #reading: Promise<string> | undefined;

  constructor({ readSettings = readWindowsSettings, proxyPatience = 10_000, ...options }: SystemAgentOptions = {}) {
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
    this.#reading ??= this.#readSettings().finally(() => (this.#reading = undefined));
    const proxy = chooseProxy(await this.#reading, options.host!);
    if (!proxy) return undefined;
    const signal = AbortSignal.timeout(this.#proxyPatience);
    const target = `${options.host}:${options.port}`;
    const question = request(`http://${proxy}`, { method: 'CONNECT', path: target, headers: { host: target }, signal });
    const [{ statusCode }, socket] = (await once(question.end(), 'connect')) as [IncomingMessage, Duplex];
    try {
      if (statusCode !== 200) throw new Error(`The proxy answers with ${statusCode}.`);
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
