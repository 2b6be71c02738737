/*
 * Finds the box around the visible pixels of a raster and scales it to document pixels. Rows are
 * read from the top; each is searched from both ends for alpha at or above the threshold.
 */
import type { CanvasRect } from '../../engine/document/PersonalCanvasDocument.ts';
import type { RasterImage } from '../../engine/pixels/RasterImage.ts';

/** The document pixels around everything that can be seen in a raster of the document; all of it when that is nothing. */
export function opaqueBounds(
  raster: RasterImage,
  documentWidth: number,
  documentHeight: number,
  alphaThreshold = 8,
): CanvasRect {
  let [minX, minY, maxX, maxY] = [raster.width, Infinity, -1, -1];
  for (let y = 0; y < raster.height; y += 1) {
    const isClear = (x: number): boolean => raster.data[(y * raster.width + x) * 4 + 3]! < alphaThreshold;
    let left = 0;
    while (left < raster.width && isClear(left)) left += 1;
    if (left === raster.width) continue;
    let right = raster.width - 1;
    // Pixels up to maxX cannot widen the box, so the search from the right stops there.
    while (right > maxX && isClear(right)) right -= 1;
    [minX, maxX] = [Math.min(minX, left), Math.max(maxX, right)];
    [minY, maxY] = [Math.min(minY, y), y];
  }
  if (maxX < 0) return { x: 0, y: 0, width: documentWidth, height: documentHeight };
  const scaleX = documentWidth / Math.max(1, raster.width);
  const scaleY = documentHeight / Math.max(1, raster.height);
  const x = Math.floor(minX * scaleX);
  const y = Math.floor(minY * scaleY);
  // At a scale of 2.5, columns 3 to 5 give x = floor(7.5) = 7 and a width of ceil(15) - 7 = 8.
  return {
    x,
    y,
    width: Math.max(1, Math.ceil((maxX + 1) * scaleX) - x),
    height: Math.max(1, Math.ceil((maxY + 1) * scaleY) - y),
  };
}
