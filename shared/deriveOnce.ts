/** What follows from a value that is never changed in place. It is worked out once. */
export function deriveOnce<Source extends object, Value>(derive: (source: Source) => Value): (source: Source) => Value {
  const known = new WeakMap<Source, Value>();
  return (source) => {
    if (!known.has(source)) known.set(source, derive(source));
    return known.get(source)!;
  };
}
