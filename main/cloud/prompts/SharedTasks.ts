interface SharedTask<Result> {
  result: Promise<Result>;
  controller: AbortController;
  callers: number;
}

/** Tasks under way. Calls with the same key share one, and it ends early only when nobody waits any more. */
export class SharedTasks<Result> {
  readonly #tasks = new Map<string, SharedTask<Result>>();
  readonly #createLeaveError: () => Error;

  constructor(createLeaveError: () => Error) {
    this.#createLeaveError = createLeaveError;
  }

  isUnderWay(key: string): boolean {
    return this.#tasks.has(key);
  }

  /** A caller whose signal is aborted leaves at once. */
  async join(key: string, begin: (signal: AbortSignal) => Promise<Result>, signal?: AbortSignal): Promise<Result> {
    const task = this.#tasks.get(key) ?? this.#begin(key, begin);
    task.callers += 1;
    const left = new Promise<never>((_resolve, reject) => {
      const leave = (): void => reject(this.#createLeaveError());
      if (signal?.aborted) leave();
      else signal?.addEventListener('abort', leave, { once: true });
    });
    try {
      return await Promise.race([task.result, left]);
    } finally {
      task.callers -= 1;
      if (task.callers === 0) {
        this.#end(key, task);
        // Once the last caller hears of its cancel, the task does nothing any more.
        await task.result.catch(() => undefined);
      }
    }
  }

  #begin(key: string, begin: (signal: AbortSignal) => Promise<Result>): SharedTask<Result> {
    const controller = new AbortController();
    const task = { result: begin(controller.signal), controller, callers: 0 };
    const end = (): void => this.#end(key, task);
    task.result.then(end, end);
    this.#tasks.set(key, task);
    return task;
  }

  #end(key: string, task: SharedTask<Result>): void {
    task.controller.abort();
    if (this.#tasks.get(key) === task) this.#tasks.delete(key);
  }
}
