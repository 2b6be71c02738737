import { applyAdjustments } from './applyAdjustments.ts';
import type { CoverageMask } from './CoverageMask.ts';
import type { ImageAdjustments } from './PersonalCanvasDocument.ts';
import type { RasterImage } from './RasterImage.ts';
import { runWebglAdjustments } from './runWebglAdjustments.ts';

/** Adjusts on the graphics card where the page has one, otherwise on the processor. */
export function renderAdjustments(
  raster: RasterImage,
  adjustments: ImageAdjustments,
  { mask }: { mask?: CoverageMask | null } = {},
): { image: RasterImage } {
  return {
    image: runWebglAdjustments(raster, adjustments, mask) ?? applyAdjustments(raster, adjustments, mask),
  };
}
