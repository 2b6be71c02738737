/*
 * Checks how ratios are read, compared with real dimensions and reported. A ratio is text such as
 * 16:9, which is reduced to its smallest whole numbers before use; text that is no such ratio
 * gives null.
 */
import { expect, test } from 'vitest';
import {
  appendAspectRatioWarning,
  assessAspectRatio,
  matchesAspectRatio,
  parseAspectRatio,
} from '../../../shared/aspectRatio.ts';

// 9007199254740991 is the largest integer that a number holds exactly, so one more is refused.
test.each([
  ['1920:1080', [16, 9]],
  [' 04 : 03 ', [4, 3]],
  ['9007199254740991:1', [9007199254740991, 1]],
  ['9007199254740992:1', null],
  ['0:1', null],
  ['4.5:3', null],
  ['4:3:1', null],
  ['-4:3', null],
  [undefined, null],
])('reads %j as %j', (text, ratio) => {
  expect(parseAspectRatio(text)).toEqual(ratio);
});

// Sides are compared crosswise: 1920 × 9 and 1080 × 16 are both 17280, while 1921 × 9 is 17289.
test.each([
  [1920, 1080, '16:9', true],
  [1921, 1080, '16:9', false],
  // Equal as floating-point products.
  [9007199254740991, 9007199254740990, '9007199254740990:9007199254740989', false],
  [0, 0, '1:1', false],
  [1.5, 1.5, '1:1', false],
])('%d × %d matches %s: %s', (width, height, target, matches) => {
  expect(matchesAspectRatio({ width, height }, target)).toBe(matches);
});

test('an assessment keeps the other fields of the dimensions', () => {
  const dimensions = { width: 1024, height: 1024, depth: 8 };
  expect(assessAspectRatio(dimensions, '1920:1080')).toEqual({
    ...dimensions,
    targetAspectRatio: '16:9',
    targetWidth: 16,
    targetHeight: 9,
    matches: false,
  });
});

test('a list of warnings holds at most one mismatch, its last entry', () => {
  const old = '比例未严格匹配：目标 4:3，实际 10×10；已保留供应商原图，未裁剪或拉伸。';
  const warnings = [old, '画面偏暗', ` ${old}`, '文件较大'];
  // Both old mismatches go, even the one with a leading space, and the new one is added at the
  // end.
  expect(appendAspectRatioWarning(warnings, { width: 1024, height: 1024 }, '1920:1080')).toEqual([
    '画面偏暗',
    '文件较大',
    '比例未严格匹配：目标 16:9，实际 1024×1024；已保留供应商原图，未裁剪或拉伸。',
  ]);
  // Without a usable size there is nothing to report, yet the old mismatches still go.
  expect(appendAspectRatioWarning(warnings, { width: 0, height: 0 }, '16:9')).toEqual(['画面偏暗', '文件较大']);
  // The list passed in is left as it was.
  expect(warnings).toHaveLength(4);
});
