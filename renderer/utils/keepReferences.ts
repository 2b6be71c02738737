/**
 * The new value, with every part that equals its old counterpart replaced by it: what is drawn from an unchanged part
 * stays as it is. Looks into plain objects and lists only.
 */
export function keepReferences<Value>(known: unknown, next: Value): Value {
  if (Object.is(known, next) || !isPlain(known) || !isPlain(next)) return next;
  if (Array.isArray(known) !== Array.isArray(next)) return next;
  const keys = Object.keys(next) as (keyof typeof next)[];
  const merged = (Array.isArray(next) ? [] : {}) as typeof next;
  let isSame = keys.length === Object.keys(known).length;
  for (const key of keys) {
    const old = (known as typeof next)[key];
    merged[key] = keepReferences(old, next[key]);
    isSame &&= Object.is(old, merged[key]) && key in known;
  }
  return (isSame ? known : merged) as Value;
}

function isPlain(value: unknown): value is object {
  if (typeof value !== 'object' || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === Array.prototype;
}
