import type { CanvasRect } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { CanvasState } from '../CanvasState.ts';
import { deriveHiddenNodeIds } from './collapsedGroupNodeIds.ts';
import { deriveStageNodes } from './stageNodes.ts';

/** Drawn around the view, so that what comes into it is there already. */
const margin = 240;
const mostDetailedCards = 80;

/** Whether any of it can be seen. Only that much of the world is drawn. */
export function isInView({ viewport, stageSize }: CanvasState, { x, y, width, height }: CanvasRect): boolean {
  const { panX, panY, zoom } = viewport;
  return (
    x * zoom + panX <= stageSize.width + margin &&
    y * zoom + panY <= stageSize.height + margin &&
    (x + width) * zoom + panX >= -margin &&
    (y + height) * zoom + panY >= -margin
  );
}

/** The cards to draw. Where so many are in view that none can be read, they are drawn without their insides. */
export function listCardsInView(state: CanvasState): { nodeIds: string[]; areDetailed: boolean } {
  const hiddenIds = deriveHiddenNodeIds(state);
  const { selectedNodeId } = state;
  const nodeIds = [...deriveStageNodes(state)]
    .filter(([id, { rect }]) => !hiddenIds.has(id) && (id === selectedNodeId || isInView(state, rect)))
    .map(([id]) => id);
  return { nodeIds, areDetailed: nodeIds.length <= mostDetailedCards };
}
