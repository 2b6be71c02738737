/*
 * Checks that a text too wide for its box breaks after a separator or a whole word and keeps a
 * price in one piece.
 */
import { expect, test } from 'vitest';
import { setLines } from '../../../../server/render/setLines.ts';

test.each([
  ['头层牛皮 · 大容量 · ¥299包邮', ['头层牛皮', '大容量 · ¥299包邮']],
  ['双十二全场包邮¥299还送礼盒', ['双十二全场包邮', '¥299还送礼盒']],
])('breaks "%s" between selling points, or words, and never a price', (text, rows) => {
  expect(setLines([{ text, height: 10 }], { width: 105, height: 100 }).map((row) => row.text)).toEqual(rows);
});
