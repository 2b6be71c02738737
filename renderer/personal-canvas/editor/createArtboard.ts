import { combineStops } from '../../utils/combineStops.ts';
import { computeHistogram } from '../engine/pixels/computeHistogram.ts';
import { clientToRasterPoint } from '../engine/geometry/editorView.ts';
import type { CanvasPoint } from '../engine/document/PersonalCanvasDocument.ts';
import { drawForScreen, findReduction } from './drawForScreen.ts';
import type { EditorContext } from './EditorContext.ts';
import { layDetail } from './layDetail.ts';

const histogramDelay = 90;

/** The picture on the screen: what it shows, and where the pointer is on it. */
export function createArtboard(context: EditorContext) {
  const { store, elements } = context;
  const details = new Set<ReturnType<typeof layDetail>>();
  let redrawFrame = 0;
  let histogramTimer: ReturnType<typeof setTimeout> | undefined;

  /** Draws the picture with the next frame, however often it is asked for until then. */
  function redrawArtboard(): void {
    cancelAnimationFrame(redrawFrame);
    redrawFrame = requestAnimationFrame(() => {
      const { rasterEngine, compareOriginal, document, zoom } = store.get();
      const { artboard, splitCompare } = elements;
      if (!rasterEngine || !artboard) return;
      const reduction = findReduction(zoom);
      const edited = rasterEngine.renderComposite(document);
      drawForScreen(artboard, compareOriginal ? rasterEngine.proxy : edited, reduction);
      if (splitCompare) drawForScreen(splitCompare, rasterEngine.proxy, reduction);
      for (const detail of details) detail.renew();
    });
  }

  /** Shows the pixels of the edited picture, or of the original, in an element that lies over its proxy. */
  function showDetail(root: HTMLElement, isOriginal: boolean): () => void {
    const detail = layDetail(context, root, isOriginal);
    details.add(detail);
    return () => {
      details.delete(detail);
      detail.stop();
    };
  }

  function renewHistogram(): void {
    clearTimeout(histogramTimer);
    histogramTimer = setTimeout(() => {
      const { rasterEngine, document } = store.get();
      store.set({ histogram: rasterEngine && computeHistogram(rasterEngine.renderComposite(document)) });
    }, histogramDelay);
  }

  /** Where an event happened, in proxy pixels. */
  function toProxyPoint({ clientX, clientY }: { clientX: number; clientY: number }): CanvasPoint {
    const { proxyWidth, proxyHeight } = store.get().document;
    const box = elements.interaction?.getBoundingClientRect() ?? { left: 0, top: 0, width: 0, height: 0 };
    return clientToRasterPoint({ x: clientX, y: clientY }, box, { width: proxyWidth, height: proxyHeight });
  }

  function proxyToDocumentPoint({ x, y }: CanvasPoint): CanvasPoint {
    const { width, height, proxyWidth, proxyHeight } = store.get().document;
    return { x: (x * width) / proxyWidth, y: (y * height) / proxyHeight };
  }

  /** Removes the marks of strokes that are being drawn. */
  function clearStrokePreview(): void {
    const canvas = elements.interaction;
    canvas?.getContext('2d')?.clearRect(0, 0, canvas.width, canvas.height);
  }

  /** Drawing a text asks for letters that the page has not loaded yet. */
  function redrawTexts(): void {
    const { rasterEngine, document } = store.get();
    if (!rasterEngine || !document.layers.some(({ kind }) => kind === 'text')) return;
    rasterEngine.forgetDrawnTexts();
    redrawArtboard();
  }

  function start(): () => void {
    document.fonts.addEventListener('loadingdone', redrawTexts);
    return combineStops(
      () => document.fonts.removeEventListener('loadingdone', redrawTexts),
      store.watch(
        ({ rasterEngine, fileSearches, document, compareOriginal, splitCompareOn, zoom }) => [
          rasterEngine,
          fileSearches,
          document,
          compareOriginal,
          splitCompareOn,
          findReduction(zoom),
        ],
        redrawArtboard,
      ),
      store.watch((state) => [state.rasterEngine, state.document], renewHistogram),
      () => cancelAnimationFrame(redrawFrame),
      () => clearTimeout(histogramTimer),
    );
  }

  return { redrawArtboard, showDetail, toProxyPoint, proxyToDocumentPoint, clearStrokePreview, start };
}
