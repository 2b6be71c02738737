/** A page that has not taken up for so long what it was asked is taken to be stuck. */
export const silencePatience = 3000;
/** So long a page that has taken it up may save. */
const savePatience = 20_000;

/** The page's save that an end of the app waits for. */
export class LastSave {
  #requestId: string | undefined;
  #timer: NodeJS.Timeout | undefined;
  #finish = (): void => undefined;

  /** Completes when the page has saved, or can't. `send` answers whether the request could be sent. */
  request(requestId: string, send: () => boolean): Promise<void> {
    return new Promise((resolve) => {
      this.#requestId = requestId;
      this.#finish = resolve;
      this.#wait(silencePatience);
      if (!send()) this.end();
    });
  }

  noteTakenUp(requestId: string | undefined): void {
    if (this.#requestId && requestId === this.#requestId) this.#wait(savePatience);
  }

  noteAnswer(requestId: string): void {
    if (requestId === this.#requestId) this.end();
  }

  end(): void {
    clearTimeout(this.#timer);
    this.#requestId = undefined;
    this.#finish();
  }

  #wait(patience: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.end(), patience);
  }
}
