/**
 * Drops repeated values, keeping first places; objects count by identity.
 */
export function uniqueValues<Value>(values: readonly Value[]): Value[] {
  return [...new Set(values)];
}
