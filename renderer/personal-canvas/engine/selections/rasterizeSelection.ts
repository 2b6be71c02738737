import { clamp } from '../../../../shared/clamp.ts';
import { invertMask, type CoverageMask } from '../pixels/CoverageMask.ts';
import { featherMask } from './featherMask.ts';
import type { CanvasPoint } from '../document/PersonalCanvasDocument.ts';
import type { PersonalCanvasSelection } from './PersonalCanvasSelection.ts';

/** The selection's coverage of a grid that it is already scaled to; a pixel counts as inside when its centre is. */
export function rasterizeSelection(selection: PersonalCanvasSelection, width: number, height: number): CoverageMask {
  const mask = new Uint8Array(width * height);
  /** Covers the pixels of a row whose centres lie from `left` up to, but not including, `right`. */
  const fillRow = (row: number, left: number, right: number): void => {
    const start = clamp(Math.ceil(left - 0.5), 0, width);
    mask.fill(255, row * width + start, row * width + clamp(Math.ceil(right - 0.5), start, width));
  };

  if (selection.type === 'pixels') {
    for (const { x, y, width: length } of selection.runs) if (y >= 0 && y < height) fillRow(y, x, x + length);
  } else {
    for (let row = 0; row < height; row += 1) {
      const crossings = findCrossings(selection, row + 0.5);
      for (let index = 0; index + 1 < crossings.length; index += 2) {
        fillRow(row, crossings[index]!, crossings[index + 1]!);
      }
    }
  }
  const feathered = selection.feather > 0 ? featherMask(mask, width, height, selection.feather) : mask;
  return selection.inverted ? invertMask(feathered) : feathered;
}

/** Where the outline crosses a line, from left to right: the shape lies between each odd one and the next. */
function findCrossings(selection: Exclude<PersonalCanvasSelection, { type: 'pixels' }>, y: number): number[] {
  if (selection.type === 'lasso') return crossPolygon(selection.points, y).toSorted((a, b) => a - b);
  const { x, y: top, width, height } = selection;
  if (y < top || y >= top + height) return [];
  if (selection.type === 'rectangle') return [x, x + width];
  const halfWidth = (width / 2) * Math.sqrt(Math.max(0, 1 - ((y - top) / (height / 2) - 1) ** 2));
  return [x + width / 2 - halfWidth, x + width / 2 + halfWidth];
}

/** By the even-odd rule. */
export const pointInPolygon = ({ x, y }: CanvasPoint, points: readonly CanvasPoint[]): boolean =>
  crossPolygon(points, y).filter((crossing) => x < crossing).length % 2 === 1;

/** Where the edges of a polygon cross a line, in the order of its points. */
function crossPolygon(points: readonly CanvasPoint[], y: number): number[] {
  const crossings: number[] = [];
  let from = points.at(-1)!;
  for (const to of points) {
    if (from.y > y !== to.y > y) crossings.push(from.x + ((to.x - from.x) * (y - from.y)) / (to.y - from.y));
    from = to;
  }
  return crossings;
}
