/*
 * Checks the text of notifications, from which file paths are removed, and the rule that decides
 * whether a report of a task replaces the known one.
 */
import { expect, test } from 'vitest';
import { isNewerTaskRecord, notificationBody } from '../../../../renderer/page/taskNotices.ts';

// A path may contain spaces and ends with its file name, while "/a" and "16/9" are ordinary text
// and must survive.
test.each([
  ['已保存：C:\\Users\\anna\\窗边 杯子.png\n请查看', '已保存：[文件位置已隐藏]\n请查看'],
  ['已保存 /home/anna/cup.png 和另外 2 张', '已保存 [文件位置已隐藏] 和另外 2 张'],
  ['/a/b.png', '[文件位置已隐藏]'],
  ['/a 与 16/9 保持不变', '/a 与 16/9 保持不变'],
])('a notification hides where files lie: %s', (text, hidden) => {
  expect(notificationBody(text, false, '/exports')).toBe(hidden);
});

test('a report of a task that was overtaken changes nothing', () => {
  const known = {
    id: 'a',
    status: 'running',
    createdAt: '2026-01-01T10:00:00Z',
    updatedAt: '2026-01-01T10:05:00Z',
  } as const;
  const isNewer = (change: object): boolean => isNewerTaskRecord(known, { ...known, ...change });
  // At equal times the status decides: completed follows running, queued would be a step back.
  expect(isNewer({ status: 'completed' })).toBe(true);
  expect(isNewer({ status: 'queued' })).toBe(false);
  expect(isNewer({ status: 'completed', updatedAt: '2026-01-01T10:04:00Z' })).toBe(false);
  expect(isNewer({ id: 'b', status: 'completed' })).toBe(false);
  // Between two tasks the later creation wins, even though this one was updated before the known
  // one.
  expect(isNewer({ id: 'b', createdAt: '2026-01-01T11:00:00Z', updatedAt: '2026-01-01T10:00:00Z' })).toBe(true);
});
