/** Like mapping with `Promise.allSettled`, but with only so many tasks under way at a time. */
export async function mapWithLimit<Item, Result>(
  items: readonly Item[],
  limit: number,
  task: (item: Item) => Promise<Result>,
): Promise<PromiseSettledResult<Result>[]> {
  const results: PromiseSettledResult<Result>[] = [];
  const waiting = items.entries();
  const work = async (): Promise<void> => {
    for (const [index, item] of waiting) [results[index]] = (await Promise.allSettled([task(item)])) as [never];
  };
  await Promise.all(Array.from({ length: limit }, work));
  return results;
}

/** The values of all, or the first failure. */
export function requireAll<Result>(outcomes: readonly PromiseSettledResult<Result>[]): Result[] {
  return outcomes.map((outcome) => {
    if (outcome.status === 'rejected') throw outcome.reason;
    return outcome.value;
  });
}

/** The results of all, in the order of the items, or the first failure. */
export const mapWithConcurrency = async <Item, Result>(
  items: readonly Item[],
  limit: number,
  task: (item: Item) => Promise<Result>,
): Promise<Result[]> => requireAll(await mapWithLimit(items, limit, task));
