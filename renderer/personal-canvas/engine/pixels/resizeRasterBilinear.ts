/*
 * Scales a whole raster to a new size, rounded to whole pixels and at least 1 by 1; an unchanged
 * size yields a clone instead of a resampling.
 */
import { cloneRaster, type RasterImage } from './RasterImage.ts';
import { sampleRasterToRegion } from './sampleRasterToRegion.ts';

/** There is no prefiltering: each pixel mixes at most four. */
export function resizeRasterBilinear(raster: RasterImage, width: number, height: number): RasterImage {
  const columns = Math.max(1, Math.round(width));
  const rows = Math.max(1, Math.round(height));
  return columns === raster.width && rows === raster.height
    ? cloneRaster(raster)
    : sampleRasterToRegion(raster, columns, rows, { x: 0, y: 0, width: columns, height: rows });
}
