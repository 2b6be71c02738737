export type SerialSaveQueue<Result> = ReturnType<typeof createSerialSaveQueue<Result>>;

/**
 * Saves one after another, whatever they save. A save hears what the last one under its key gave; a result with an `id`
 * is known under that id, too.
 */
export function createSerialSaveQueue<Result>() {
  const cancelledKeys = new Set<string>();
  const lastResults = new Map<string, Result>();
  let tail: Promise<unknown> = Promise.resolve();

  /** Null when its key was cancelled before it ended. */
  function enqueue(key: string, task: (previousResult: Result | null) => Promise<Result>): Promise<Result | null> {
    const step = tail.then(async () => {
      if (cancelledKeys.has(key)) return null;
      try {
        const result = await task(lastResults.get(key) ?? null);
        if (cancelledKeys.has(key)) return null;
        lastResults.set(key, result);
        const id = readId(result);
        if (id) lastResults.set(id, result);
        return result;
      } catch (error) {
        if (cancelledKeys.has(key)) return null;
        throw error;
      }
    });
    tail = step.catch(() => undefined);
    return step;
  }

  return {
    enqueue,
    /** For a save that fails, but has learnt what the next one must know. */
    remember: (key: string, result: Result): void => void lastResults.set(key, result),
    cancel: (key: string): void => void cancelledKeys.add(key),
    resume: (key: string): void => void cancelledKeys.delete(key),
    /** Settles when all saves so far have ended. */
    flush: (): Promise<unknown> => tail,
  };
}

function readId(result: unknown): string {
  const { id } = (result ?? {}) as { id?: unknown };
  return typeof id === 'string' ? id : '';
}
