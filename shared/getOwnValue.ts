/** Looks up a key that comes from outside, so that "constructor" names no entry of a plain table. */
export function getOwnValue<Value>(
  table: Readonly<Record<string, Value>> | null | undefined,
  key: string,
): Value | undefined {
  return table && Object.hasOwn(table, key) ? table[key] : undefined;
}
