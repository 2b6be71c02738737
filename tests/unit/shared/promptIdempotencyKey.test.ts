/*
 * Checks that prompt idempotency keys come out in a fixed form, differ between two calls and pass
 * their own validator.
 */
import { expect, test } from 'vitest';
import { createPromptIdempotencyKey, isValidPromptIdempotencyKey } from '../../../shared/promptIdempotencyKey.ts';

test('makes a new valid key each time', () => {
  const key = createPromptIdempotencyKey('single');
  expect(key).toMatch(/^prompt-single:[0-9a-f-]{36}$/);
  expect(isValidPromptIdempotencyKey(key)).toBe(true);
  expect(createPromptIdempotencyKey('single')).not.toBe(key);
});

// Eight to 128 characters pass, counted without outer spaces. The last row has no string form, so
// converting it would throw.
test.each([
  [' abcdefgh ', true],
  ['abcdefg', false],
  ['a'.repeat(128), true],
  ['a'.repeat(129), false],
  ['abcd efgh', false],
  ['abcd/efgh', false],
  [undefined, false],
  [Object.create(null), false],
])('key %j is valid: %s', (key, valid) => {
  expect(isValidPromptIdempotencyKey(key)).toBe(valid);
});
