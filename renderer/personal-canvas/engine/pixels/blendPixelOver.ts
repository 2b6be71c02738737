/*
 * Mixes one colour into one pixel of a byte buffer, with a blend mode and with alpha on both
 * sides. blendPixelOver works out the coverage and asks blendChannel for the mixed colour of each
 * channel unless the mode is normal. Colours are computed in 0..1 and written back as bytes.
 */
import type { PersonalCanvasBlendMode } from '../document/PersonalCanvasDocument.ts';
import { roundHalfUp } from './roundHalfUp.ts';

/** Blends two colours in 0..1, `base` lying below `blend`. */
export function blendChannel(base: number, blend: number, mode: PersonalCanvasBlendMode): number {
  switch (mode) {
    case 'multiply':
      return base * blend;
    case 'screen':
      return base + blend - base * blend;
    case 'overlay':
      // Overlay is hard light with the layers swapped: the colour below decides between darkening
      // and lightening.
      return hardLight(blend, base);
    case 'hard-light':
      return hardLight(base, blend);
    case 'soft-light':
      return softLight(base, blend);
    case 'darken':
      return Math.min(base, blend);
    case 'lighten':
      return Math.max(base, blend);
    case 'difference':
      return Math.abs(base - blend);
    case 'normal':
    default:
      return blend;
  }
}

/**
 * Both halves give base at blend 0.5, so there is no jump. With base 0.5, a blend of 0.25 gives
 * 0.25 and one of 0.75 gives 0.75.
 */
const hardLight = (base: number, blend: number): number =>
  blend <= 0.5 ? 2 * base * blend : 1 - 2 * (1 - base) * (1 - blend);

function softLight(base: number, blend: number): number {
  if (blend <= 0.5) return base - (1 - 2 * blend) * base * (1 - base);
  // The two curves meet at base 0.25, where both give 0.5.
  const lightened = base <= 0.25 ? ((16 * base - 12) * base + 4) * base : Math.sqrt(base);
  return base + (2 * blend - 1) * (lightened - base);
}

/** Lays a colour with an alpha of 0..255 over the pixel at `offset`, in place; neither is premultiplied. */
export function blendPixelOver(
  data: Uint8Array | Uint8ClampedArray,
  offset: number,
  red: number,
  green: number,
  blue: number,
  alpha: number,
  mode: PersonalCanvasBlendMode = 'normal',
): void {
  const above = Math.min(1, alpha / 255);
  if (!(above > 0)) return;
  const below = data[offset + 3]! / 255;
  const covered = above + below * (1 - above);
  const isVisible = covered > 1e-7;
  for (let channel = 0; channel < 3; channel += 1) {
    const base = data[offset + channel]! / 255;
    const blend = (channel === 0 ? red : channel === 1 ? green : blue) / 255;
    const mixed = mode === 'normal' ? blend : blendChannel(base, blend, mode);
    // Three shares: only the lower colour, only the upper one, and the overlap, where the mode
    // counts. Over an empty pixel the first and last vanish, and dividing by covered gives back
    // the plain colour in any mode.
    const colour = (1 - above) * below * base + (1 - below) * above * blend + below * above * mixed;
    data[offset + channel] = isVisible ? roundHalfUp((colour / covered) * 255) : 0;
  }
  data[offset + 3] = isVisible ? roundHalfUp(covered * 255) : 0;
}
