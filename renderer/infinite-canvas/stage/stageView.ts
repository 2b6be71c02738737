import type { CanvasRect, CanvasSize } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { deriveHiddenNodeIds } from './collapsedGroupNodeIds.ts';
import { containsRect, rectsIntersect } from './rectangles.ts';
import { deriveStageNodes, type StageNode, type StageNodes } from './stageNodes.ts';

/** Drawn around the view, so that what comes into it is there already. */
const margin = 300;

/** What is drawn is chosen anew when less than this is left of the margin: the steps between only move it. */
const smallestMargin = 60;

/** The part of the world that is drawn; null for all of it, until the stage is measured. */
export const deriveDrawnArea = createDerivation(
  ({ viewport: { panX, panY, zoom }, stageSize }: CanvasState) => [panX, panY, zoom, stageSize] as const,
  createAreaKeeper(),
);

function createAreaKeeper() {
  let known: { area: CanvasRect; zoom: number } | undefined;
  return (panX: number, panY: number, zoom: number, { width, height }: CanvasSize): CanvasRect | null => {
    if (width === 0) return null;
    const growView = (length: number): CanvasRect => ({
      x: (-panX - length) / zoom,
      y: (-panY - length) / zoom,
      width: (width + 2 * length) / zoom,
      height: (height + 2 * length) / zoom,
    });
    if (known?.zoom !== zoom || !containsRect(known.area, growView(smallestMargin))) {
      known = { area: growView(margin), zoom };
    }
    return known.area;
  };
}

/** The selected card stays, also out of sight: somebody may be typing in it. */
export const deriveCardsInView = createDerivation(
  (state: CanvasState) =>
    [deriveDrawnArea(state), deriveStageNodes(state), deriveHiddenNodeIds(state), state.selectedNodeId] as const,
  (area, nodes, hiddenIds, selectedNodeId) =>
    [...nodes.values()].filter(
      ({ node: { id }, rect }) =>
        !hiddenIds.has(id) && (id === selectedNodeId || area === null || rectsIntersect(area, rect)),
    ),
);

/** Where more are in view none could be read, and all are drawn from afar, without their controls. */
const mostReadableCards = 80;

export const selectIsFromAfar = (state: CanvasState): boolean => deriveCardsInView(state).length > mostReadableCards;

/** While the view is only moved, the last cards that left it stay: it often swings back, and they take long to draw. */
export const deriveDrawnCards = createDerivation(
  (state: CanvasState) =>
    [deriveCardsInView(state), deriveStageNodes(state), deriveHiddenNodeIds(state), state.viewport.zoom] as const,
  createCardKeeper(),
);

function createCardKeeper() {
  let lately: readonly StageNode[] = [];
  let scene: readonly unknown[] = [];
  return (cardsInView: readonly StageNode[], ...next: [StageNodes, ReadonlySet<string>, number]) => {
    const isOnlyMoved = next.every((part, index) => part === scene[index]);
    const cards = new Set([...cardsInView, ...(isOnlyMoved ? lately : [])]);
    lately = [...cards].slice(0, cardsInView.length + mostReadableCards);
    scene = next;
    // Always in the project's order: the browser lays out anew what changes its place among the others.
    const drawn = new Set(lately);
    return new Set([...next[0].values()].filter((card) => drawn.has(card)));
  };
}
