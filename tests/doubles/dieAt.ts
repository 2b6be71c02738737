import { vi } from 'vitest';

/**
 * Lets the app die at a call: nothing after it happens any more. Resolves at that moment. `isDone` says that the call
 * itself still takes effect, `skip` how many calls live.
 */
export function dieAt<Target extends object>(
  target: Target,
  method: keyof Target & string,
  { isDone = false, skip = 0 } = {},
): Promise<void> {
  const original = (target[method] as (...input: unknown[]) => unknown).bind(target);
  let left = skip;
  return new Promise((die) => {
    const call = async (...input: unknown[]): Promise<unknown> => {
      left -= 1;
      if (left >= 0) return original(...input);
      if (isDone) await original(...input);
      die();
      return new Promise(() => {});
    };
    vi.spyOn(target as Record<string, () => unknown>, method).mockImplementation(call);
  });
}
