/*
 * Adds an offset to the wrapped clock at each reading, so time runs on after a move; moves add up
 * until reset.
 */
import type { Clock } from '../../server/Clock.ts';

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
