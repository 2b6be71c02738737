import { clientToRasterPoint } from '../engine/editorView.ts';
import type { CanvasPoint } from '../engine/PersonalCanvasDocument.ts';
import type { EditorContext } from './EditorContext.ts';

/** The picture on the screen: what it shows, and where the pointer is on it. */
export function createArtboard({ store, elements }: EditorContext) {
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

  return { toProxyPoint, proxyToDocumentPoint, clearStrokePreview };
}
