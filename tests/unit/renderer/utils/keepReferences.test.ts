/*
 * Checks that objects already known are used again in new data where their content is equal.
 */
import { expect, test } from 'vitest';
import { keepReferences } from '../../../../renderer/utils/keepReferences.ts';

const [cup, lamp, bag] = ['cup', 'lamp', 'bag'].map((id) => ({ id, sizes: [1, 2] }));

test('items keep their objects when others before them come or go', () => {
  // The clones are equal but new objects, and bag moves from index 2 to 0, so the index alone
  // cannot match it.
  const next = structuredClone([bag, lamp]);
  const kept = keepReferences([cup, lamp, bag], next);
  expect(kept).toEqual(next);
  expect(kept[0]).toBe(bag);
  expect(kept[1]).toBe(lamp);
});

test('what holds only new objects is known again at once, and what has not changed stays', () => {
  const known = { works: [cup, lamp] };
  const next = { works: [bag, cup, lamp] };
  expect(keepReferences(known, next)).toBe(next);
  expect(keepReferences(known, structuredClone(known))).toBe(known);
});
