import { setTimeout as delay } from 'node:timers/promises';

const ignore = (): void => undefined;

/**
 * One thing after the other for each record. What is deleted for good while a run sends it would come back: the cloud
 * would take it for something new.
 */
export class RecordTurns {
  readonly #last = new Map<string, Promise<void>>();

  /** With a `patience` in milliseconds, the task waits no longer for the one before. */
  async take<Result>(key: string, task: () => Promise<Result>, patience?: number): Promise<Result> {
    const before = this.#last.get(key);
    const isFree = patience === undefined ? before : Promise.race([before, delay(patience, undefined, { ref: false })]);
    const turn = Promise.resolve(isFree).then(task);
    const end = turn.then(ignore, ignore);
    this.#last.set(key, end);
    try {
      return await turn;
    } finally {
      if (this.#last.get(key) === end) this.#last.delete(key);
    }
  }
}
