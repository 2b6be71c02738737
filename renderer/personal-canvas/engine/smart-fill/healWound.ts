/*
 * Heals a cut-out around the painted area and writes it back into a copy of the source, which
 * itself stays as it was. When the healing answers that it did not succeed, the same cut-out is
 * filled smoothly instead.
 */
import { healPixels } from '../../../../shared/healing/healPixels.ts';
import { cropMask, maskBoundingBox, type CoverageMask } from '../pixels/CoverageMask.ts';
import { type PixelOperationHooks, stopIfCancelled } from '../pixels/PixelOperationHooks.ts';
import { cloneRaster, type RasterImage } from '../pixels/RasterImage.ts';
import { readRasterRegion, writeRasterRect } from '../pixels/rasterRegions.ts';
import { growRect } from '../geometry/rects.ts';
import { yieldToEventLoop } from './runFill.ts';
import { smoothFillSync } from './smoothFill.ts';

/** Rebuilds the masked pixels so that they fit their surroundings; only what lies near is looked at. */
export async function healWound(
  source: RasterImage,
  mask: CoverageMask,
  sampleRadius: number,
  hooks: PixelOperationHooks,
): Promise<RasterImage> {
  const result = cloneRaster(source);
  const box = maskBoundingBox(mask, source.width, source.height);
  if (!box) return result;
  // The margin is at least 32 pixels: a radius of 12 gives 36, one of 8 still gives 32.
  const area = growRect(box, Math.ceil(Math.max(32, 3 * sampleRadius)), source.width, source.height);
  const nearby = readRasterRegion(source, area);
  const wound = cropMask(mask, source.width, area);
  const isHealed = await healPixels(nearby, wound, async (progress) => {
    hooks.onProgress?.(progress);
    await yieldToEventLoop();
    stopIfCancelled(hooks);
  });
  // The wound takes up a far larger share of the cut-out than of the picture, so the limits are
  // lifted here.
  const healed = isHealed ? nearby : smoothFillSync(nearby, wound, { maxPixels: Infinity, maxImageFraction: 1 });
  writeRasterRect(result, area, healed.data);
  return result;
}
