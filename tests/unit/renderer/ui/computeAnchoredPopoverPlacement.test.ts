/*
 * Checks where a popover panel goes beside its anchor: below or above, kept inside the boundary,
 * with a gap of 8 and a height that the room on that side limits.
 */
import { expect, test } from 'vitest';
import { computeAnchoredPopoverPlacement } from '../../../../renderer/ui/computeAnchoredPopoverPlacement.ts';

const boundary = { top: 50, right: 1000, bottom: 650, left: 100 };
const at = (left: number, top: number) => ({ top, right: left + 100, bottom: top + 30, left });

// For the anchor at 500 there is room for 650 - 530 - 8 = 112 below and 500 - 8 - 50 = 442 above,
// so a panel of 300 goes above, at 500 - 8 - 300 = 192. At 335 both sides have 277, and below
// wins.
test.each([
  ['below, where it fits', at(200, 100), 300, { top: 138, left: 200, maxHeight: 460, placement: 'bottom' }],
  ['above, where there is more room', at(200, 500), 300, { top: 192, left: 200, maxHeight: 442, placement: 'top' }],
  ['below, with equal room', at(200, 335), 900, { top: 373, left: 200, maxHeight: 277, placement: 'bottom' }],
  ['with its right edge at the anchor', at(850, 100), 300, { left: 350, placement: 'bottom' }],
  ['inside the boundary', at(20, 100), 300, { left: 100 }],
])('%s', (_name, anchor, panelHeight, expected) => {
  const input = { anchor, panelHeight, panelWidth: 600, preferredMaxHeight: 460, boundary };
  expect(computeAnchoredPopoverPlacement(input)).toMatchObject(expected);
});

test('a panel wider than the boundary fills it', () => {
  const input = { anchor: at(500, 100), panelHeight: 100, panelWidth: 2000, preferredMaxHeight: 460, boundary };
  expect(computeAnchoredPopoverPlacement(input)).toMatchObject({ left: 100, width: 900 });
});
