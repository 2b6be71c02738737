import type { CanvasRect } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { CanvasState } from '../CanvasState.ts';
import { deriveHiddenNodeIds } from './collapsedGroupNodeIds.ts';
import { deriveStageEdges, type StageEdge } from './stageEdges.ts';
import { deriveStageNodes, type StageNode } from './stageNodes.ts';

/** Drawn around the view, so that what comes into it is there already. */
const margin = 240;

/** Whether any of it can be seen. Only that much of the world is drawn, and all of it until the stage is measured. */
export function isInView({ viewport, stageSize }: CanvasState, { x, y, width, height }: CanvasRect): boolean {
  if (stageSize.width === 0) return true;
  const { panX, panY, zoom } = viewport;
  return (
    x * zoom + panX <= stageSize.width + margin &&
    y * zoom + panY <= stageSize.height + margin &&
    (x + width) * zoom + panX >= -margin &&
    (y + height) * zoom + panY >= -margin
  );
}

/** The selected card stays, also out of sight: somebody may be typing in it. */
export const selectCardsInView = keepSet((state: CanvasState): StageNode[] => {
  const hiddenIds = deriveHiddenNodeIds(state);
  const { selectedNodeId } = state;
  return [...deriveStageNodes(state).values()].filter(
    ({ node: { id }, rect }) => !hiddenIds.has(id) && (id === selectedNodeId || isInView(state, rect)),
  );
});

export const selectEdgesInView = keepSet((state: CanvasState): StageEdge[] =>
  deriveStageEdges(state).filter(({ bounds }) => isInView(state, bounds)),
);

/** The same set as long as it has the same members: most steps of a gesture change nothing of it. */
function keepSet<Item>(list: (state: CanvasState) => Item[]): (state: CanvasState) => ReadonlySet<Item> {
  let known: ReadonlySet<Item> = new Set();
  return (state) => {
    const items = list(state);
    if (items.length !== known.size || items.some((item) => !known.has(item))) known = new Set(items);
    return known;
  };
}
