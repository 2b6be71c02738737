/*
 * Paints a selection over the picture as a tint with an outline. The selection becomes a mask at
 * the proxy's size, each covered pixel gets one of two colours, and `drawForScreen` puts the
 * result on the canvas. `findLineWidth` gives the line width that suits the current zoom.
 */
import type { PersonalCanvasDocument } from '../../engine/document/PersonalCanvasDocument.ts';
import type { PersonalCanvasSelection } from '../../engine/selections/PersonalCanvasSelection.ts';
import { createRaster } from '../../engine/pixels/RasterImage.ts';
import { drawForScreen } from '../drawForScreen.ts';
import { selectionToProxyMask } from '../selectionToProxyMask.ts';

/**
 * Packs four bytes, in memory order red, green, blue, alpha, into one number, so that a pixel is
 * written at once and comes out right in either byte order.
 */
const toPixel = (...colour: number[]): number => new Uint32Array(Uint8Array.from(colour).buffer)[0]!;
const edge = toPixel(255, 246, 238, 225);
const inside = toPixel(222, 139, 63, 34);

/** How many proxy pixels make one of the screen, at least 1. */
export const findLineWidth = (zoom: number): number => Math.max(1, Math.round(1 / (zoom * devicePixelRatio)));

/** Tints what is selected and draws its outline, which is `lineWidth` proxy pixels wide. */
export function paintSelection(
  canvas: HTMLCanvasElement,
  selection: PersonalCanvasSelection,
  size: Pick<PersonalCanvasDocument, 'width' | 'height' | 'proxyWidth' | 'proxyHeight'>,
  lineWidth: number,
): void {
  // Without a mask the canvas is left untouched, not cleared.
  const mask = selectionToProxyMask(selection, size);
  if (!mask) return;
  const { proxyWidth: width, proxyHeight: height } = size;
  const raster = createRaster(width, height);
  const pixels = new Uint32Array(raster.data.buffer);
  const [beside, below] = [lineWidth, lineWidth * width];
  for (let y = 0, pixel = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1, pixel += 1) {
      if (!mask[pixel]) continue;
      // Tested first, because near the sides `pixel - beside` would land in the row above. It also
      // closes the outline where the selection runs to the picture's border.
      const isAtBorder = Math.min(x, y, width - 1 - x, height - 1 - y) < lineWidth;
      const isEdge =
        isAtBorder || !mask[pixel - beside] || !mask[pixel + beside] || !mask[pixel - below] || !mask[pixel + below];
      pixels[pixel] = isEdge ? edge : inside;
    }
  }
  // Rounds the line width down to a power of two: 5 gives 4, 3 gives 2.
  drawForScreen(canvas, raster, 2 ** Math.floor(Math.log2(lineWidth)));
}
