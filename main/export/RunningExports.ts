/** Counts the exports under way: no update may cut one off. */
export class RunningExports {
  #activeExportOperations = 0;

  get isActive(): boolean {
    return this.#activeExportOperations > 0;
  }

  async withTrackedExport<T>(operation: () => Promise<T>): Promise<T> {
    this.#activeExportOperations += 1;
    try {
      return await operation();
    } finally {
      this.#activeExportOperations -= 1;
    }
  }
}
