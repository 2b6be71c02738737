/*
 * Carries pictures between files, rasters and canvases. Reading goes from a path through a bitmap
 * to a raster; writing puts a raster on a canvas and encodes that as a Blob. Failures to get a
 * context or a Blob become errors with a text for the user, except in layOnWhite, which then
 * leaves the canvas as it is.
 */
import { readPictureRegion } from '../engine/layers/rasterizeLayer.ts';
import type { RasterImage } from '../engine/pixels/RasterImage.ts';
import { wholeRect } from '../engine/pixels/rasterRegions.ts';
import { loadCanvasBitmap } from '../project/loadCanvasImageElement.ts';
import type { PersonalCanvasExportFormat } from './editorProps.ts';

type PictureFormat = Exclude<PersonalCanvasExportFormat, 'psd'>;

/** Reads a picture with all its pixels. */
export async function decodeImageToRaster(imagePath: string): Promise<RasterImage> {
  const picture = await loadPicture(imagePath);
  const raster = readPictureRegion(picture, wholeRect(picture));
  // Frees the bitmap's memory, which must wait until its pixels have been read.
  picture.close();
  return raster;
}

export const loadPicture = (imagePath: string): Promise<ImageBitmap> =>
  loadCanvasBitmap(imagePath, '无法读取图片，请确认文件仍然存在。');

export const createCanvas = (width: number, height: number): HTMLCanvasElement =>
  Object.assign(document.createElement('canvas'), { width, height });

/** A fresh canvas in the page's own memory: one on the graphics card can lose its picture before it is read. */
export const openPixelContext = (width: number, height: number): CanvasRenderingContext2D | null =>
  createCanvas(width, height).getContext('2d', { willReadFrequently: true });

/** Gives the canvas the raster's size and pixels. */
export function drawRasterToCanvas(canvas: HTMLCanvasElement, raster: RasterImage): void {
  // Setting a canvas's size clears it and resets its context, even when the size stays the same,
  // so it is set only on a change.
  if (canvas.width !== raster.width) canvas.width = raster.width;
  if (canvas.height !== raster.height) canvas.height = raster.height;
  const context = canvas.getContext('2d');
  if (!context) throw new Error('当前浏览器无法创建 Canvas 2D 上下文。');
  putRaster(context, raster);
}

export function putRaster(context: CanvasRenderingContext2D, raster: RasterImage, x = 0, y = 0): void {
  const data = raster.data as Uint8ClampedArray<ArrayBuffer>;
  // putImageData replaces pixels together with their alpha instead of blending, so clear parts of
  // the raster clear the canvas too.
  context.putImageData(new ImageData(data, raster.width, raster.height), x, y);
}

export async function encodeCanvas(canvas: HTMLCanvasElement, format: PictureFormat, quality = 0.94): Promise<Blob> {
  // This paints on the caller's own canvas, which stays white behind the picture afterwards.
  if (format === 'jpg') layOnWhite(canvas);
  const type = format === 'jpg' ? 'image/jpeg' : `image/${format}`;
  // The quality counts for lossy formats; PNG ignores it. A canvas that cannot be encoded gives
  // null.
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, quality));
  if (!blob) throw new Error('图片编码失败，请重试。');
  return blob;
}

/** JPEG knows no transparency, and would show black there. */
function layOnWhite(canvas: HTMLCanvasElement): void {
  const context = canvas.getContext('2d');
  if (!context) return;
  // Paints behind what is there, so opaque pixels stay and half-clear ones mix with white.
  context.globalCompositeOperation = 'destination-over';
  context.fillStyle = 'white';
  context.fillRect(0, 0, canvas.width, canvas.height);
}

export function encodeRasterAs(raster: RasterImage, format: PictureFormat, quality?: number): Promise<Blob> {
  const context = openPixelContext(raster.width, raster.height);
  if (!context) throw new Error('当前浏览器无法创建 Canvas 2D 上下文。');
  putRaster(context, raster);
  return encodeCanvas(context.canvas, format, quality);
}
