/** Fails with the message when the promise takes longer. */
export function withTimeLimit<Value>(promise: Promise<Value>, limit: number, message: string): Promise<Value> {
  let timer: NodeJS.Timeout;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(message)), limit);
  });
  return Promise.race([promise, late]).finally(() => clearTimeout(timer));
}
