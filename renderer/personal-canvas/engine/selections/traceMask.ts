import type { CanvasSize } from '../document/PersonalCanvasDocument.ts';
import type { CoverageMask } from '../pixels/CoverageMask.ts';
import { normalizeSelectionRuns, type PersonalCanvasSelection, type SelectionRun } from './PersonalCanvasSelection.ts';

const half = 127.5;

/**
 * What a soft mask covers by more than half, as a selection in a finer grid. Its outline goes between the pixels of the
 * mask, which would be seen as stairs.
 */
export function traceMask(
  mask: CoverageMask,
  { width, height }: CanvasSize,
  target: CanvasSize,
  feather: number,
): PersonalCanvasSelection | null {
  const scale = target.width / width;
  const runs: SelectionRun[] = [];
  for (let y = 0; y < target.height; y += 1) {
    const row = Math.min(Math.max(0, ((y + 0.5) * height) / target.height - 0.5), height - 1);
    const [above, below] = [Math.floor(row) * width, Math.ceil(row) * width];
    const share = row % 1;
    let start = 0;
    let last = 0;
    for (let x = 0; x < width; x += 1) {
      const covered = mask[above + x]! * (1 - share) + mask[below + x]! * share;
      if (x > 0 && covered > half !== last > half) {
        const edge = Math.round((x - 0.5 + (half - last) / (covered - last)) * scale);
        if (covered > half) start = edge;
        else runs.push({ x: start, y, width: edge - start });
      }
      last = covered;
    }
    if (last > half) runs.push({ x: start, y, width: target.width - start });
  }
  const inside = normalizeSelectionRuns(runs);
  return inside.length > 0 ? { type: 'pixels', runs: inside, feather } : null;
}
