import type { CanvasPoint } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { CanvasState } from '../CanvasState.ts';
import { deriveChosenCards } from './chosenCards.ts';
import { deriveStageEdges } from './stageEdges.ts';

/** On the screen; what lies closer is found first. */
const widths = [4, 18];

/** From afar edges have no elements of their own that the pointer could hit. */
export function findEdgeAt(state: CanvasState, { x, y }: CanvasPoint): string | undefined {
  const { shift } = deriveChosenCards(state);
  const pen = new OffscreenCanvas(1, 1).getContext('2d')!;
  for (const width of widths) {
    pen.lineWidth = width / state.viewport.zoom;
    const edge = deriveStageEdges(state).findLast(({ path, motion }) =>
      motion === 'moved'
        ? pen.isPointInStroke(new Path2D(path), x - shift.x, y - shift.y)
        : pen.isPointInStroke(new Path2D(path), x, y),
    );
    if (edge) return edge.id;
  }
  return undefined;
}
