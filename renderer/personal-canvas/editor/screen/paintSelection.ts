import type { PersonalCanvasDocument } from '../../engine/document/PersonalCanvasDocument.ts';
import type { PersonalCanvasSelection } from '../../engine/selections/PersonalCanvasSelection.ts';
import { createRaster } from '../../engine/pixels/RasterImage.ts';
import { drawRasterToCanvas } from '../canvasPictures.ts';
import { selectionToProxyMask } from '../selectionToProxyMask.ts';

const toPixel = (...colour: number[]): number => new Uint32Array(Uint8Array.from(colour).buffer)[0]!;
const edge = toPixel(255, 246, 238, 225);
const inside = toPixel(222, 139, 63, 34);

/** Tints what is selected and draws its outline, in proxy pixels. */
export function paintSelection(
  canvas: HTMLCanvasElement,
  selection: PersonalCanvasSelection,
  size: Pick<PersonalCanvasDocument, 'width' | 'height' | 'proxyWidth' | 'proxyHeight'>,
): void {
  const mask = selectionToProxyMask(selection, size);
  if (!mask) return;
  const { proxyWidth: width, proxyHeight: height } = size;
  const raster = createRaster(width, height);
  const pixels = new Uint32Array(raster.data.buffer);
  for (let y = 0, pixel = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1, pixel += 1) {
      if (!mask[pixel]) continue;
      const isAtBorder = x === 0 || y === 0 || x === width - 1 || y === height - 1;
      const isEdge = isAtBorder || !mask[pixel - 1] || !mask[pixel + 1] || !mask[pixel - width] || !mask[pixel + width];
      pixels[pixel] = isEdge ? edge : inside;
    }
  }
  drawRasterToCanvas(canvas, raster);
}
