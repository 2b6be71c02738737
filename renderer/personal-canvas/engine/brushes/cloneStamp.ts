/*
 * Copies pixels from one raster to another at a fixed distance, which the two anchors set. Each
 * covered target pixel looks up its sample and blends it over what is there, weighted by sample
 * alpha, coverage and opacity.
 */
import { clamp } from '../../../../shared/clamp.ts';
import { blendPixelOver } from '../pixels/blendPixelOver.ts';
import { assertMask, type CoverageMask } from '../pixels/CoverageMask.ts';
import type { CanvasPoint } from '../document/PersonalCanvasDocument.ts';
import { assertRaster, cloneRaster, type RasterImage } from '../pixels/RasterImage.ts';

/**
 * With the sample anchor at (10, 10) and the target anchor at (50, 40), the point (53, 41) reads
 * from (13, 11).
 */
export const cloneSourcePoint = (
  sampleAnchor: CanvasPoint,
  targetAnchor: CanvasPoint,
  point: CanvasPoint,
): CanvasPoint => ({
  x: sampleAnchor.x + point.x - targetAnchor.x,
  y: sampleAnchor.y + point.y - targetAnchor.y,
});

/** The target with pixels of the source stamped through the mask; the source may have a size of its own. */
export function cloneStamp(
  target: RasterImage,
  source: RasterImage,
  mask: CoverageMask,
  sampleAnchor: CanvasPoint,
  targetAnchor: CanvasPoint,
  opacity = 1,
): RasterImage {
  assertRaster(source);
  assertMask(mask, target.width, target.height);
  const result = cloneRaster(target);
  const strength = clamp(opacity, 0, 1);
  for (let y = 0; y < target.height; y += 1) {
    for (let x = 0; x < target.width; x += 1) {
      const index = y * target.width + x;
      const covered = mask[index]!;
      if (covered === 0) continue;
      const sample = cloneSourcePoint(sampleAnchor, targetAnchor, { x, y });
      const sampleX = Math.round(sample.x);
      const sampleY = Math.round(sample.y);
      // Samples beyond the source leave the target pixel as it was.
      if (sampleX < 0 || sampleY < 0 || sampleX >= source.width || sampleY >= source.height) continue;
      const from = (sampleY * source.width + sampleX) * 4;
      // Alpha stays on the scale to 255: a sample alpha of 200 under coverage 128 at half strength
      // gives about 50.
      const alpha = ((source.data[from + 3]! * covered) / 255) * strength;
      blendPixelOver(result.data, index * 4, source.data[from]!, source.data[from + 1]!, source.data[from + 2]!, alpha);
    }
  }
  return result;
}
