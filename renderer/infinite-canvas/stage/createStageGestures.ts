/*
 * Turns pointer events on the stage into panning, a marquee selection or a click on an edge.
 * Pointer down picks the gesture and notes the pointer's id and start; move and up ignore pointers
 * with another id. The start points stay in this closure, while the viewport and the marquee's box
 * live in the store, where other code can read or clear them. A pan that ends almost where it
 * began counts as a click.
 */
import type { PointerEvent } from 'react';
import type { CanvasPoint } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import { uniqueValues } from '../../../shared/uniqueValues.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { snapToDevicePixel, toWorld } from './canvasViewport.ts';
import { capturePointer } from './capturePointer.ts';
import type { CanvasSelection } from './createCanvasSelection.ts';
import type { CanvasView } from './createCanvasView.ts';
import { findEdgeAt } from './findEdgeAt.ts';
import { rectFromPoints, rectsIntersect } from './rectangles.ts';
import { deriveStageNodes } from './stageNodes.ts';

interface PanGestureState {
  pointerId: number;
  startX: number;
  startY: number;
  originPanX: number;
  originPanY: number;
}

/** Starts at a point of the stage. */
type MarqueeState = CanvasPoint & { pointerId: number };

const smallestMarquee = 6;

/** What the pointer does on the empty stage: it moves the view, or draws a box around nodes. */
export function createStageGestures(
  { store, elements }: CanvasCore,
  { toStagePoint, toWorldPoint }: CanvasView,
  { selectNodes, selectCanvasEdge, closeMenus }: CanvasSelection,
) {
  let pan: PanGestureState | null = null;
  let marquee: MarqueeState | null = null;

  function handleStagePointerDown(event: PointerEvent): void {
    const { target, button, pointerId, clientX, clientY } = event;
    // A press on one of these parts or controls, or inside one, starts no gesture and leaves the
    // menus and the selected edge alone.
    if (target instanceof Element && target.closest('[data-stage-part], button, input, textarea, select')) return;
    closeMenus();
    store.set({ selectedEdgeId: null });
    // Other buttons have closed the menus and dropped the edge by now, but start nothing.
    if (button !== 0 && button !== 1) return;
    event.preventDefault();
    // Or the keys would still go to the field that was left.
    elements.stage?.focus({ preventScroll: true, focusVisible: false });
    capturePointer(elements.stage, pointerId);
    if (button === 0 && (event.ctrlKey || event.metaKey)) {
      marquee = { pointerId, ...toStagePoint(event) };
      // The box starts with no size. Its presence in the store marks the marquee as live, and the
      // move handler does not bring it back once it has been cleared.
      store.set({ marqueeRect: rectFromPoints(marquee, marquee) });
    } else {
      const { panX, panY } = store.get().viewport;
      pan = { pointerId, startX: clientX, startY: clientY, originPanX: panX, originPanY: panY };
      elements.stage?.toggleAttribute('data-panning', true);
    }
  }

  function handleStagePointerMove(event: PointerEvent): void {
    const { pointerId, clientX, clientY } = event;
    if (marquee?.pointerId === pointerId) {
      // Escape takes it away.
      if (store.get().marqueeRect) store.set({ marqueeRect: rectFromPoints(marquee, toStagePoint(event)) });
    } else if (pan?.pointerId === pointerId) {
      const { zoom } = store.get().viewport;
      // Counted from the start of the gesture rather than from the last event, so that rounding
      // does not add up. From a pan of 100, a pointer that went from 300 to 340 gives 140 before
      // snapping.
      const panX = snapToDevicePixel(pan.originPanX + clientX - pan.startX);
      const panY = snapToDevicePixel(pan.originPanY + clientY - pan.startY);
      store.set({ viewport: { panX, panY, zoom } });
    }
  }

  function handleStagePointerUp(event: PointerEvent): void {
    const { pointerId, type, button, clientX, clientY } = event;
    if (pan?.pointerId === pointerId) {
      // Just the end point counts: an offset of 1, 1 is about 1.41 and still a click, 2, 0 is a
      // move.
      const hasMoved = Math.hypot(clientX - pan.startX, clientY - pan.startY) >= 2;
      const edgeId = type === 'pointerup' && button === 0 && !hasMoved && findEdgeAt(store.get(), toWorldPoint(event));
      if (edgeId) selectCanvasEdge(edgeId);
      pan = null;
      elements.stage?.removeAttribute('data-panning');
    }
    if (marquee?.pointerId !== pointerId) return;
    // Cleared first, so that a further event of this pointer stops at the check above.
    marquee = null;
    // Adds to the selection. This must come before marqueeRect is cleared, because
    // listNodesInMarquee reads it from the store.
    selectNodes(uniqueValues([...store.get().selectedNodeIds, ...listNodesInMarquee()]));
    store.set({ marqueeRect: null });
    if (elements.stage?.hasPointerCapture(pointerId)) elements.stage.releasePointerCapture(pointerId);
  }

  function listNodesInMarquee(): string[] {
    const state = store.get();
    const { marqueeRect, viewport } = state;
    // Measured on the stage, whatever the zoom, by the longer side: 7 by 0 selects, 6 by 6 does
    // not. A cleared box selects nothing.
    if (!marqueeRect || Math.max(marqueeRect.width, marqueeRect.height) <= smallestMarquee) return [];
    const { x, y, width, height } = marqueeRect;
    // Node rectangles are in world units, so the box is converted too: at zoom 0.5, 100 pixels
    // span 200 units. Touching a card's rectangle is a matter for rectsIntersect; the card need
    // not lie wholly inside.
    const box = rectFromPoints(toWorld(viewport, { x, y }), toWorld(viewport, { x: x + width, y: y + height }));
    return [...deriveStageNodes(state)].filter(([, { rect }]) => rectsIntersect(rect, box)).map(([id]) => id);
  }

  return { handleStagePointerDown, handleStagePointerMove, handleStagePointerUp };
}
