type SerialQueue = <T>(task: () => Promise<T> | T) => Promise<T>;

/** Runs tasks strictly one after another; a failed task rejects only its own caller. */
export function createSerialQueue(): SerialQueue {
  let tail: Promise<unknown> = Promise.resolve();
  return (task) => {
    const result = tail.then(task);
    tail = result.catch(() => undefined);
    return result;
  };
}
