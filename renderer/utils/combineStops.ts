/** One function that ends everything that the given ones end. */
export function combineStops(...stops: readonly (() => void)[]): () => void {
  return () => {
    for (const stop of stops) stop();
  };
}
