/*
 * Checks that case and the direction of slashes are ignored for full Windows and network paths
 * alone; other paths must match exactly.
 */
import { expect, test } from 'vitest';
import { sameAssetPath } from '../../../shared/assetPathIdentity.ts';

test.each([
  ['C:\\A\\B.png', 'c:/a/b.PNG', true],
  ['\\\\Server\\Share\\a.png', '\\\\server/share/A.png', true],
  ['/a/B', '/a/b', false],
  ['C:a.png', 'c:a.png', false],
  [undefined, null, true],
  [undefined, 'a', false],
])('%s and %s are the same file: %s', (first, second, same) => {
  expect(sameAssetPath(first, second)).toBe(same);
});
