/*
 * Numbers outgoing commands, cuts incoming bytes into messages and routes each one. A command
 * waits in a map until the message with its id settles its promise; a message with a method goes
 * as an event to the session it names. All sessions share this pipe, its counter and its map. A
 * detached target ends its session and fails that session's calls, and a closed output or an error
 * on either stream does so for everything.
 */
import type { Readable, Writable } from 'node:stream';
import { DevToolsSession } from './DevToolsSession.ts';

interface Call {
  sessionId: string | undefined;
  method: string;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

interface Message {
  id?: number;
  result?: unknown;
  error?: { message: string };
  sessionId?: string;
  method?: string;
  params?: unknown;
}

const separator = '\0';

/** The browser's DevTools over two pipes: JSON messages that each end with a NUL byte. */
export class DevToolsPipe {
  /** The session of the browser itself; pages and frames have their own. */
  readonly browser = new DevToolsSession(this);
  readonly #input: Writable;
  readonly #sessions = new Map<string, DevToolsSession>();
  readonly #calls = new Map<number, Call>();
  #lastId = 0;
  /**
   * Bytes since the last NUL. They stay undecoded until the message is whole, for a chunk can end
   * inside a UTF-8 character.
   */
  #partial: Buffer[] = [];

  constructor(input: Writable, output: Readable) {
    this.#input = input;
    output.on('data', (chunk: Buffer) => this.#read(chunk));
    const end = () => this.#end();
    output.on('close', end).on('error', end);
    input.on('error', end);
  }

  /**
   * Creates the session on the first request and answers the same object until it ends. Events for
   * an id that nobody has asked for are dropped.
   */
  getSession(id: string): DevToolsSession {
    let session = this.#sessions.get(id);
    if (!session) this.#sessions.set(id, (session = new DevToolsSession(this, id)));
    return session;
  }

  send(sessionId: string | undefined, method: string, params: object): Promise<unknown> {
    // The waiting calls were already rejected when the browser ended, so a call added now could
    // wait for ever.
    if (this.browser.isClosed) return Promise.reject(new Error(`${method}: the browser is gone.`));
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      this.#calls.set(id, { sessionId, method, resolve, reject });
      this.#input.write(JSON.stringify({ id, method, params, sessionId }) + separator);
    });
  }

  #read(chunk: Buffer): void {
    let start = 0;
    // With the chunk {"id":1}\0{"id" the NUL is at 8: bytes 0 to 7 are dispatched, start becomes
    // 9, and the last 5 bytes wait for the next chunk.
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const message = Buffer.concat([...this.#partial, chunk.subarray(start, end)]).toString('utf8');
      this.#partial = [];
      start = end + 1;
      try {
        this.#dispatch(JSON.parse(message) as Message);
      } catch (error) {
        queueMicrotask(() => {
          throw error; // by itself, for the messages behind this one are still to be read
        });
      }
    }
    if (start < chunk.length) this.#partial.push(chunk.subarray(start));
  }

  #dispatch({ id, result, error, sessionId, method, params }: Message): void {
    if (method) {
      const session = sessionId ? this.#sessions.get(sessionId) : this.browser;
      session?.receive(method, params);
      if (method === 'Target.detachedFromTarget') this.#endSession((params as { sessionId: string }).sessionId);
      return;
    }
    // Ids start at 1, so a message without an id finds no call and changes nothing.
    const call = this.#calls.get(id ?? 0);
    this.#calls.delete(id ?? 0);
    if (error) call?.reject(new Error(`${call.method}: ${error.message}`));
    else call?.resolve(result);
  }

  #endSession(id: string): void {
    this.#sessions.get(id)?.end();
    this.#sessions.delete(id);
    this.#rejectCalls((call) => call.sessionId === id);
  }

  #end(): void {
    // The browser's first: a window that is lost with it may want another browser at once.
    for (const session of [this.browser, ...this.#sessions.values()]) session.end();
    this.#sessions.clear();
    this.#rejectCalls(() => true);
  }

  #rejectCalls(isAffected: (call: Call) => boolean): void {
    for (const [id, call] of this.#calls) {
      if (!isAffected(call)) continue;
      this.#calls.delete(id);
      call.reject(new Error(`${call.method}: the page or the browser is gone.`));
    }
  }
}
