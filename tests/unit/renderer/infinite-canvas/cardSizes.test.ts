/*
 * Pins the pixel sizes that canvas cards get from estimates, without rendering anything. Text is
 * turned into lines and heights first, then the parts of a card are measured, and last the whole
 * card, so a changed estimate can fail tests further down too.
 */
import { expect, test } from 'vitest';
import {
  expandedQueueGridHeight,
  imageNodePreviewSize,
  outputStripHeight,
  textNodeBodyHeight,
} from '../../../../renderer/infinite-canvas/nodes/cardPartSizes.ts';
import {
  estimateCardTextLines,
  estimateSummaryListHeight,
  estimateTextBlockHeight,
  estimateTextNodeLines,
} from '../../../../renderer/infinite-canvas/nodes/cardTextEstimates.ts';
import { getInfiniteNodeCardSize } from '../../../../renderer/infinite-canvas/nodes/getInfiniteNodeCardSize.ts';
import { makeNode } from './graph.ts';

test('texts take the room of their characters', () => {
  expect(estimateTextNodeLines('', 280)).toBe(3);
  // The breaks give four lines, with \r\n counted as one break; the fifth comes from thirty wide
  // characters that wrap.
  expect(estimateTextNodeLines(`${'字'.repeat(30)}\n\n\r\na`, 280)).toBe(5);
  expect(estimateCardTextLines('', 280)).toBe(1);
  expect(estimateTextBlockHeight('字'.repeat(40), 280)).toBe(71);
  // A hundred times the text of the line above takes less than five times its height, because the
  // block stops growing.
  expect(estimateTextBlockHeight('字'.repeat(4000), 280)).toBe(326);
  expect(estimateSummaryListHeight(['短'], 190)).toBe(27);
  expect(estimateSummaryListHeight([], 190)).toBe(0);
});

test('pictures and lists take the room that they are shown in', () => {
  const preview = (width: number, height: number) =>
    imageNodePreviewSize(makeNode('a', 'upload', { sourceDimensions: { width, height } }));
  // True to scale this would be 300 by 75, and the next one 55 by 220. The short side is raised to
  // 92 or 145, so a frame needn't have the ratio of its picture.
  expect(preview(1000, 250)).toEqual({ width: 300, height: 92 });
  expect(preview(250, 1000)).toEqual({ width: 145, height: 220 });
  expect([0, 2, 3].map(outputStripHeight)).toEqual([0, 190, 330]);
  expect([0, 4].map((count) => expandedQueueGridHeight(count, 300))).toEqual([190, 250]);
  expect(textNodeBodyHeight(undefined, ' ', 280)).toBe(212);
  expect(textNodeBodyHeight('\n'.repeat(99), '答', 280)).toBe(68 + 316 + 7 + 55);
});

// A card adds its frame to its content: the 1000 by 500 upload is previewed at 300 by 150 and ends
// up at 324 by 210. None of these sizes is the 270 by 240 that makeNode stores.
test.each([
  ['imageToImage', {}, { width: 280, height: 287 }],
  ['imageToImage', { resultPath: '/a.png' }, { width: 280, height: 487 }],
  ['upload', { sourcePath: '/a.png', sourceDimensions: { width: 1000, height: 500 } }, { width: 324, height: 210 }],
  ['collection', { resultPaths: Array(7).fill('/a.png'), mediaDisplayMode: 'expanded' }, { width: 280, height: 352 }],
  ['note', {}, { width: 270, height: 87 }],
] as const)('a %s card is as large as its content', (kind, fields, size) => {
  expect(getInfiniteNodeCardSize(makeNode('a', kind, fields))).toEqual(size);
});

test('a long prompt takes no room while another node writes it', () => {
  const node = makeNode('a', 'imageToImage', { prompt: '字'.repeat(4000) });
  expect(getInfiniteNodeCardSize(node).height).toBe(542);
  expect(getInfiniteNodeCardSize(node, { promptInputConnected: true }).height).toBe(280);
});
