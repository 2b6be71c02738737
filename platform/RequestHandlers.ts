import type { ShellWindow } from './ShellWindow.ts';

export type RequestHandler = (sender: { window: ShellWindow }, ...args: unknown[]) => unknown;

/** Answers the requests of the pages: one handler for each channel. */
export class RequestHandlers {
  readonly #handlers = new Map<string, RequestHandler>();
  readonly #running = new Set<Promise<unknown>>();

  set(channel: string, handler: RequestHandler): void {
    this.#handlers.set(channel, handler);
  }

  async answer(window: ShellWindow, channel: string, args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`Nothing answers "${channel}".`);
    const answer = Promise.resolve(handler({ window }, ...args));
    this.#running.add(answer);
    return answer.finally(() => this.#running.delete(answer));
  }

  /** Resolves when every request that has come so far is answered. */
  async settle(): Promise<void> {
    await Promise.allSettled(this.#running);
  }
}
