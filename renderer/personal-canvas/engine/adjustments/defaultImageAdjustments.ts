import type { ImageAdjustments } from '../document/PersonalCanvasDocument.ts';

/** The neutral values, which change nothing. */
export const defaultImageAdjustments: Readonly<ImageAdjustments> = {
  brightness: 0,
  contrast: 0,
  saturation: 0,
  vibrance: 0,
  exposure: 0,
  temperature: 0,
  tint: 0,
  sharpness: 0,
  shadows: 0,
  highlights: 0,
  blackPoint: 0,
  gamma: 1,
  whitePoint: 255,
};
