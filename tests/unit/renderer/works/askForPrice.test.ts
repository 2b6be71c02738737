/*
 * Checks that a price request without an answer ends as a cloud obstacle within ten seconds, while
 * a refused one gives undefined.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { askForPrice } from '../../../../renderer/works/askForPrice.ts';

afterEach(() => void vi.useRealTimers());

test('a cloud that is silent about a price is waited for, one that has none to name is not', async () => {
  vi.useFakeTimers();
  // The expectation must be attached before the clock moves, or the rejection would go unhandled.
  await Promise.all([
    expect(askForPrice(() => new Promise(() => {}))).rejects.toMatchObject({ obstacle: 'cloud' }),
    vi.advanceTimersByTimeAsync(10_000),
  ]);
  expect(await askForPrice(() => Promise.reject(new Error('No such model.')))).toBeUndefined();
});
