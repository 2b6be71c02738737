import type { CoverageMask } from '../pixels/CoverageMask.ts';
import type { RasterImage } from '../pixels/RasterImage.ts';
import { contentAwareFill, type SmartFillMode } from './contentAwareFill.ts';
import { healWound } from './healWound.ts';
import { repairBrush } from '../brushes/repairBrush.ts';
import { countPainted, countWithinLimits } from './SmartFillState.ts';
import type { TextureFillOptions } from './textureFill.ts';

/** How the smart eraser fills: in one of the modes, or by healing, which keeps edges and grain. */
export type SmartFillMethod = SmartFillMode | 'heal';

export interface SmartFillOptions extends TextureFillOptions {
  /** Healing looks three times as far around the wound. */
  sampleRadius?: number;
}

/** Up to here the repair brush heals as well, and is done before the hand is at the next speck. */
const healedAtOnce = 2000;

export const isFilledAtOnce = (method: SmartFillMethod, mask: CoverageMask): boolean =>
  method === 'heal' && countPainted(mask) <= healedAtOnce;

export async function smartFill(
  image: RasterImage,
  mask: CoverageMask,
  method: SmartFillMethod = 'auto',
  { sampleRadius = 12, ...options }: SmartFillOptions = {},
): Promise<RasterImage> {
  if (method !== 'heal') return contentAwareFill(image, mask, method, options);
  countWithinLimits(image, mask, options);
  return isFilledAtOnce(method, mask)
    ? repairBrush(image, mask, { sampleRadius })
    : healWound(image, mask, sampleRadius, options);
}
