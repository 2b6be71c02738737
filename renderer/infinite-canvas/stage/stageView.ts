import type { CanvasRect } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { deriveHiddenNodeIds } from './collapsedGroupNodeIds.ts';
import { rectsIntersect } from './rectangles.ts';
import { deriveStageEdges, type StageEdge } from './stageEdges.ts';
import { deriveStageNodes, type StageNode } from './stageNodes.ts';

/** Drawn around the view, so that what comes into it is there already. */
const margin = 300;

/** What is drawn is chosen anew after each such stretch of the way, so that the steps between only move it. */
const stretch = 240;

/** The part of the world that is drawn; null for all of it, until the stage is measured. */
const deriveDrawnArea = createDerivation(
  ({ viewport: { panX, panY, zoom }, stageSize }: CanvasState) =>
    [Math.round(panX / stretch), Math.round(panY / stretch), zoom, stageSize] as const,
  (stretchesX, stretchesY, zoom, { width, height }): CanvasRect | null =>
    width === 0
      ? null
      : {
          x: (-stretchesX * stretch - margin) / zoom,
          y: (-stretchesY * stretch - margin) / zoom,
          width: (width + 2 * margin) / zoom,
          height: (height + 2 * margin) / zoom,
        },
);

/** The selected card stays, also out of sight: somebody may be typing in it. */
export const selectCardsInView: (state: CanvasState) => ReadonlySet<StageNode> = createDerivation(
  (state: CanvasState) =>
    [deriveDrawnArea(state), deriveStageNodes(state), deriveHiddenNodeIds(state), state.selectedNodeId] as const,
  keepSet((area, nodes, hiddenIds, selectedNodeId) =>
    [...nodes.values()].filter(
      ({ node: { id }, rect }) =>
        !hiddenIds.has(id) && (id === selectedNodeId || area === null || rectsIntersect(area, rect)),
    ),
  ),
);

export const selectEdgesInView: (state: CanvasState) => ReadonlySet<StageEdge> = createDerivation(
  (state: CanvasState) => [deriveDrawnArea(state), deriveStageEdges(state)] as const,
  keepSet((area, edges) => edges.filter(({ bounds }) => area === null || rectsIntersect(area, bounds))),
);

/** The same set as long as it has the same members: most steps of a gesture change nothing of it. */
function keepSet<Inputs extends unknown[], Item>(list: (...inputs: Inputs) => Item[]) {
  let known: ReadonlySet<Item> = new Set();
  return (...inputs: Inputs): ReadonlySet<Item> => {
    const items = list(...inputs);
    if (items.length !== known.size || items.some((item) => !known.has(item))) known = new Set(items);
    return known;
  };
}
