import type { RasterImage } from '../engine/pixels/RasterImage.ts';
import { createCanvas, drawRasterToCanvas } from './canvasPictures.ts';

/** How many times smaller a picture can be drawn without losing anything at this zoom; a power of two. */
export const findReduction = (zoom: number): number =>
  2 ** Math.max(0, Math.floor(Math.log2(1 / (zoom * devicePixelRatio))));

/**
 * The browser skips pixels when it shows a canvas at less than half its size, which frays every edge. So the canvas
 * gets a smaller picture, in which each pixel is the mean of those it stands for.
 */
export function drawForScreen(canvas: HTMLCanvasElement, raster: RasterImage, reduction: number): void {
  if (reduction === 1) {
    drawRasterToCanvas(canvas, raster);
    return;
  }
  const whole = createCanvas(raster.width, raster.height);
  drawRasterToCanvas(whole, raster);
  canvas.width = Math.ceil(raster.width / reduction);
  canvas.height = Math.ceil(raster.height / reduction);
  const context = canvas.getContext('2d');
  if (!context) return;
  context.imageSmoothingQuality = 'high';
  context.drawImage(whole, 0, 0, canvas.width, canvas.height);
}
