/** Whether it comes to a good end, for those who need neither the answer nor the error. */
export const succeeds = (attempt: Promise<unknown>): Promise<boolean> =>
  attempt.then(
    () => true,
    () => false,
  );
