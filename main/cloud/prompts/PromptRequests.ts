/** The prompt requests under way, each under its key, so that the user can take one back. */
export class PromptRequests {
  readonly #controllers = new Map<string, AbortController>();

  async run<T>(idempotencyKey: string | undefined, request: (signal: AbortSignal) => Promise<T>): Promise<T> {
    const key = idempotencyKey?.trim() ?? '';
    const controller = new AbortController();
    if (key) this.#controllers.set(key, controller);
    try {
      return await request(controller.signal);
    } finally {
      // A later request may have taken the key over.
      if (this.#controllers.get(key) === controller) this.#controllers.delete(key);
    }
  }

  /** Answers whether there was such a request. */
  abort(idempotencyKey: string): boolean {
    const controller = this.#controllers.get(String(idempotencyKey ?? '').trim());
    controller?.abort();
    return controller !== undefined;
  }

  abortAll(): void {
    for (const controller of this.#controllers.values()) controller.abort();
    this.#controllers.clear();
  }
}
