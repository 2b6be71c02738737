/**
 * Waits for several named promises side by side and passes each value to the handler of the same
 * name as soon as it arrives. A load whose round is no longer current counts as stale, and a late
 * answer reaches no handler.
 */
type LoadOutcome = 'fulfilled' | 'rejected' | 'stale';

interface NamedLoadOptions<Name extends string> {
  isCurrent(): boolean;
  onRejected(name: Name, error: unknown): Promise<void> | void;
  onSettled(name: Name, outcome: 'fulfilled' | 'rejected'): void;
}

/** Applies several answers as they come, each by itself: one that fails or comes too late holds up none of the others. */
export async function settleNamedLoads<Values extends Record<string, unknown>>(
  loads: { [Name in keyof Values]: Promise<Values[Name]> },
  handlers: { [Name in keyof Values]: (value: Values[Name]) => unknown },
  options: NamedLoadOptions<keyof Values & string>,
): Promise<{ failedKeys: (keyof Values & string)[]; stale: boolean }> {
  const names = Object.keys(loads) as (keyof Values & string)[];
  const settle = async (name: keyof Values & string): Promise<LoadOutcome> => {
    try {
      const value = await loads[name];
      if (!options.isCurrent()) return 'stale';
      await handlers[name](value);
      // Asked again because the handler may have waited: what went stale meanwhile is not reported
      // as settled.
      if (!options.isCurrent()) return 'stale';
      options.onSettled(name, 'fulfilled');
      return 'fulfilled';
    } catch (error) {
      // An error thrown by the handler lands here too, so that load counts as rejected.
      if (!options.isCurrent()) return 'stale';
      await options.onRejected(name, error);
      options.onSettled(name, 'rejected');
      return 'rejected';
    }
  };
  const outcomes = await Promise.all(names.map(settle));
  const stale = !options.isCurrent();
  return { stale, failedKeys: stale ? [] : names.filter((_name, index) => outcomes[index] === 'rejected') };
}
