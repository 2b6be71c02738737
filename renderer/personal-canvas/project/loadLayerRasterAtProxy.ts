import { mapWithConcurrency } from '../../../shared/mapWithLimit.ts';
import type { RasterLayer, StoredLayerTile } from '../engine/document/PersonalCanvasDocument.ts';
import type { RasterImage } from '../engine/pixels/RasterImage.ts';
import { loadCanvasBitmap } from './loadCanvasImageElement.ts';

/** How many tiles of a layer are read side by side. */
export const tilesAtOnce = 4;

/** The stored pixels of a raster layer, reduced to the size in which the editor draws; null when none are stored. */
export async function loadLayerRasterAtProxy(
  { role, imagePath, tiles = [] }: RasterLayer,
  proxyWidth: number,
  proxyHeight: number,
  documentWidth: number,
  documentHeight: number,
): Promise<RasterImage | null> {
  if (!imagePath && tiles.length === 0) return null;
  const context = new OffscreenCanvas(proxyWidth, proxyHeight).getContext('2d', { willReadFrequently: true });
  if (!context) throw new Error('无法创建修复图层。');
  const scaleX = proxyWidth / Math.max(1, documentWidth);
  const scaleY = proxyHeight / Math.max(1, documentHeight);
  // Where two tiles share a pixel, their parts of it add up; drawn over each other they would leave a seam.
  context.globalCompositeOperation = 'lighter';
  const drawTile = async ({ x, y, width, height, imagePath: tilePath }: StoredLayerTile): Promise<void> => {
    const picture = await loadCanvasBitmap(tilePath);
    context.drawImage(picture, x * scaleX, y * scaleY, width * scaleX, height * scaleY);
    picture.close();
  };
  await mapWithConcurrency(tiles, tilesAtOnce, drawTile);
  if (imagePath && role !== 'original') {
    context.globalCompositeOperation = 'destination-over';
    context.drawImage(await loadCanvasBitmap(imagePath), 0, 0, proxyWidth, proxyHeight);
  }
  const { data } = context.getImageData(0, 0, proxyWidth, proxyHeight);
  return { width: proxyWidth, height: proxyHeight, data };
}
