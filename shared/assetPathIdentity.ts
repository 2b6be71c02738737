/**
 * What two spellings of one file have in common. To match many paths, compute each identity once and compare those.
 * Only Windows paths are folded: elsewhere the case of a letter may tell two files apart.
 */
export function assetPathIdentity(path: string | null | undefined): string {
  if (!path) return '';
  const isWindowsPath = /^[a-z]:[\\/]/i.test(path) || path.startsWith('\\\\');
  return isWindowsPath ? path.replaceAll('\\', '/').toLowerCase() : path;
}

export function sameAssetPath(first: string | null | undefined, second: string | null | undefined): boolean {
  return assetPathIdentity(first) === assetPathIdentity(second);
}
