/*
 * Turns a coverage mask into horizontal runs, where any coverage above zero counts in full, and
 * scales each run to the target grid as it is found. Scaled runs may overlap or touch, so they are
 * joined at the end.
 */
import { assertMask, type CoverageMask } from '../pixels/CoverageMask.ts';
import { normalizeSelectionRuns, type PersonalCanvasSelection, type SelectionRun } from './PersonalCanvasSelection.ts';

/** The covered pixels as a selection in another grid, and their number in the mask's own. */
export function maskToPixelSelection(
  mask: CoverageMask,
  width: number,
  height: number,
  targetWidth = width,
  targetHeight = height,
  feather = 0,
): { selection: PersonalCanvasSelection | null; selectedPixels: number } {
  assertMask(mask, width, height);
  const scaleX = targetWidth / width;
  const scaleY = targetHeight / height;
  const runs: SelectionRun[] = [];
  let selectedPixels = 0;
  for (let y = 0; y < height; y += 1) {
    const top = Math.floor(y * scaleY);
    // Rounds outward so that no covered row is lost: at a scale of 0.4, row 1 still fills target
    // row 0; at 2.5 it fills rows 2 to 4.
    const bottom = Math.max(top + 1, Math.ceil((y + 1) * scaleY));
    let end = 0;
    for (let start = 0; start < width; start = end + 1) {
      while (start < width && !mask[y * width + start]) start += 1;
      end = start;
      while (end < width && mask[y * width + end]) end += 1;
      if (end === start) break;
      selectedPixels += end - start;
      const x = Math.floor(start * scaleX);
      const length = Math.max(1, Math.ceil(end * scaleX) - x);
      for (let row = top; row < bottom; row += 1) runs.push({ x, y: row, width: length });
    }
  }
  if (runs.length === 0) return { selection: null, selectedPixels };
  return { selection: { type: 'pixels', runs: normalizeSelectionRuns(runs), feather }, selectedPixels };
}
