/** The same set as long as it has the same members: most steps of a gesture change nothing of it. */
export function keepSet<Inputs extends unknown[], Item>(list: (...inputs: Inputs) => Item[]) {
  let known: ReadonlySet<Item> = new Set();
  return (...inputs: Inputs): ReadonlySet<Item> => {
    const items = list(...inputs);
    if (items.length !== known.size || items.some((item) => !known.has(item))) known = new Set(items);
    return known;
  };
}
