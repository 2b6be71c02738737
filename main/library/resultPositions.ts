import { clamp } from '../../shared/clamp.ts';
import type { TrashedJobResult } from '../../shared/records/generation.ts';

type Position = Pick<TrashedJobResult, 'originalIndex'>;

/** The place of an active result in the job's full list, in which the trashed ones keep theirs. */
export function resultOriginalIndexForTrash(activeIndex: number, trashedResults: readonly Position[]): number {
  return trashedResults
    .map(({ originalIndex }) => originalIndex)
    .toSorted((a, b) => a - b)
    .reduce((index, trashedIndex) => (trashedIndex <= index ? index + 1 : index), activeIndex);
}

/** The way back: where a result goes among the active ones while others stay in the bin. */
export function activeIndexForRestore(
  originalIndex: number,
  remainingTrashed: readonly Position[],
  activeCount: number,
): number {
  const trashedBefore = remainingTrashed.filter((entry) => entry.originalIndex < originalIndex).length;
  return clamp(originalIndex - trashedBefore, 0, activeCount);
}
