import { clamp } from '../../shared/clamp.ts';

/** Where a card lies in its list, in pixels. */
export interface CardPlace {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** What rows come close to, and the last one has when it is not full. */
const rowHeight = 210;
const usualCaption = 44;
const gap = 14;
const rowGap = 18;
/** Longer pictures than these lie whole in a card of such a shape. */
const narrowest = 9 / 16;
const widest = 4;

/** Whether `fillRows` gives the picture a card of its very shape. */
export const fillsCard = (ratio: number): boolean => ratio >= narrowest && ratio <= widest;

/** Pictures with their captions in full rows, each row of one height and each card as wide as its ratio asks. */
export function fillRows(ratios: readonly number[], width: number, captionHeight = usualCaption): CardPlace[] {
  const places: CardPlace[] = [];
  let row: number[] = [];
  let top = 0;
  const heightOf = (shapes: number[]): number =>
    (width - gap * (shapes.length - 1)) / shapes.reduce((sum, shape) => sum + shape, 0);
  const endRow = (height: number): void => {
    let left = 0;
    for (const shape of row) {
      places.push({ left, top, width: shape * height, height: height + captionHeight });
      left += shape * height + gap;
    }
    top += height + captionHeight + rowGap;
    row = [];
  };
  for (const ratio of ratios) {
    const shape = clamp(ratio, narrowest, widest);
    const isBetterWithout = heightOf(row) - rowHeight < rowHeight - heightOf([...row, shape]);
    if (row.length > 0 && isBetterWithout) endRow(heightOf(row));
    row.push(shape);
  }
  if (row.length > 0) endRow(Math.min(rowHeight, heightOf(row)));
  return places;
}

const narrowestTile = 150;

/** Square pictures with two lines below them, all of one size. */
export function arrangeTiles(count: number, width: number): CardPlace[] {
  const columns = Math.max(1, Math.floor((width + gap) / (narrowestTile + gap)));
  const size = (width - gap * (columns - 1)) / columns;
  return Array.from({ length: count }, (_, index) => ({
    left: (index % columns) * (size + gap),
    top: Math.floor(index / columns) * (size + usualCaption + rowGap),
    width: size,
    height: size + usualCaption,
  }));
}

/** Entries of these heights below each other. */
export function stackEntries(heights: readonly number[], width: number): CardPlace[] {
  let top = 0;
  return heights.map((height) => {
    const place = { left: 0, top, width, height };
    top += height;
    return place;
  });
}
