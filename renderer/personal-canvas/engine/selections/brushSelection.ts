import { type BrushOptions, createStrokeMask } from '../brushes/strokeMask.ts';
import type { CanvasPoint, CanvasRect, CanvasSize } from '../document/PersonalCanvasDocument.ts';
import { growRect, isEmptyRect, unionRects } from '../geometry/rects.ts';
import { combineMasks, type CoverageMask } from '../pixels/CoverageMask.ts';
import { maskToPixelSelection } from './maskToPixelSelection.ts';
import { normalizeSelectionRuns, type PersonalCanvasSelection, type SelectionRun } from './PersonalCanvasSelection.ts';
import { rasterizeSelection } from './rasterizeSelection.ts';
import { rasterizeSelectionRegion } from './selectionRegions.ts';

/** A stroke through places of the document, with a brush measured in its pixels. */
interface SelectionStroke {
  points: readonly CanvasPoint[];
  brush: BrushOptions;
  mode: 'add' | 'subtract';
}

/**
 * Adds a stroke to a selection, or takes it away. Inside is what the brush covers by half; its softness becomes the
 * feather of a new selection.
 */
export function brushSelection(
  selection: PersonalCanvasSelection | null,
  { points, brush, mode }: SelectionStroke,
  { width, height }: CanvasSize,
): PersonalCanvasSelection | null {
  const bounds = points.reduce<CanvasRect | null>(
    (rect, { x, y }) => unionRects(rect, { x, y, width: 0, height: 0 }),
    null,
  );
  const region = bounds && growRect(bounds, brush.size / 2 + 1, width, height);
  if (!region || isEmptyRect(region)) return selection;
  const known = listRuns(selection, width, height);
  const before = rasterizeSelectionRegion({ type: 'pixels', runs: known, feather: 0 }, region, width, height);
  const places = points.map(({ x, y }) => ({ x: x - region.x, y: y - region.y }));
  const stroke = createStrokeMask(region.width, region.height, places, brush).mask;
  const inside = combineMasks(before, stroke, mode).map((covered) => (covered < 128 ? 0 : 255));
  const painted = listMaskRuns(inside, region.width, region.height);
  const runs = normalizeSelectionRuns([
    ...cutOut(known, region),
    ...painted.map((run) => ({ ...run, x: run.x + region.x, y: run.y + region.y })),
  ]);
  const feather = selection?.feather ?? Math.round((brush.size * (1 - brush.hardness / 100)) / 4);
  return runs.length > 0 ? { type: 'pixels', runs, feather } : null;
}

/** The pixels of a selection without its soft edge. */
function listRuns(selection: PersonalCanvasSelection | null, width: number, height: number): SelectionRun[] {
  if (!selection) return [];
  if (selection.type === 'pixels' && !selection.inverted) return selection.runs;
  return listMaskRuns(rasterizeSelection({ ...selection, feather: 0 }, width, height), width, height);
}

function listMaskRuns(mask: CoverageMask, width: number, height: number): SelectionRun[] {
  const { selection } = maskToPixelSelection(mask, width, height);
  return selection?.type === 'pixels' ? selection.runs : [];
}

/** What lies beside a region. */
const cutOut = (runs: readonly SelectionRun[], region: CanvasRect): SelectionRun[] =>
  runs.flatMap((run) => {
    if (run.y < region.y || run.y >= region.y + region.height) return [run];
    const [end, regionEnd] = [run.x + run.width, region.x + region.width];
    const left = { ...run, width: Math.min(end, region.x) - run.x };
    const start = Math.max(run.x, regionEnd);
    return [left, { ...run, x: start, width: end - start }].filter(({ width }) => width > 0);
  });
