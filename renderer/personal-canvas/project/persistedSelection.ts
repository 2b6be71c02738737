/*
 * Converts selections between the editor's form and the stored one, which holds points or runs.
 * Rectangles and ellipses are stored as two opposite corners, and their size is worked out again
 * on reading. No selection is undefined when stored and null in the editor.
 */
import { cloneSelection, type PersonalCanvasSelection } from '../engine/selections/PersonalCanvasSelection.ts';
import type { PersistedSelection } from './PersonalCanvasNode.ts';

export function toPersistedSelection(
  selection: PersonalCanvasSelection | null | undefined,
): PersistedSelection | undefined {
  if (!selection) return undefined;
  const copy = cloneSelection(selection);
  const common = { kind: copy.type, feather: copy.feather, inverted: copy.inverted };
  if (copy.type === 'pixels') return { ...common, runs: copy.runs };
  if (copy.type === 'lasso') return { ...common, points: copy.points };
  const { x, y, width, height } = copy;
  // From x 10, y 20, width 30, height 40 come the corners (10, 20) and (40, 60); reading gives the
  // width back as 40 − 10.
  const points = [
    { x, y },
    { x: x + width, y: y + height },
  ];
  return { ...common, points };
}

export function fromPersistedSelection(stored: PersistedSelection | null | undefined): PersonalCanvasSelection | null {
  if (!stored) return null;
  const { kind, points = [], runs = [], feather, inverted } = stored;
  const common = { feather, inverted };
  if (kind === 'pixels') return cloneSelection({ ...common, type: kind, runs });
  // Any other kind is read as a lasso.
  if (kind !== 'rectangle' && kind !== 'ellipse') return cloneSelection({ ...common, type: 'lasso', points });
  // Without points this gives an empty area at 0, 0, and with one point an empty area there.
  const [start = { x: 0, y: 0 }, end = start] = points;
  return { ...common, type: kind, x: start.x, y: start.y, width: end.x - start.x, height: end.y - start.y };
}
