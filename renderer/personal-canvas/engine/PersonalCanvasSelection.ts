import type { CanvasPoint, CanvasRect } from './PersonalCanvasDocument.ts';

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
  return structuredClone(selection);
}
