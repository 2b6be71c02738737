/*
 * Converts the pixels of an undo patch to PNG bytes and back, in both directions by way of an
 * offscreen canvas. Width and height aren't handed back by either function, so the caller has to
 * keep them with the path.
 */
import { loadCanvasBitmap } from './loadCanvasImageElement.ts';

export async function encodeHistoryPatchPng(
  pixels: Uint8ClampedArray,
  width: number,
  height: number,
): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(width, height);
  // One on the graphics card can lose its picture before it is encoded.
  const context = canvas.getContext('2d', { willReadFrequently: true });
  if (!context) throw new Error('无法编码撤销历史补丁。');
  // ImageData throws unless the array holds width × height × 4 bytes. Standing before the try,
  // that error keeps its own message.
  context.putImageData(new ImageData(new Uint8ClampedArray(pixels), width, height), 0, 0);
  try {
    const blob = await canvas.convertToBlob({ type: 'image/png' });
    return new Uint8Array(await blob.arrayBuffer());
  } catch {
    throw new Error('撤销历史补丁编码失败。');
  }
}

export async function decodeHistoryPatchPng(path: string, width: number, height: number): Promise<Uint8ClampedArray> {
  const picture = await loadCanvasBitmap(path);
  // A smaller picture would leave transparent pixels in the patch and a larger one would be cut
  // off.
  if (picture.width !== width || picture.height !== height) throw new Error('撤销历史补丁尺寸不匹配。');
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true });
  if (!context) throw new Error('无法读取撤销历史补丁。');
  context.drawImage(picture, 0, 0);
  picture.close();
  return context.getImageData(0, 0, width, height).data;
}
