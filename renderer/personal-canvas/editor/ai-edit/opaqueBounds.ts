import type { CanvasRect } from '../../engine/document/PersonalCanvasDocument.ts';
import type { RasterImage } from '../../engine/pixels/RasterImage.ts';

/** The document pixels around everything that can be seen in a raster of the document; all of it when that is nothing. */
export function opaqueBounds(
  raster: RasterImage,
  documentWidth: number,
  documentHeight: number,
  alphaThreshold = 8,
): CanvasRect {
  let [minX, minY, maxX, maxY] = [Infinity, Infinity, -1, -1];
  for (let y = 0; y < raster.height; y += 1) {
    for (let x = 0; x < raster.width; x += 1) {
      if (raster.data[(y * raster.width + x) * 4 + 3]! < alphaThreshold) continue;
      minX = Math.min(minX, x);
      maxX = Math.max(maxX, x);
      minY = Math.min(minY, y);
      maxY = y;
    }
  }
  if (maxX < 0) return { x: 0, y: 0, width: documentWidth, height: documentHeight };
  const scaleX = documentWidth / Math.max(1, raster.width);
  const scaleY = documentHeight / Math.max(1, raster.height);
  const x = Math.floor(minX * scaleX);
  const y = Math.floor(minY * scaleY);
  return {
    x,
    y,
    width: Math.max(1, Math.ceil((maxX + 1) * scaleX) - x),
    height: Math.max(1, Math.ceil((maxY + 1) * scaleY) - y),
  };
}
