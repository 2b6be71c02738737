/*
 * Only paths truly below the folder count: not the folder itself, a climb out through `..` or a
 * longer name with the same beginning, but a name starting with two dots does.
 */
import { expect, test } from 'vitest';
import { isInsideFolder } from '../../../../shared/node/isInsideFolder.ts';

test.each([
  ['/data', '/data/a/b.png', true],
  ['/data', '/data', false],
  ['/data', '/data/../etc/passwd', false],
  ['/data', '/database/a.png', false],
  ['/data', '/data/..cache/a.png', true],
])('%s holds %s: %s', (folder, path, expected) => {
  expect(isInsideFolder(folder, path)).toBe(expected);
});
