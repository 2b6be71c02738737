const patience = 5;
const rereadingPeriod = 20;

/**
 * Where to go on in the cloud's changes when the stored position cannot move, because something failed. What could not
 * be taken over is soon read again, and later only now and then: the changes behind it may be thousands.
 */
export class FeedPosition {
  #cursor: string | undefined;
  #isKnown = false;
  /** Runs since something could not be taken over. */
  #failedRuns = 0;

  /** From the stored position, or from the beginning when the whole library is wanted. */
  choose(stored: string | undefined, isWholeWanted: boolean): string | undefined {
    if (this.#isSkipping) return this.#cursor;
    if (isWholeWanted) return undefined;
    return this.#isKnown && this.#failedRuns === 0 ? this.#cursor : stored;
  }

  /** After all changes have been read. True when none of them is still to be taken over. */
  advance(cursor: string | undefined, hasFailed: boolean): boolean {
    this.#failedRuns = hasFailed || this.#isSkipping ? this.#failedRuns + 1 : 0;
    this.#cursor = cursor;
    this.#isKnown = true;
    return this.#failedRuns === 0;
  }

  get #isSkipping(): boolean {
    return this.#failedRuns >= patience && this.#failedRuns % rereadingPeriod !== 0;
  }
}
