/**
 * The new value, with every part that equals its old counterpart replaced by it: what is drawn from an unchanged part
 * stays as it is. Looks into plain objects and lists only.
 */
export function keepReferences<Value>(known: unknown, next: Value): Value {
  if (Object.is(known, next) || !isPlain(known) || !isPlain(next)) return next;
  if (Array.isArray(known) !== Array.isArray(next)) return next;
  const counterparts = (Array.isArray(known) && Array.isArray(next) ? alignItems(known, next) : known) as typeof next;
  const keys = Object.keys(next) as (keyof typeof next)[];
  const merged = (Array.isArray(next) ? [] : {}) as typeof next;
  let isSame = keys.length === Object.keys(known).length;
  let isNew = true;
  for (const key of keys) {
    merged[key] = keepReferences(counterparts[key], next[key]);
    isSame &&= Object.is((known as typeof next)[key], merged[key]) && key in known;
    isNew &&= Object.is(next[key], merged[key]);
  }
  if (isSame) return known as Value;
  return isNew ? next : merged; // whoever gets the same value again sees it at once
}

/** What comes or goes shifts all behind it: the counterpart of an item is the one with its id. */
function alignItems(known: readonly unknown[], next: readonly unknown[]): readonly unknown[] {
  if (next.every((item, index) => item === known[index] || readId(item) === readId(known[index]))) return known;
  const byId = new Map(known.map((item) => [readId(item), item]));
  return next.map((item, index) => (readId(item) === undefined ? known[index] : byId.get(readId(item))));
}

const readId = (item: unknown): unknown => (isPlain(item) ? (item as { id?: unknown }).id : undefined);

function isPlain(value: unknown): value is object {
  if (typeof value !== 'object' || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === Array.prototype;
}
