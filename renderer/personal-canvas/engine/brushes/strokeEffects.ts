import { cloneStamp } from './cloneStamp.ts';
import type { CoverageMask } from '../pixels/CoverageMask.ts';
import { maskedBlur, maskedSharpen } from '../pixels/maskedFilters.ts';
import type { CanvasPoint, CanvasRect } from '../document/PersonalCanvasDocument.ts';
import type { RasterImage } from '../pixels/RasterImage.ts';
import { rasterHasContent, readRasterRect, writeRasterRect } from '../pixels/rasterRegions.ts';
import { repairBrush } from './repairBrush.ts';
import { roundHalfUp } from '../pixels/roundHalfUp.ts';
import type { FillLimits } from '../smart-fill/SmartFillState.ts';
import { smoothFillSync } from '../smart-fill/smoothFill.ts';

export type StrokeTool = 'repair' | 'smart-eraser' | 'clone' | 'blur' | 'sharpen';

export const strokeLabels: Record<StrokeTool, string> = {
  repair: '修复笔刷',
  'smart-eraser': '智能橡皮',
  clone: '仿制图章',
  blur: '局部模糊',
  sharpen: '局部锐化',
};

/** What a finished stroke does; all lengths in pixels of the raster that it paints. */
export interface StrokeEffect {
  tool: StrokeTool;
  /** What the effect is computed from. */
  source: RasterImage;
  mask: CoverageMask;
  size: number;
  radius?: number;
  strength?: number;
  /** Where the clone stamp samples, in pixels of the source, while it paints at `targetAnchor`. */
  sampleAnchor?: CanvasPoint;
  targetAnchor: CanvasPoint;
  /** The smart eraser's result, unless it is still to be computed within the limits. */
  fill?: RasterImage;
  fillLimits?: FillLimits;
}

export function paintStrokeEffect(target: RasterImage, stroke: StrokeEffect, rect: CanvasRect): void {
  if (stroke.tool === 'clone') {
    if (!stroke.sampleAnchor) throw new Error('Clone stamp requires a sample anchor.');
    const cloned = cloneStamp(target, stroke.source, stroke.mask, stroke.sampleAnchor, stroke.targetAnchor);
    writeRasterRect(target, rect, readRasterRect(cloned, rect));
    return;
  }
  const effect = computeEffect(stroke);
  if (effect.width !== target.width || effect.height !== target.height) {
    throw new RangeError('Full-resolution repair effect dimensions do not match its context.');
  }
  blendMaskedOver(target, effect, stroke.mask, rect);
}

function computeEffect({ tool, source, mask, size, radius, strength, fill, fillLimits }: StrokeEffect): RasterImage {
  if (tool === 'blur') return keepOutline(maskedBlur(source, mask, radius ?? 8, strength ?? 0.5), source);
  if (tool === 'sharpen') return maskedSharpen(source, mask, radius ?? 1.5, strength ?? 0.75);
  if (tool === 'smart-eraser') return fill ?? keepOutline(smoothFillSync(source, mask, fillLimits), source);
  return keepOutline(repairBrush(source, mask, { sampleRadius: Math.max(2, size * 0.75) }), source);
}

/** Takes back, in place, what an effect has added beside a cut-out product. */
export function keepOutline(effect: RasterImage, source: RasterImage): RasterImage {
  if (!rasterHasContent(source)) return effect;
  for (let offset = 3; offset < effect.data.length; offset += 4) {
    effect.data[offset] = Math.min(effect.data[offset]!, source.data[offset]!);
  }
  return effect;
}

/** Lays the effect over the target inside the rect, as strongly as the mask covers each pixel. */
export function blendMaskedOver(target: RasterImage, effect: RasterImage, mask: CoverageMask, rect: CanvasRect): void {
  for (let y = rect.y; y < rect.y + rect.height; y += 1) {
    for (let x = rect.x; x < rect.x + rect.width; x += 1) {
      const pixel = y * target.width + x;
      if (!mask[pixel]) continue;
      const offset = pixel * 4;
      const above = (effect.data[offset + 3]! / 255) * (mask[pixel] / 255);
      const below = target.data[offset + 3]! / 255;
      const covered = above + below * (1 - above);
      if (covered <= 0) continue;
      for (let channel = offset; channel < offset + 3; channel += 1) {
        const colour = effect.data[channel]! * above + target.data[channel]! * below * (1 - above);
        target.data[channel] = roundHalfUp(colour / covered);
      }
      target.data[offset + 3] = roundHalfUp(covered * 255);
    }
  }
}
