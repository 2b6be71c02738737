/*
 * Chooses between two ways of rebuilding painted pixels, copying texture or letting the
 * surrounding colours run in, and hands the picture, mask and options on to the chosen one.
 */
import type { CoverageMask } from '../pixels/CoverageMask.ts';
import type { RasterImage } from '../pixels/RasterImage.ts';
import { countPainted } from './SmartFillState.ts';
import { smoothFill } from './smoothFill.ts';
import { textureFill, type TextureFillOptions } from './textureFill.ts';

export type SmartFillMode = 'auto' | 'smooth' | 'texture';

/** Above this, copying texture takes longer than anyone waits. */
const largestTexture = 180_000;

/** Rebuilds the painted pixels from their surroundings. */
export async function contentAwareFill(
  image: RasterImage,
  mask: CoverageMask,
  mode: SmartFillMode = 'auto',
  options: TextureFillOptions = {},
): Promise<RasterImage> {
  // A forced mode skips the count; in auto, 180,000 painted pixels still get texture, 180,001 are
  // smoothed.
  const usesTexture = mode === 'texture' || (mode !== 'smooth' && countPainted(mask) <= largestTexture);
  return usesTexture ? textureFill(image, mask, options) : smoothFill(image, mask, options);
}
