import { applyAdjustments, mixesChannels } from './applyAdjustments.ts';
import type { CoverageMask } from '../pixels/CoverageMask.ts';
import type { ImageAdjustments } from '../document/PersonalCanvasDocument.ts';
import type { RasterImage } from '../pixels/RasterImage.ts';
import { assertAdjustable, runWebglAdjustments } from './runWebglAdjustments.ts';

/**
 * Adjusts on the graphics card where the page has one and there is much to compute. A table for each channel takes the
 * processor less time than the way to the card and back.
 */
export function renderAdjustments(
  raster: RasterImage,
  adjustments: ImageAdjustments,
  { mask }: { mask?: CoverageMask | null } = {},
): { image: RasterImage } {
  assertAdjustable(raster, mask);
  const drawn = mixesChannels(adjustments) ? runWebglAdjustments(raster, adjustments, mask) : null;
  return { image: drawn ?? applyAdjustments(raster, adjustments, mask) };
}
