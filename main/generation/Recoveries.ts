/** The resumption of each user's unfinished work: at most one at a time, which a change of account cuts short. */
export class Recoveries {
  readonly #running = new Map<string, { finished: Promise<void>; controller: AbortController }>();

  /** Joins the resumption under way, or starts one. */
  run(userId: string, resume: (signal: AbortSignal) => Promise<void>): Promise<void> {
    const known = this.#running.get(userId);
    if (known && !known.controller.signal.aborted) return known.finished;
    const controller = new AbortController();
    const finished = resume(controller.signal).finally(() => {
      if (this.#running.get(userId)?.controller === controller) this.#running.delete(userId);
    });
    this.#running.set(userId, { finished, controller });
    return finished;
  }

  stop(userId: string): void {
    this.#running.get(userId)?.controller.abort();
  }
}
