import { clamp } from '../../../shared/clamp.ts';
import type { CanvasPoint, CanvasRect } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import { keepReferences } from '../../utils/keepReferences.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { canvasWorldSize, clampZoom, findCentre, placeInView, snapToDevicePixel, toWorld } from './canvasViewport.ts';

type ClientPoint = Pick<PointerEvent, 'clientX' | 'clientY'>;

export type CanvasView = ReturnType<typeof createCanvasView>;

/** Moves the stage over the world. */
export function createCanvasView({ store, elements }: CanvasCore) {
  const toStagePoint = ({ clientX, clientY }: ClientPoint): CanvasPoint => {
    const { left = 0, top = 0 } = elements.stage?.getBoundingClientRect() ?? {};
    return { x: clientX - left, y: clientY - top };
  };

  const toWorldPoint = (point: ClientPoint): CanvasPoint => toWorld(store.get().viewport, toStagePoint(point));

  /** What lies under the pointer, or in the middle without one, stays where it is. */
  function zoomCanvasAt(targetZoom: number, pointer?: ClientPoint): void {
    const { viewport, stageSize } = store.get();
    const zoom = clampZoom(targetZoom);
    if (!elements.stage) return store.set({ viewport: { ...viewport, zoom } });
    const anchor = pointer ? toStagePoint(pointer) : findCentre(stageSize);
    store.set({ viewport: placeInView(toWorld(viewport, anchor), anchor, zoom) });
  }

  /** What scrolls by itself keeps the wheel, marked `data-keeps-wheel`, but for a pinch, which comes with `ctrlKey`. */
  function handleStageWheel(event: WheelEvent): void {
    const { target, deltaX, deltaY, ctrlKey } = event;
    if (!ctrlKey && target instanceof Element && target.closest('[data-keeps-wheel], [role=menu], textarea, select'))
      return;
    event.preventDefault();
    if (Math.abs(deltaX) > Math.abs(deltaY)) return;
    zoomCanvasAt(store.get().viewport.zoom * (deltaY > 0 ? 0.9 : 1.1) ** countNotches(event), event);
  }

  /** For moves that didn't begin here. */
  function followSheet({ x, y }: CanvasPoint): void {
    const { viewport } = store.get();
    const isElsewhere = Math.max(Math.abs(x - viewport.panX), Math.abs(y - viewport.panY)) >= 1;
    if (isElsewhere) store.set({ viewport: { ...viewport, panX: x, panY: y } });
  }

  function centerViewOn(x: number, y: number): void {
    const { stageSize, viewport } = store.get();
    if (stageSize.width > 0) store.set({ viewport: placeInView({ x, y }, findCentre(stageSize), viewport.zoom) });
  }

  /** Moves the view no further than it must to bring a part of the stage into sight. */
  function revealOnStage({ x, y, width, height }: CanvasRect): void {
    const { stageSize, viewport } = store.get();
    const panX = snapToDevicePixel(viewport.panX + findShift(x, width, stageSize.width));
    const panY = snapToDevicePixel(viewport.panY + findShift(y, height, stageSize.height));
    store.set({ viewport: keepReferences(viewport, { ...viewport, panX, panY }) });
  }

  /** The view follows the pointer over the minimap until it is released. */
  function handleMinimapPointerDown(event: ClientPoint & { currentTarget: Element }): void {
    const track = event.currentTarget;
    const follow = ({ clientX, clientY }: ClientPoint): void => {
      const { left, top, width, height } = track.getBoundingClientRect();
      centerViewOn(
        clamp((clientX - left) / width, 0, 1) * canvasWorldSize.width,
        clamp((clientY - top) / height, 0, 1) * canvasWorldSize.height,
      );
    };
    const release = new AbortController();
    const { signal } = release;
    follow(event);
    addEventListener('pointermove', follow, { signal });
    for (const end of ['pointerup', 'pointercancel']) addEventListener(end, () => release.abort(), { signal });
  }

  return {
    toStagePoint,
    toWorldPoint,
    zoomCanvasAt,
    handleStageWheel,
    followSheet,
    centerViewOn,
    revealOnStage,
    handleMinimapPointerDown,
  };
}

/** The status line lies below. */
const revealMargin = 56;

/** How far something must move to lie within the room; of what is too long the beginning is shown. */
function findShift(start: number, length: number, room: number): number {
  const toStart = revealMargin - start;
  const toEnd = room - revealMargin - start - length;
  return toStart > 0 || toEnd < toStart ? toStart : Math.min(0, toEnd);
}

/** A mouse sends one event for each notch, a touch pad many small ones for each movement of the fingers. */
function countNotches({ deltaY, deltaMode, ctrlKey }: WheelEvent): number {
  if (deltaMode !== WheelEvent.DOM_DELTA_PIXEL) return 1;
  // The fingers of a pinch keep their distance on the stage.
  const notch = ctrlKey ? 10 : 100 / devicePixelRatio;
  return Math.min(1, Math.abs(deltaY) / notch || 1);
}
