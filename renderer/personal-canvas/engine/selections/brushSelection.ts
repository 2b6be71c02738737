import { type BrushOptions, placeDabs, stampBrushDab } from '../brushes/strokeMask.ts';
import type { CanvasPoint, CanvasSize } from '../document/PersonalCanvasDocument.ts';
import { listGridTiles } from '../geometry/listGridTiles.ts';
import type { CoverageMask } from '../pixels/CoverageMask.ts';
import { maskToPixelSelection } from './maskToPixelSelection.ts';
import { normalizeSelectionRuns, type PersonalCanvasSelection, type SelectionRun } from './PersonalCanvasSelection.ts';
import { rasterizeSelection } from './rasterizeSelection.ts';

const tileSize = 256;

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
  size: CanvasSize,
): PersonalCanvasSelection | null {
  const before = listRuns(selection, size);
  const stroke = listStrokeRuns(points, brush, size);
  const runs = normalizeSelectionRuns(mode === 'add' ? [...before, ...stroke] : cutOut(before, stroke));
  const feather = selection?.feather ?? Math.round((brush.size * (1 - brush.hardness / 100)) / 4);
  return runs.length > 0 ? { type: 'pixels', runs, feather } : null;
}

/** Tile by tile: a long stroke touches little of the rect around it. */
function listStrokeRuns(points: readonly CanvasPoint[], brush: BrushOptions, { width, height }: CanvasSize) {
  const dabs = placeDabs(points, brush);
  const reach = brush.size / 2;
  return listGridTiles({ x: 0, y: 0, width, height }, tileSize, width, height).flatMap((tile) => {
    const [right, bottom] = [tile.x + tile.width + reach, tile.y + tile.height + reach];
    const near = dabs.filter(({ x, y }) => x > tile.x - reach && x < right && y > tile.y - reach && y < bottom);
    if (near.length === 0) return [];
    const mask = new Uint8Array(tile.width * tile.height);
    for (const { x, y } of near) stampBrushDab(mask, tile.width, tile.height, { x: x - tile.x, y: y - tile.y }, brush);
    const inside = mask.map((covered) => (covered < 128 ? 0 : 255));
    return listMaskRuns(inside, tile).map((run) => ({ ...run, x: run.x + tile.x, y: run.y + tile.y }));
  });
}

/** The pixels of a selection without its soft edge. */
function listRuns(selection: PersonalCanvasSelection | null, size: CanvasSize): SelectionRun[] {
  if (!selection) return [];
  if (selection.type === 'pixels' && !selection.inverted) return selection.runs;
  return listMaskRuns(rasterizeSelection({ ...selection, feather: 0 }, size.width, size.height), size);
}

function listMaskRuns(mask: CoverageMask, { width, height }: CanvasSize): SelectionRun[] {
  const { selection } = maskToPixelSelection(mask, width, height);
  return selection?.type === 'pixels' ? selection.runs : [];
}

/** What the holes leave of the runs. */
function cutOut(runs: readonly SelectionRun[], holes: readonly SelectionRun[]): SelectionRun[] {
  const rows = Map.groupBy(normalizeSelectionRuns(holes), ({ y }) => y);
  return runs.flatMap(({ x, y, width }) => {
    let start = x;
    const parts = (rows.get(y) ?? []).map((hole) => {
      const part = { x: start, y, width: Math.min(hole.x, x + width) - start };
      start = Math.max(start, hole.x + hole.width);
      return part;
    });
    return [...parts, { x: start, y, width: x + width - start }];
  });
}
