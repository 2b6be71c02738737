/** Counts the exports under way: no update may cut one off. */
export class RunningExports {
  #count = 0;

  get isActive(): boolean {
    return this.#count > 0;
  }

  async withTrackedExport<T>(operation: () => Promise<T>): Promise<T> {
    this.#count += 1;
    try {
      return await operation();
    } finally {
      this.#count -= 1;
    }
  }
}
