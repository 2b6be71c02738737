/*
 * Pins the height limits of the results pane for several board and window heights: the minimum
 * stays 168, while the maximum varies.
 */
import { expect, test } from 'vitest';
import {
  isLowWindowHeight,
  resultPaneHeightBounds,
} from '../../../../renderer/workspaces/results/resultPaneHeightBounds.ts';

test.for([
  [700, 1000, 300],
  [660, 1000, 260],
  [500, 900, 168],
  [0, 1000, 300],
  [0, 900, 260],
] as const)('on a board of %i px in a window of %i px the results get at most %i px', ([board, window, max]) => {
  expect(resultPaneHeightBounds(board, isLowWindowHeight(window))).toEqual({ min: 168, max });
});
