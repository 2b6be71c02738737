/*
 * Encodes a raster as an image file by way of a canvas, so it needs a DOM.
 */
import type { RasterImage } from './RasterImage.ts';

export async function encodeRaster(raster: RasterImage, type: string, quality: number): Promise<Blob> {
  if (typeof document === 'undefined') throw new Error('Image export requires a browser Canvas implementation.');
  const canvas = document.createElement('canvas');
  canvas.width = raster.width;
  canvas.height = raster.height;
  const context = canvas.getContext('2d');
  if (!context) throw new Error('Canvas2D is unavailable.');
  context.putImageData(new ImageData(new Uint8ClampedArray(raster.data), raster.width, raster.height), 0, 0);
  // A browser that cannot write the requested type falls back to PNG, so the blob's type may
  // differ; quality matters to lossy types.
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, quality));
  if (!blob) throw new Error('Image encoding failed.');
  return blob;
}
