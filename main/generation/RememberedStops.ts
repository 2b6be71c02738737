/**
 * Keeps keys in memory for thirty minutes, 256 at most, so that a stop can meet an order that
 * arrives after it. Adding and asking both clear out old keys first.
 */
const lifetime = 30 * 60 * 1000;
const maximumCount = 256;

/** Stops that were asked for before their job existed, by the key of the order. */
export class RememberedStops {
  readonly #times = new Map<string, number>();
  readonly #now: () => number;

  constructor(now: () => number) {
    this.#now = now;
  }

  add(runKey: string): void {
    this.#forgetOld();
    this.#times.set(runKey, this.#now());
    // A Map yields keys in insertion order, so a 257th key pushes out the one inserted first.
    for (const earliest of this.#times.keys()) {
      if (this.#times.size <= maximumCount) break;
      this.#times.delete(earliest);
    }
  }

  has(runKey: string): boolean {
    this.#forgetOld();
    return this.#times.has(runKey);
  }

  delete(runKey: string): void {
    this.#times.delete(runKey);
  }

  #forgetOld(): void {
    const now = this.#now();
    for (const [runKey, time] of this.#times) if (now - time > lifetime) this.#times.delete(runKey);
  }
}
