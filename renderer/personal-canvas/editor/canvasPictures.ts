import { createRaster, type RasterImage } from '../engine/RasterImage.ts';
import { loadCanvasImageElement } from '../project/loadCanvasImageElement.ts';
import type { PersonalCanvasExportFormat } from './editorProps.ts';

/** Reads a picture with all its pixels. */
export async function decodeImageToRaster(imagePath: string): Promise<RasterImage> {
  const image = await loadCanvasImageElement(imagePath, '无法读取图片，请确认文件仍然存在。');
  const { naturalWidth: width, naturalHeight: height } = image;
  if (!width || !height) throw new Error('图片尺寸无效。');
  const context = createCanvas(width, height).getContext('2d', { willReadFrequently: true });
  if (!context) throw new Error('当前环境无法读取图片像素。');
  context.drawImage(image, 0, 0);
  return createRaster(width, height, context.getImageData(0, 0, width, height).data);
}

export function createCanvas(width: number, height: number): HTMLCanvasElement {
  return Object.assign(document.createElement('canvas'), { width, height });
}

/** Gives the canvas the raster's size and pixels. */
export function drawRasterToCanvas(canvas: HTMLCanvasElement, raster: RasterImage): void {
  const { width, height, data } = raster;
  if (canvas.width !== width) canvas.width = width;
  if (canvas.height !== height) canvas.height = height;
  const context = canvas.getContext('2d');
  if (!context) throw new Error('当前浏览器无法创建 Canvas 2D 上下文。');
  context.putImageData(new ImageData(data as Uint8ClampedArray<ArrayBuffer>, width, height), 0, 0);
}

export async function encodeCanvas(
  canvas: HTMLCanvasElement,
  format: Exclude<PersonalCanvasExportFormat, 'psd'>,
  quality = 0.94,
): Promise<Blob> {
  const type = format === 'jpg' ? 'image/jpeg' : `image/${format}`;
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, quality));
  if (!blob) throw new Error('图片编码失败，请重试。');
  return blob;
}

export function encodeRasterAs(raster: RasterImage, format: Exclude<PersonalCanvasExportFormat, 'psd'>): Promise<Blob> {
  const canvas = createCanvas(raster.width, raster.height);
  drawRasterToCanvas(canvas, raster);
  return encodeCanvas(canvas, format);
}
