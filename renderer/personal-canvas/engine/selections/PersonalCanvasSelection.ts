import type { CanvasPoint, CanvasRect } from '../document/PersonalCanvasDocument.ts';

/** A selected area; its feather is measured in the pixels of its own grid. */
export type PersonalCanvasSelection = SelectionShape & {
  feather: number;
  /** Everything outside the shape is selected. */
  inverted?: boolean;
};

type SelectionShape =
  | ({ type: 'rectangle' | 'ellipse' } & CanvasRect)
  | { type: 'lasso'; points: CanvasPoint[] }
  | { type: 'pixels'; runs: SelectionRun[] };

/** The pixels x to x + width - 1 of row y. */
export interface SelectionRun {
  x: number;
  y: number;
  width: number;
}

export function cloneSelection<Selection extends PersonalCanvasSelection | null>(selection: Selection): Selection {
  if (selection?.type === 'pixels') return { ...selection, runs: selection.runs.map((run) => ({ ...run })) };
  if (selection?.type === 'lasso') return { ...selection, points: selection.points.map((point) => ({ ...point })) };
  return selection && { ...selection };
}

/** Sorted by row and column, with runs that overlap or touch joined into one. */
export function normalizeSelectionRuns(runs: readonly SelectionRun[]): SelectionRun[] {
  const sorted = runs
    .filter(({ x, y, width }) => Number.isFinite(x) && Number.isFinite(y) && width > 0)
    .map(({ x, y, width }) => ({ x: Math.floor(x), y: Math.floor(y), width: Math.max(1, Math.ceil(width)) }))
    .toSorted((a, b) => a.y - b.y || a.x - b.x);
  const joined: SelectionRun[] = [];
  for (const run of sorted) {
    const last = joined.at(-1);
    if (last?.y === run.y && run.x <= last.x + last.width) {
      last.width = Math.max(last.width, run.x + run.width - last.x);
    } else {
      joined.push(run);
    }
  }
  return joined;
}

/** The same selection in another pixel grid. Runs cover every pixel there that they touch. */
export function transformSelection<Selection extends PersonalCanvasSelection | null>(
  selection: Selection,
  scaleX: number,
  scaleY: number,
  offsetX = 0,
  offsetY = 0,
): Selection {
  if (!selection) return selection;
  const feather = selection.feather * Math.max(Math.abs(scaleX), Math.abs(scaleY));
  if (selection.type === 'lasso') {
    const points = selection.points.map(({ x, y }) => ({ x: x * scaleX + offsetX, y: y * scaleY + offsetY }));
    return { ...selection, feather, points };
  }
  if (selection.type === 'pixels') {
    const runs = selection.runs.flatMap((run) => {
      const x = Math.floor(run.x * scaleX + offsetX);
      const width = Math.max(1, Math.ceil((run.x + run.width) * scaleX + offsetX) - x);
      const top = Math.floor(run.y * scaleY + offsetY);
      const rows = Math.max(1, Math.ceil((run.y + 1) * scaleY + offsetY) - top);
      return Array.from({ length: rows }, (_, row) => ({ x, y: top + row, width }));
    });
    return { ...selection, feather, runs: normalizeSelectionRuns(runs) };
  }
  return {
    ...selection,
    feather,
    x: selection.x * scaleX + offsetX,
    y: selection.y * scaleY + offsetY,
    width: selection.width * scaleX,
    height: selection.height * scaleY,
  };
}
