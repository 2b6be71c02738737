import { combineStops } from '../../utils/combineStops.ts';
import type { CanvasRect, CanvasSize } from '../engine/document/PersonalCanvasDocument.ts';
import { defaultTileSize, listGridTiles } from '../engine/geometry/listGridTiles.ts';
import {
  clampRect,
  growRect,
  intersectRects,
  isEmptyRect,
  sameRect,
  scaleRect,
  unionRects,
} from '../engine/geometry/rects.ts';
import { findDifference } from '../engine/pixels/findDifference.ts';
import type { RasterImage } from '../engine/pixels/RasterImage.ts';
import { createCanvas } from './canvasPictures.ts';
import { findViewport } from './createView.ts';
import { drawForScreen, findReduction } from './drawForScreen.ts';
import type { EditorContext } from './EditorContext.ts';

const restTime = 120;
/** Anything longer holds up the pointer. */
const longestWork = 25;
/** In pixels of the picture. What changes more waits for the rest. */
const largestRepair = 700_000;
/** Its tiles begin at whole pixels at any reduction. */
const smallGrid = 64;
/** In proxy pixels. */
const sharpeningReach = 3;

interface Detail {
  canvas: HTMLCanvasElement;
  place: CanvasRect;
  reduction: number;
  /** As it was when this was drawn. */
  proxy: RasterImage;
}

/**
 * Lays the picture's own pixels over its proxy where that is shown enlarged: specks and edges are judged on them. Strokes
 * and other small changes are there at once, everything else as soon as the picture rests.
 */
export function layDetail({ store, elements }: EditorContext, root: HTMLElement, isOriginal: boolean) {
  let shown: Detail | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let drawings = 0;

  const readProxy = (): RasterImage => {
    const { rasterEngine, document } = store.get();
    return isOriginal ? rasterEngine!.proxy : rasterEngine!.renderComposite(document);
  };

  const readPicture = (place: CanvasRect): RasterImage => {
    const { rasterEngine, document } = store.get();
    return isOriginal ? rasterEngine!.readSource(place) : rasterEngine!.renderFullResolutionRegion(document, place);
  };

  /** To be called whenever the proxy was drawn. */
  function renew(): void {
    const { rasterEngine, pointerOperation } = store.get();
    const painted = isOriginal ? null : rasterEngine!.takeChangedRect();
    const proxy = readProxy();
    const changed = shown && unionRects(painted, findDifference(shown.proxy, proxy));
    if (shown && changed) {
      shown.proxy = proxy;
      // A layer that is being dragged has to follow the pointer first.
      if (painted || !pointerOperation) repair(shown, changed);
      else show(null);
    }
    drawAtRest();
  }

  function repair(detail: Detail, changed: CanvasRect): void {
    const { document } = store.get();
    const region = growRect(changed, sharpeningReach, document.proxyWidth, document.proxyHeight);
    const scale = document.width / document.proxyWidth;
    const inView = intersectRects(scaleRect(region, scale, scale), detail.place);
    if (isEmptyRect(inView)) return;
    const tiles = coverWithTiles(inView, smallGrid, document)!;
    if (tiles.width * tiles.height > largestRepair) show(null);
    else drawPart(detail, tiles);
  }

  function show(detail: Detail | null): void {
    shown = detail;
    root.replaceChildren(...(detail ? [detail.canvas] : []));
  }

  function drawAtRest(): void {
    drawings += 1; // the one under way shows what is no longer there
    clearTimeout(timer);
    timer = setTimeout(() => {
      if (!store.get().pointerOperation) void draw();
    }, restTime);
  }

  async function draw(): Promise<void> {
    const { document, zoom } = store.get();
    const place = findPlaceInView();
    const toProxy = document.proxyWidth / document.width;
    const reduction = findReduction(zoom * toProxy);
    if (!place) show(null);
    if (!place || (shown?.reduction === reduction && sameRect(shown.place, place))) return;

    const canvas = createCanvas(Math.ceil(place.width / reduction), Math.ceil(place.height / reduction));
    const detail = { canvas, place, reduction, proxy: readProxy() };
    const drawing = (drawings += 1);
    let start = performance.now();
    for (const tile of listGridTiles(place, defaultTileSize, document.width, document.height)) {
      drawPart(detail, tile);
      if (performance.now() - start < longestWork) continue;
      await new Promise((resolve) => setTimeout(resolve));
      if (drawing !== drawings) return;
      start = performance.now();
    }
    const { x, y, width, height } = scaleRect(place, toProxy, document.proxyHeight / document.height);
    const [scaleX, scaleY] = [width / canvas.width, height / canvas.height];
    // As its place in the layout it would be rounded to whole pixels of the proxy.
    canvas.style.transform = `translate(${x}px, ${y}px) scale(${scaleX}, ${scaleY})`;
    canvas.style.setProperty('--scale', `${scaleX}`);
    canvas.style.backgroundPosition = `${-x / scaleX}px ${-y / scaleY}px`; // the squares below it go on
    show(detail);
  }

  function drawPart({ canvas, place, reduction }: Detail, rect: CanvasRect): void {
    const part = document.createElement('canvas');
    drawForScreen(part, readPicture(rect), reduction);
    const context = canvas.getContext('2d');
    const [x, y] = [(rect.x - place.x) / reduction, (rect.y - place.y) / reduction];
    context?.clearRect(x, y, part.width, part.height);
    context?.drawImage(part, x, y);
  }

  /** Whole tiles, so that a small move needs no other picture; null while the proxy has a pixel for each of the screen. */
  function findPlaceInView(): CanvasRect | null {
    const state = store.get();
    const { width, height, proxyWidth } = state.document;
    if (!elements.canvasArea || width <= proxyWidth || state.zoom * devicePixelRatio <= 1) return null;
    const area = elements.canvasArea.getBoundingClientRect();
    const picture = root.getBoundingClientRect();
    const seen = new DOMRect(area.x - picture.x, area.y - picture.y, area.width, area.height);
    const scale = width / picture.width;
    const cropped = scaleRect(findViewport(state), width / proxyWidth, width / proxyWidth);
    const inView = clampRect(intersectRects(scaleRect(seen, scale, scale), cropped), width, height);
    return isEmptyRect(inView) ? null : coverWithTiles(inView, defaultTileSize, state.document);
  }

  const resizing = new ResizeObserver(drawAtRest);
  resizing.observe(elements.canvasArea!);
  void draw();
  const stop = combineStops(
    store.watch((state) => [state.zoom, state.viewPan, state.activeTool, state.pointerOperation], drawAtRest),
    () => resizing.disconnect(),
    () => clearTimeout(timer),
    () => (drawings += 1),
  );
  return { renew, stop };
}

const coverWithTiles = (rect: CanvasRect, tileSize: number, { width, height }: CanvasSize): CanvasRect | null =>
  listGridTiles(rect, tileSize, width, height).reduce<CanvasRect | null>(unionRects, null);
