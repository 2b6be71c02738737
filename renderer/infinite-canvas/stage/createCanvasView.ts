import type { CanvasPoint } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { clamp } from '../../../shared/clamp.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { deriveDisplayedNodes } from '../runs/displayedNodes.ts';
import { canvasWorldSize, clampZoom, fitInfiniteCanvasView, snapToDevicePixel } from './canvasViewport.ts';

type ClientPoint = Pick<PointerEvent, 'clientX' | 'clientY'>;

export type CanvasView = ReturnType<typeof createCanvasView>;

/** Moves the stage over the world. */
export function createCanvasView({ store, elements }: CanvasCore) {
  const toStagePoint = ({ clientX, clientY }: ClientPoint): CanvasPoint => {
    const { left = 0, top = 0 } = elements.stage?.getBoundingClientRect() ?? {};
    return { x: clientX - left, y: clientY - top };
  };

  function toWorldPoint(point: ClientPoint): CanvasPoint {
    const { panX, panY, zoom } = store.get().viewport;
    const { x, y } = toStagePoint(point);
    return { x: (x - panX) / zoom, y: (y - panY) / zoom };
  }

  /** What lies under the pointer, or in the middle without one, stays where it is. */
  function zoomCanvasAt(targetZoom: number, pointer?: ClientPoint): void {
    const { viewport } = store.get();
    const zoom = clampZoom(targetZoom);
    if (!elements.stage) return store.set({ viewport: { ...viewport, zoom } });
    const { clientWidth, clientHeight } = elements.stage;
    const anchor = pointer ? toStagePoint(pointer) : { x: clientWidth / 2, y: clientHeight / 2 };
    const move = (pan: number, at: number): number => snapToDevicePixel(at - ((at - pan) / viewport.zoom) * zoom);
    store.set({ viewport: { panX: move(viewport.panX, anchor.x), panY: move(viewport.panY, anchor.y), zoom } });
  }

  /** What scrolls by itself keeps the wheel, marked `data-keeps-wheel`. */
  function handleStageWheel(event: WheelEvent): void {
    const { target, deltaY } = event;
    if (target instanceof Element && target.closest('[data-keeps-wheel], textarea, select')) return;
    event.preventDefault();
    zoomCanvasAt(store.get().viewport.zoom * (deltaY > 0 ? 0.9 : 1.1), event);
  }

  function fitCanvasView(nodes: readonly WorkflowNode[] = deriveDisplayedNodes(store.get())): void {
    const { stageSize } = store.get();
    if (nodes.length === 0 || stageSize.width <= 0 || stageSize.height <= 0) return;
    store.set({ viewport: fitInfiniteCanvasView(nodes, stageSize) });
  }

  function centerViewOn(x: number, y: number): void {
    const { stageSize, viewport } = store.get();
    if (stageSize.width <= 0 || stageSize.height <= 0) return;
    const { zoom } = viewport;
    store.set({
      viewport: {
        panX: snapToDevicePixel(stageSize.width / 2 - x * zoom),
        panY: snapToDevicePixel(stageSize.height / 2 - y * zoom),
        zoom,
      },
    });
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
    fitCanvasView,
    centerViewOn,
    handleMinimapPointerDown,
  };
}
