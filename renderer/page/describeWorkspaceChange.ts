import type { WorkspaceChange } from '../../shared/records/workspaceChange.ts';

/** The pieces up to the time of the save. */
const startLength = 5;

/** What to replace in a stored workspace so that it becomes the next one; both in their pieces. */
export function describeWorkspaceChange(stored: readonly string[], next: readonly string[]): WorkspaceChange {
  const shorter = Math.min(stored.length, next.length);
  let before = startLength;
  while (before < shorter && stored[before] === next[before]) before += 1;
  let after = 0;
  while (after < shorter - before && stored.at(-1 - after) === next.at(-1 - after)) after += 1;
  const from = countCharacters(stored.slice(startLength, before));
  return {
    oldStart: stored.slice(0, startLength).join(''),
    newStart: next.slice(0, startLength).join(''),
    from,
    to: from + countCharacters(stored.slice(before, stored.length - after)),
    text: next.slice(before, next.length - after).join(''),
  };
}

export function countCharacters(pieces: readonly string[]): number {
  return pieces.reduce((total, piece) => total + piece.length, 0);
}
