import { EventEmitter } from 'node:events';
import type { DevToolsPipe } from './DevToolsPipe.ts';
import type { DevToolsAnswers, DevToolsEvents } from './devToolsProtocol.ts';

type Answer<Method extends string> = Method extends keyof DevToolsAnswers ? DevToolsAnswers[Method] : unknown;

/** The DevTools of one page or frame, or of the browser itself. */
export class DevToolsSession {
  isClosed = false;
  readonly closed: Promise<void>;
  readonly #pipe: DevToolsPipe;
  readonly #id: string | undefined;
  readonly #events = new EventEmitter();
  #resolveClosed = () => {};

  constructor(pipe: DevToolsPipe, id?: string) {
    this.#pipe = pipe;
    this.#id = id;
    this.closed = new Promise((resolve) => (this.#resolveClosed = resolve));
  }

  send<Method extends string>(method: Method, params: object = {}): Promise<Answer<Method>> {
    return this.#pipe.send(this.#id, method, params) as Promise<Answer<Method>>;
  }

  /** The session of a frame that was attached to this one. */
  getChild(id: string): DevToolsSession {
    return this.#pipe.getSession(id);
  }

  /** Sends a command whose failure changes nothing, as when the page has gone meanwhile. */
  post(method: string, params?: object): void {
    this.send(method, params).catch(() => {});
  }

  /** Answers the function that ends the subscription. */
  on<Name extends keyof DevToolsEvents>(name: Name, listener: (params: DevToolsEvents[Name]) => void): () => void {
    this.#events.on(name, listener);
    return () => this.#events.off(name, listener);
  }

  receive(name: string, params: unknown): void {
    this.#events.emit(name, params);
  }

  end(): void {
    this.isClosed = true;
    this.#resolveClosed();
  }
}
