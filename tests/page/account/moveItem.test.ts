/*
 * Checks that a moved item takes the index its target had, and that an unknown id or its own place
 * changes nothing.
 */
import { expect, test } from 'vitest';
import { moveItem } from '../../../renderer/account/gallery/moveItem.ts';

const gallery = ['1', '2', '3', '4'].map((id) => ({ id }));

test.for([
  ['1', '3', '2314'],
  ['4', '2', '1423'],
  ['2', '2', '1234'],
  ['9', '2', '1234'],
])('%s dropped on %s', ([moved, place, order]) => {
  expect(
    moveItem(gallery, moved!, place!)
      .map(({ id }) => id)
      .join(''),
  ).toBe(order);
});
