import { canvasViewKeyPrefixes, keep } from '../../page/pageStorage.ts';
import { clamp } from '../../../shared/clamp.ts';
import { effectiveCropRect } from '../engine/geometry/cropGeometry.ts';
import { clampZoom, zoomAroundPoint } from '../engine/geometry/editorView.ts';
import type { CanvasRect, PersonalCanvasDocument } from '../engine/document/PersonalCanvasDocument.ts';
import type { EditorContext } from './EditorContext.ts';
import type { EditorState } from './EditorState.ts';

const margin = 72;
const largestFit = 4;

export function proxyCropRect(document: PersonalCanvasDocument): CanvasRect {
  const { width, height, proxyWidth, proxyHeight, cropRect } = document;
  const crop = effectiveCropRect(cropRect, width, height);
  const left = Math.round((crop.x * proxyWidth) / width);
  const top = Math.round((crop.y * proxyHeight) / height);
  const right = Math.round(((crop.x + crop.width) * proxyWidth) / width);
  const bottom = Math.round(((crop.y + crop.height) * proxyHeight) / height);
  return { x: left, y: top, width: Math.max(1, right - left), height: Math.max(1, bottom - top) };
}

/** The part of the proxy that the canvas area shows: all of it while it is being cropped. */
export function findViewport({ activeTool, document }: EditorState): CanvasRect {
  if (activeTool !== 'crop') return proxyCropRect(document);
  return { x: 0, y: 0, width: document.proxyWidth, height: document.proxyHeight };
}

/** How the picture lies on the screen. */
export function createView({ store, dispatch, elements }: EditorContext) {
  let fittedZoom: number | null = null;

  /** Shows a size of proxy pixels whole and in the middle: that of the shown part, unless another is given. */
  function fitEditorView(width?: number, height?: number): void {
    const area = elements.canvasArea;
    const shown = findViewport(store.get());
    const [shownWidth, shownHeight] = [width ?? shown.width, height ?? shown.height];
    if (!area || !shownWidth || !shownHeight) return;
    const areaWidth = Math.max(120, area.clientWidth - margin);
    const areaHeight = Math.max(120, area.clientHeight - margin);
    const zoom = clampZoom(Math.min(areaWidth / shownWidth, areaHeight / shownHeight, largestFit));
    store.set({ viewPan: { x: 0, y: 0 } });
    dispatch({ type: 'view/set-zoom', zoom });
    fittedZoom = store.get().zoom;
  }

  /** A picture that is shown whole stays so when the window or a panel changes its size. */
  function keepFitted(): void {
    const { zoom, viewPan } = store.get();
    if (zoom === fittedZoom && viewPan.x === 0 && viewPan.y === 0) fitEditorView();
  }

  /** Fits the view as soon as the page has taken on its new layout. */
  function fitSoon(): void {
    setTimeout(() => fitEditorView());
  }

  function zoomBy(factor: number): void {
    dispatch({ type: 'view/set-zoom', zoom: store.get().zoom * factor });
  }

  /** The point under the pointer stays where it is. */
  function handleWheelZoom(event: WheelEvent): void {
    event.preventDefault();
    const box = elements.canvasArea?.getBoundingClientRect();
    if (!box || event.deltaY === 0) return; // turned sideways
    const { zoom, viewPan } = store.get();
    const newZoom = clampZoom(zoom * (event.deltaY > 0 ? 0.9 : 1.1));
    if (newZoom === zoom) return;
    const pointer = { x: event.clientX - box.left, y: event.clientY - box.top };
    store.set({ viewPan: zoomAroundPoint(viewPan, zoom, newZoom, pointer, box) });
    dispatch({ type: 'view/set-zoom', zoom: newZoom });
  }

  function setSplitPosition(position: number): void {
    store.set({ splitPosition: clamp(position, 0.02, 0.98) });
  }

  function rememberView(): void {
    const { props, loadState, currentProjectId, zoom, viewPan: pan } = store.get();
    if (!props.rememberView || loadState !== 'ready' || !currentProjectId) return;
    keep(canvasViewKeyPrefixes.personal + currentProjectId, JSON.stringify({ zoom, pan }));
  }

  const start = (): (() => void) =>
    store.watch(({ zoom, viewPan, currentProjectId }) => [zoom, viewPan, currentProjectId], rememberView);

  return { fitEditorView, keepFitted, fitSoon, zoomBy, handleWheelZoom, setSplitPosition, start };
}
