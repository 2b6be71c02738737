/**
 * Fails with `reason` as soon as the task outlasts the limit; the signal then tells the task to stop. A task that shows a
 * sign of life with `renew` has the whole limit again, and what it adds.
 */
export async function withTimeLimit<T>(
  milliseconds: number,
  reason: Error,
  task: (signal: AbortSignal, renew: (extraMilliseconds?: number) => void) => Promise<T>,
): Promise<T> {
  const controller = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let hasEnded = false;
  const renew = (extraMilliseconds = 0): void => {
    clearTimeout(timer);
    if (!hasEnded) timer = setTimeout(() => controller.abort(reason), milliseconds + extraMilliseconds);
  };
  const expiry = new Promise<never>((_resolve, reject) => {
    controller.signal.addEventListener('abort', () => reject(reason), { once: true });
  });
  renew();
  try {
    return await Promise.race([task(controller.signal, renew), expiry]);
  } finally {
    hasEnded = true;
    clearTimeout(timer);
  }
}
