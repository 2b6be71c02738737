import { ObstacleError } from '../../shared/obstacles.ts';
import { listKeys, longText, pack, type PageMessage, type ShellMessage, unpack } from '../messages.ts';

/** What the shell puts beside the script; the page's own scripts never see it. */
export interface ShellConnection {
  send: (text: string) => void;
  /** Takes and gives what is too large for `send`. */
  loopbackAddress: string;
  platform: string;
  isDevelopment: boolean;
  hasMenu: boolean;
}

interface Call {
  resolve(value: unknown): void;
  reject(error: Error): void;
}

type Listener = (...args: unknown[]) => void;
type Request = Extract<PageMessage, { id: number }>;

/** The page's end of the messages between it and the main process. They arrive in the order in which they were sent. */
export class ShellChannel {
  readonly #connection: ShellConnection;
  readonly #fetch = window.fetch.bind(window);
  readonly #calls = new Map<number, Call>();
  readonly #listeners = new Map<string, Set<Listener>>();
  readonly #files = new Map<number, File[]>();
  #lastId = 0;
  #isLeaving = false;
  /** The last message that waits for its uploads. */
  #outgoing: Promise<unknown> | null = null;
  #incoming = Promise.resolve();

  constructor(connection: ShellConnection) {
    this.#connection = connection;
    const shellPage = {
      receive: (text: string) => {
        this.#incoming = this.#incoming.then(() => this.#receive(text)).catch((error: unknown) => console.error(error));
      },
      getFile: (id: number, index: number) => this.#files.get(id)?.[index],
    };
    Object.defineProperty(window, 'shellPage', { value: Object.freeze(shellPage) });
    const leave = () => (this.#isLeaving = true);
    window.addEventListener('pagehide', leave, true);
    window.addEventListener(
      'beforeunload',
      () => {
        leave();
        setTimeout(() => (this.#isLeaving = false)); // the window may stay
      },
      true,
    );
  }

  request(channel: string, args: unknown[]): Promise<unknown> {
    return this.#call({ kind: 'request', id: ++this.#lastId, channel, args });
  }

  /** Sends a message that has no answer. */
  tell(message: Exclude<PageMessage, Request>): void {
    this.#connection.send(JSON.stringify(message));
  }

  async locateFiles(files: File[]): Promise<string[]> {
    const id = ++this.#lastId;
    this.#files.set(id, files);
    try {
      return (await this.#call({ kind: 'locate-files', id, count: files.length })) as string[];
    } finally {
      this.#files.delete(id);
    }
  }

  subscribe(channel: string, listener: Listener): () => void {
    const subscription: Listener = (...args) => listener(...args); // the same listener may subscribe twice
    const listeners = this.#listeners.get(channel) ?? new Set();
    this.#listeners.set(channel, listeners.add(subscription));
    return () => listeners.delete(subscription);
  }

  #call(message: Request): Promise<unknown> {
    return new Promise((resolve, reject) => {
      this.#calls.set(message.id, { resolve, reject });
      this.#send(message).catch((error: unknown) => {
        this.#calls.delete(message.id);
        reject(error);
      });
    });
  }

  async #send(message: PageMessage): Promise<void> {
    const { send } = this.#connection;
    const uploads: Promise<unknown>[] = [];
    const upload = (body: BodyInit) => {
      const key = crypto.randomUUID().replaceAll('-', '');
      uploads.push(this.#fetch(this.#connection.loopbackAddress + key, { method: 'POST', body }));
      return key;
    };
    let text = pack(message, upload);
    if (text.length > longText && !this.#isLeaving) text = JSON.stringify({ longTextKey: upload(text) });
    // Nothing else than `send` still gets out of a page that closes.
    if (this.#isLeaving || (!uploads.length && !this.#outgoing)) {
      send(text);
      return;
    }
    const turn = Promise.all([this.#outgoing, ...uploads]).then(() => send(text));
    const settled = turn.catch(() => {});
    this.#outgoing = settled;
    await turn.finally(() => {
      if (this.#outgoing === settled) this.#outgoing = null;
    });
  }

  async #receive(packed: string): Promise<void> {
    const { longTextKey } = JSON.parse(packed) as { longTextKey?: string };
    const text = longTextKey ? await (await this.#download(longTextKey)).text() : packed;
    const found = new Map<string, Uint8Array>();
    const load = async (key: string) => {
      found.set(key, new Uint8Array(await (await this.#download(key)).arrayBuffer()));
    };
    await Promise.all(listKeys(text).map(load));
    const message = unpack(text, (key) => found.get(key)) as ShellMessage;
    if (message.kind === 'event') {
      for (const listener of this.#listeners.get(message.channel) ?? []) callSafely(() => listener(...message.args));
      return;
    }
    const call = this.#calls.get(message.id);
    this.#calls.delete(message.id);
    if (message.kind === 'answer') call?.resolve(message.value);
    else call?.reject(new ObstacleError(message.obstacle, message.message));
  }

  #download(key: string): Promise<Response> {
    return this.#fetch(this.#connection.loopbackAddress + key);
  }
}

/** A listener that fails is reported and keeps nothing from the others. */
function callSafely(call: () => void): void {
  try {
    call();
  } catch (error) {
    reportError(error);
  }
}
