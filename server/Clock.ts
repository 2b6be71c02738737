/** The server's time. */
export type Clock = () => Date;

/** A clock that tests can set forward. */
export class MovableClock {
  readonly #clock: Clock;
  #offset = 0;

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  readonly now: Clock = () => new Date(this.#clock().getTime() + this.#offset);

  move(milliseconds: number): void {
    this.#offset += milliseconds;
  }

  reset(): void {
    this.#offset = 0;
  }
}
